// New sounds beside the one that asked for them: empty nodes that know already what they are for.
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import { findPositionBeside, rectsInMode } from '../../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';

const GAP = 80;
const SOUNDS = {
  narrate: { title: '旁白', voiceGenerationMode: 'native' },
  explain: { title: '解说', voiceGenerationMode: 'native' },
  'background-music': { title: '背景音乐', voiceGenerationMode: 'music' },
} as const;

export type EmptySound = keyof typeof SOUNDS;

export function addSoundBeside(
  edits: Pick<CanvasEdits, 'addNodes'>,
  document: CanvasDocument,
  beside: CanvasNode | undefined,
  sound: EmptySound,
): void {
  if (!beside) return;
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(beside, mode);
  const node = newNodeGeometry('audio', { x, y }, { ...SOUNDS[sound] });
  const wanted = { x: x + nodeBoxSize(beside, mode).width + GAP, y };
  const position = findPositionBeside(wanted, node.size, rectsInMode(document, mode));
  edits.addNodes([{ ...node, position }]);
}
