// Ends what a node is being worked on, wherever the work is done.
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { MediaTransformOperation } from '../../../config/contracts/media/media-transform.ts';
import { type CanvasScope, getLocalBackend, type LocalBackend } from '../../backend/local-backend.ts';
import {
  findActiveMediaOperation,
  type MediaOperationRecord,
  type MediaOperationScope,
  type NodeMediaOperation,
  publishMediaOperation,
} from './media-operations.ts';

type BackendOf = (scope: CanvasScope) => LocalBackend;

/**
 * `cancelMediaOperation` takes this prefix off again to tell a ComfyUI run from a native action,
 * so both places have to change together. Run `1` becomes `comfy:1`.
 */
export const comfyOperationId = (runId: string): string => `comfy:${runId}`;

/**
 * A status outside this list, such as `committing`, makes the published record one that can't be
 * cancelled.
 */
const CANCELLABLE: readonly string[] = ['queued', 'running'];

/** False when there is nothing to cancel, or it can't be cancelled any more. */
export async function cancelMediaOperation(
  nodeId: string,
  scope: MediaOperationScope,
  operationId?: string,
  backendOf: BackendOf = getLocalBackend,
): Promise<boolean> {
  const operation = findActiveMediaOperation(nodeId, scope, operationId);
  if (!operation?.cancelable) return false;
  // `comfy:1` gives `1`, while `crop` gives undefined and goes the native way. At least one
  // character has to follow the prefix.
  const runId = /^comfy:(.+)$/s.exec(operation.operationId)?.[1];
  if (runId === undefined) return cancelNativeOperation(operation, backendOf);
  // Both confirmed answers count as true, and each failure becomes false. Who needs the reason
  // calls `cancelComfyRun` directly.
  return cancelComfyRun(operation, runId, backendOf).then(
    () => true,
    () => false,
  );
}

/** Answers what became of the run: it has ended, or is about to. */
export async function cancelComfyRun(
  scope: MediaOperationScope,
  runId: string,
  backendOf: BackendOf = getLocalBackend,
): Promise<'cancelled' | 'cancelling'> {
  const { projectId = 'default', canvasId } = scope;
  const backend = backendOf({ projectId, canvasId });
  const answer = await backend.comfyRunCancel({ projectId, runId, allowGlobalInterrupt: true });
  // An `ok` is not enough: the answer has to name the run that was asked about, and its status has
  // to be one of the two below. A run that has already succeeded therefore ends in the failure.
  const isOwn = answer?.ok && answer.runId === runId;
  if (isOwn && (answer.status === 'cancelled' || answer.status === 'cancelling')) return answer.status;
  throw failure(answer?.error ? failureOf(answer.error).code : 'VIDEO_CANCEL_NOT_CONFIRMED');
}

async function cancelNativeOperation(
  { nodeId, projectId, canvasId, actionId, operationId, agentActionId }: NodeMediaOperation,
  backendOf: BackendOf,
): Promise<boolean> {
  const backend = backendOf({ projectId, canvasId });
  if (!backend.offers('mediaTransformCancel')) return false;
  const answer = await backend.mediaTransformCancel({ projectId, operationId });
  // The fields of the found operation come after the spread and win, so the record keeps its
  // identity even where the answer leaves out, say, the `actionId`.
  const update = {
    ...nativeOperationUpdate(answer.operation),
    operationId,
    canvasId,
    actionId,
    agentActionId,
  };
  // Published also when the cancel was refused. An answer with `committing` sets `cancelable` to
  // false, and the next attempt ends before it reaches the backend.
  publishMediaOperation(nodeId, projectId, update);
  return answer.cancelled;
}

/** A native action as its node shows it. */
export const nativeOperationUpdate = (operation: MediaTransformOperation): MediaOperationRecord => {
  const { operationId, actionId, status, progress, stage, error } = operation;
  const cancelable = CANCELLABLE.includes(status);
  return { operationId, actionId, status, progress, stage, cancelable, ...(error && { error }) };
};
