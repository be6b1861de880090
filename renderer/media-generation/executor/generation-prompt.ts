// The words that a model gets: the node's own, and those of the texts that are connected to it.
import { composeCanvasReferencePrompt } from '../../../config/canvas-model/links/connected-inputs.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { productPromptText } from '../../media-actions/inputs/transcripts.ts';

const SOURCE_LINE = /^\[上游节点：.*\]\n/gm;

/** For models that follow instructions. A voice would read the connected texts aloud as they are marked. */
export function generationPrompt(data: NodeData, kind: string): string {
  const own = productPromptText(data);
  return kind === 'audio' ? own : composeCanvasReferencePrompt(data.referenceText ?? '', own);
}

/** For the encoders of a workflow, which take every word for something to draw. */
export function workflowPrompt(data: NodeData, kind: string): string {
  const connected = kind === 'audio' ? '' : (data.referenceText ?? '').replaceAll(SOURCE_LINE, '').trim();
  return [productPromptText(data).trim(), connected].filter(Boolean).join('\n');
}
