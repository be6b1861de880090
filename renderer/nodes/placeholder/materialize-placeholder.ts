// A finished result takes the place of the placeholder that stood for it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import { marksOf } from '../../../config/canvas-model/kinds/node-marks.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

/** The result, with the id, the place, the size and the marks of its placeholder. */
export function placeholderReplacement(node: CanvasNode): CanvasNode {
  if (node.type !== 'placeholder') throw new Error('PLACEHOLDER_IDENTITY_REQUIRED');
  const { status, targetType: type, targetData } = dataOf(node);
  if (status !== 'ready' || !type || !targetData) {
    throw new Error('PLACEHOLDER_REPLACEMENT_NOT_READY');
  }
  if (type === 'placeholder' || !nodeKind(type)) throw new Error('PLACEHOLDER_TARGET_UNSUPPORTED');
  return { ...node, type, data: { ...marksOf(node), ...targetData } };
}

/** The canvas is named: another window may have made a different one current. */
export async function materializePlaceholderNode(
  projectId: string,
  nodeId: string,
  canvasId?: string,
  backend = getLocalBackend({ projectId, canvasId }),
) {
  if (!backend?.projectOpen || !backend.projectCanonicalPatch) {
    throw new Error('PLACEHOLDER_AUTHORITY_UNAVAILABLE');
  }
  const { document, revision } = await backend.projectOpen({ projectId });
  const node = nodesById(document).get(nodeId);
  if (!node) throw new Error('PLACEHOLDER_NOT_FOUND');
  const replacement = placeholderReplacement(node);
  const value = {
    ...document,
    nodes: document.nodes.map((each) => (each === node ? replacement : each)),
    lastModified: Date.now(),
  };
  const answer = await backend.projectCanonicalPatch({
    projectId,
    expectedRevision: revision,
    patch: [{ op: 'replace', path: '', value }],
    action: 'canvas.placeholder.materialize',
    summary: `原位物化占位节点 ${nodeId}`,
    payload: { nodeId, targetType: replacement.type },
  });
  if (!answer.ok) throw answer.error ? thrown(answer) : new Error('PLACEHOLDER_MATERIALIZE_FAILED');
  return answer;
}
