// What an agent can do with the canvas.
import { type AgentMethod, withOwnParamsOnly } from '../agent-method.ts';
import { canvasArrange } from './canvas-arrange.ts';
import { canvasEdit } from './canvas-edit.ts';
import { canvasHistory } from './canvas-history.ts';
import { CANVAS_PROPOSALS } from './canvas-proposals.ts';
import { CANVAS_READS } from './canvas-reads.ts';
import { canvasTextEdits } from './canvas-text-edits.ts';

/**
 * Two entries are spread lists and the others single methods. The map runs over the joined array,
 * so a method added here passes through withOwnParamsOnly without being wrapped itself.
 */
export const CANVAS_METHODS: readonly AgentMethod[] = [
  ...CANVAS_READS,
  canvasEdit,
  canvasTextEdits,
  canvasArrange,
  canvasHistory,
  ...CANVAS_PROPOSALS,
].map(withOwnParamsOnly);
