// A finished result takes the place of the placeholder that stood for it.
import { nodesById, withNode } from '../../../config/canvas-model/document/document-index.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import { marksOf } from '../../../config/canvas-model/kinds/node-marks.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { editStoredCanvas, type StoredPlace } from '../../model/saving/edit-stored-canvas.ts';

/** The result, with the id, the place, the size and the marks of its placeholder. */
export function placeholderReplacement(node: CanvasNode): CanvasNode {
  if (node.type !== 'placeholder') throw new Error('PLACEHOLDER_IDENTITY_REQUIRED');
  const { status, targetType: type, targetData, ofOthers } = dataOf(node);
  if (status !== 'ready' || !type || !targetData) {
    throw new Error('PLACEHOLDER_REPLACEMENT_NOT_READY');
  }
  if (type === 'placeholder' || !nodeKind(type)) throw new Error('PLACEHOLDER_TARGET_UNSUPPORTED');
  // Whoever has written the result there can't say that it is its user's own.
  return { ...node, type, data: { ...marksOf(node), ...targetData, ...(ofOthers && { ofOthers }) } };
}

export async function materializePlaceholderNode(
  canvas: StoredPlace,
  { id: nodeId, data }: CanvasNode,
): Promise<void> {
  await editStoredCanvas(
    canvas,
    (document) => {
      const node = nodesById(document).get(nodeId);
      if (!node) throw new Error('PLACEHOLDER_NOT_FOUND');
      return { ...withNode(document, node, placeholderReplacement(node)), lastModified: Date.now() };
    },
    {
      action: 'canvas.placeholder.materialize',
      summary: `原位物化占位节点 ${nodeId}`,
      payload: { nodeId, targetType: data.targetType },
    },
  );
}
