// Writes what became of a generation into its node, also when another canvas is open by now.
import { nodesById, withNode } from '../../config/canvas-model/document/document-index.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { renamed, thrown } from '../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../config/contracts/json-values.ts';
import { dataOf, readNodeData } from '../../config/contracts/node-data/node-data.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import type { NodePatch } from '../media-generation/failures/failed-node.ts';
import { editStoredCanvas, type StoredPlace } from '../model/saving/edit-stored-canvas.ts';

export interface NodeResultCollaborators {
  placeOf(scope: Scope): StoredPlace;
  /** Only changes the working copy; false for a canvas that is not open. */
  updateOpenNode(scope: CanvasScope, nodeId: string, patch: NodePatch): boolean;
}

export type CommitNodeResult = ReturnType<typeof createNodeResults>;

type Scope = CanvasScope & { projectId: string };

const NODE_GONE = 'MEDIA_SOURCE_NODE_NOT_FOUND';
const UNDER_WAY: readonly unknown[] = ['generating', 'queued'];

export function createNodeResults({ placeOf, updateOpenNode }: NodeResultCollaborators) {
  return async function commitMediaNodeResult(
    scope: Scope,
    nodeId: string,
    patch: NodePatch,
    payload: JsonObject = {},
  ): Promise<void> {
    await editStoredCanvas(
      placeOf(scope),
      (document) => {
        const node = nodesById(document).get(nodeId);
        if (!node) throw new Error(NODE_GONE);
        return withNode(document, node, { ...node, data: patchedData(node, patch) });
      },
      {
        action: 'media.node.result',
        summary: isUnderWay(patch) ? '媒体生成状态已更新' : '媒体生成结果已回填',
        payload: { nodeId, ...payload },
      },
    ).catch((error) => {
      const reason = renamed(error, { revision_conflict: 'MEDIA_NODE_RESULT_COMMIT_CONFLICT' });
      // On a full disk the canvas keeps it with all else that waits to be saved.
      if (reason.code === NODE_GONE || !updateOpenNode(scope, nodeId, patch)) throw thrown(reason);
    });
  };
}

const isUnderWay = ({ status, generationStatus }: NodePatch): boolean =>
  UNDER_WAY.includes(status) || generationStatus === 'generating';

/** A late "queued" never takes back the finished result of the same run. */
function patchedData(node: CanvasNode, patch: NodePatch): NodePatch {
  const { assetId, status, provenance } = dataOf(node);
  const isLate =
    node.type === 'clip' &&
    Boolean(assetId) &&
    status === 'completed' &&
    patch.status === 'queued' &&
    readNodeData(patch).pendingClipRun?.runId === provenance?.runId;
  return withoutAbsent({ ...node.data, ...patch, ...(isLate && { status }) });
}
