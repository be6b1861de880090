// A step back or forward may change only what was made in an editor, of which the canvas shows little: people are told, or they would
// press on, and take back a whole film without a word.
import { canvasChanges } from '../../../config/canvas-model/document/canvas-delta.ts';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';

/** The card of that editor; nothing where something else has changed too. */
export function editorOfStep(before: CanvasDocument, after: CanvasDocument): CanvasNode | undefined {
  const { updatedNodes, ...others } = canvasChanges(before, after);
  const [node, ...more] = updatedNodes;
  if (!node || [more, ...Object.values(others)].some(({ length }) => length > 0)) return undefined;
  const workIn = ({ data }: CanvasNode) => data.legacyPluginState;
  return equalJson(workIn(nodesById(before).get(node.id)!), workIn(node)) ? undefined : node;
}
