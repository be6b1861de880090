// Writes what became of a generation into its node, also when another canvas is open by now.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf, thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf, readNodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import type { NodePatch } from '../../media-generation/failures/failed-node.ts';

export interface NodeResultCollaborators {
  backend(scope: CanvasScope): LocalBackend | undefined;
  /** Only changes the working copy; false for a canvas that is not open. */
  updateOpenNode(scope: CanvasScope, nodeId: string, patch: NodePatch): boolean;
  /** What the call answers is no news for the window that made it. */
  storing<Answer extends object>(scope: CanvasScope, work: () => Promise<Answer>): Promise<Answer>;
  pause(milliseconds: number): Promise<unknown>;
}

export type CommitNodeResult = ReturnType<typeof createNodeResults>;

const ATTEMPTS = 12;
const REST_MS = 30;
const UNDER_WAY: readonly unknown[] = ['generating', 'queued'];

export function createNodeResults({ backend, updateOpenNode, storing, pause }: NodeResultCollaborators) {
  return async function commitMediaNodeResult(
    scope: CanvasScope & { projectId: string },
    nodeId: string,
    patch: NodePatch,
    payload: JsonObject = {},
  ): Promise<void> {
    const { projectOpen, projectCanonicalPatch } = backend(scope) ?? {};
    if (!projectOpen || !projectCanonicalPatch) {
      if (updateOpenNode(scope, nodeId, patch)) return;
      throw new Error('MEDIA_NODE_RESULT_AUTHORITY_UNAVAILABLE');
    }
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const { document, revision } = await projectOpen({ projectId: scope.projectId });
      const index = document.nodes.findIndex(({ id }) => id === nodeId);
      const node = document.nodes[index];
      if (!node) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
      const request = {
        projectId: scope.projectId,
        expectedRevision: revision,
        patch: [{ op: 'replace' as const, path: `/nodes/${index}/data`, value: patchedData(node, patch) }],
        action: 'media.node.result',
        summary: isUnderWay(patch) ? '媒体生成状态已更新' : '媒体生成结果已回填',
        payload: { nodeId, ...payload },
      };
      const answer = await storing(scope, () => projectCanonicalPatch(request)).catch((error) => ({
        ok: false as const,
        failure: failureOf(error),
      }));
      if (answer.ok) return;
      if (failureOf(answer).code !== 'revision_conflict') {
        // On a full disk the canvas keeps it with all else that waits to be saved.
        if (updateOpenNode(scope, nodeId, patch)) return;
        throw thrown(answer);
      }
      await pause(REST_MS);
    }
    throw new Error('MEDIA_NODE_RESULT_COMMIT_CONFLICT');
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
