// What the workspace has shown a model of a file that a message names: it counts as looked at, if it was this very file.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isDigest, isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../../config/contracts/media/media-inspection.ts';

/**
 * The owner of the read is carried beside its result, so that both can be held against the run
 * that wants to use it.
 */
export interface AttachmentRead {
  readonly requestId: string;
  readonly projectId: string;
  readonly threadKey: string;
  readonly assetId: unknown;
  readonly result: ControllerToolResult;
}

/**
 * Gives back the very result it was given, or throws; there is no partial acceptance.
 */
export function attachmentReadEvidence(
  { requestId, projectId, threadKey, assetId, result }: AttachmentRead,
  run: Pick<AgentControllerRun, 'requestId' | 'projectId' | 'threadKey'>,
): ControllerToolResult {
  const { schema, ok, asset } = objectOf(result.data);
  const seen = objectOf(asset);
  // The read must come from the same request, project and thread. A result without a target counts
  // as one of the read's own project.
  const isOwn =
    requestId === run.requestId &&
    projectId === run.projectId &&
    threadKey === run.threadKey &&
    (result.target?.projectId ?? projectId) === projectId;
  // A success alone isn't enough: the inspected asset must be the one named, and its digest must
  // be well formed.
  const isSeen =
    result.method === 'media.inspect' &&
    result.status === 'succeeded' &&
    isNonEmptyText(result.callId) &&
    schema === MEDIA_INSPECTION &&
    ok === true &&
    isNonEmptyText(assetId) &&
    seen.assetId === assetId &&
    isDigest(seen.sha256);
  if (!isOwn || !isSeen) throw failure('AGENT_ATTACHMENT_READ_EVIDENCE_INVALID');
  return result;
}
