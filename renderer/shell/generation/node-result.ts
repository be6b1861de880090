// Writes what became of a generation into its node, also when another canvas is open by now.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf, finding, thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf, readNodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { CanonicalPatchRequest } from '../../../config/contracts/project-answers.ts';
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

type Scope = CanvasScope & { projectId: string };

const ATTEMPTS = 12;
const REST_MS = 30;
const UNDER_WAY: readonly unknown[] = ['generating', 'queued'];

type Stored = Omit<NodeResultCollaborators, 'updateOpenNode'>;
export type StoredPatch = Pick<CanonicalPatchRequest, 'patch' | 'action' | 'summary' | 'payload'>;

export function createNodeResults({ updateOpenNode, ...stored }: NodeResultCollaborators) {
  return async function commitMediaNodeResult(
    scope: Scope,
    nodeId: string,
    patch: NodePatch,
    payload: JsonObject = {},
  ): Promise<void> {
    const written = await writeStored(stored, scope, ({ nodes }) => {
      const index = nodes.findIndex(({ id }) => id === nodeId);
      const node = nodes[index];
      if (!node) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
      return {
        patch: [{ op: 'replace', path: `/nodes/${index}/data`, value: patchedData(node, patch) }],
        action: 'media.node.result',
        summary: isUnderWay(patch) ? '媒体生成状态已更新' : '媒体生成结果已回填',
        payload: { nodeId, ...payload },
      };
    });
    // On a full disk the canvas keeps it with all else that waits to be saved.
    if (written !== true && !updateOpenNode(scope, nodeId, patch)) throw thrown(written);
  };
}

/** On the newest revision, however often others are faster. Answers why nothing could be written. */
export async function writeStored(
  { backend, storing, pause }: Stored,
  scope: Scope,
  changeOf: (document: CanvasDocument) => StoredPatch | false,
): Promise<true | Failure> {
  const { projectOpen, projectCanonicalPatch } = backend(scope) ?? {};
  if (!projectOpen || !projectCanonicalPatch) return finding('MEDIA_NODE_RESULT_AUTHORITY_UNAVAILABLE');
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const { projectId } = scope;
    const { document, revision: expectedRevision } = await projectOpen({ projectId });
    const change = changeOf(document);
    if (!change) return true;
    const request = { projectId, expectedRevision, ...change };
    const answer = await storing(scope, () => projectCanonicalPatch(request)).catch((error) => ({
      ok: false as const,
      failure: failureOf(error),
    }));
    if (answer.ok) return true;
    if (failureOf(answer).code !== 'revision_conflict') return failureOf(answer);
    await pause(REST_MS);
  }
  throw new Error('MEDIA_NODE_RESULT_COMMIT_CONFLICT');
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
