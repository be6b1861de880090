// Actions that run while their caller does something else: started, asked about, and cancelled by their id.
import { randomUUID } from 'node:crypto';
import { isFailure } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  MediaTransformCancelled,
  MediaTransformOperation,
  MediaTransformRecovery,
  MediaTransformRequest,
  MediaTransformResult,
  MediaTransformStarted,
  MediaTransformStatus,
  OneOperation,
} from '../../../config/contracts/media/media-transform.ts';

/**
 * Everything is optional, because a direct call may want neither reports nor a way to cancel.
 */
export interface MediaTransformRunContext {
  operationId?: string;
  /** Ends the operation that this run belongs to. */
  cancel?(): void;
  signal?: AbortSignal;
  onProgress?(report: { stage: string; progress: number }): void;
}

/** What a failed run leaves for whoever saves its results by hand. */
export type KeptWorkError = Error & {
  /**
   * Set when finished files were left on disk; it is copied to the operation so that a caller who
   * asks for the status can find them.
   */
  recovery?: MediaTransformRecovery;
  recoverableOutputPath?: string;
  retryGeneration?: false;
  /** Why a subject could not be selected, for whoever gives better hints. */
  nativeTransformFailure?: JsonObject;
};

/**
 * The operation is changed in place while it runs; callers get only shallow copies of it.
 */
interface Running {
  operation: MediaTransformOperation;
  controller: AbortController;
}

export interface TransformRunner {
  transform(request: MediaTransformRequest, context: MediaTransformRunContext): Promise<MediaTransformResult>;
  /** Throws what can be refused at once. */
  check(request: MediaTransformRequest): void;
}

/**
 * A limit for settled entries, not for work: if more than 200 operations are running, the table
 * grows past it.
 */
const MAX_KEPT = 200;
export const SELECTION_INCOMPLETE = 'IMAGE_FOREGROUND_SELECTION_INCOMPLETE';
const CANCELLED = 'MEDIA_TRANSFORM_CANCELLED';
/**
 * A status from this set is final, and only such entries may be dropped from the table.
 */
const SETTLED: ReadonlySet<MediaTransformStatus> = new Set(['succeeded', 'failed', 'cancelled']);

export function createTransformOperations({ transform, check }: TransformRunner) {
  const table = new Map<string, Running>();

  // Each change stamps the time, which for a settled operation is the moment it ended and decides
  // when it is pruned.
  function change({ operation }: Running, next: Partial<MediaTransformOperation>): void {
    Object.assign(operation, next, { updatedAt: Date.now() });
  }

  function start(request: MediaTransformRequest): MediaTransformStarted {
    // Throws before anything is stored, so a refused request leaves no operation behind.
    check(request);
    const now = Date.now();
    const running: Running = {
      controller: new AbortController(),
      operation: {
        operationId: randomUUID(),
        ...(request.voiceId === undefined ? { projectId: request.projectId! } : { voiceId: request.voiceId }),
        actionId: request.actionId,
        sourceNodeId: request.sourceNodeId ?? '',
        status: 'queued',
        progress: 0,
        stage: 'queued',
        createdAt: now,
        updatedAt: now,
      },
    };
    table.set(running.operation.operationId, running);
    prune();
    // Put off so that the caller has the id, with status queued, before the run starts. It also
    // leaves room to cancel an operation that has done nothing yet.
    setImmediate(() => void carryOut(running, request));
    return { ok: true, operation: { ...running.operation } };
  }

  // Never rejects because of the run: failures become part of the operation, as nobody awaits this
  // promise.
  async function carryOut(running: Running, request: MediaTransformRequest): Promise<void> {
    const { operation, controller } = running;
    const { signal } = controller;
    const { operationId, projectId, voiceId, sourceNodeId } = operation;
    // Cancelled while still queued, so the transform is not even called.
    if (signal.aborted) return change(running, { status: 'cancelled', stage: 'cancelled', error: CANCELLED });
    change(running, { status: 'running', stage: 'preparing' });
    try {
      const result = await transform(request, {
        operationId,
        signal,
        cancel: () => void cancel({ projectId, voiceId, operationId }),
        onProgress({ stage, progress }) {
          const isCommitting = stage === 'committing';
          // Late reports must not make an operation look running again after a cancel. A report of
          // committing does get through, since by then results are being saved and the status
          // should say so.
          if (operation.status === 'cancelling' && !isCommitting) return;
          change(running, { stage, progress, status: isCommitting ? 'committing' : 'running' });
        },
      });
      // Reached even if a cancel was asked for meanwhile: a run that finishes anyway counts as
      // succeeded, because its results exist.
      change(running, { status: 'succeeded', stage: 'completed', progress: 100, result });
    } catch (thrown) {
      const { message, recovery, nativeTransformFailure: told } = thrown as KeptWorkError;
      // An aborted signal decides, whatever was thrown: a process that was killed fails with a
      // message of its own, yet the operation is cancelled. The message covers runs ended by
      // another signal, such as that of a closing service.
      const status = signal.aborted || message === CANCELLED ? 'cancelled' : 'failed';
      const error = status === 'cancelled' ? CANCELLED : (message ?? String(thrown));
      // Only this one code is passed on as an explanation; other details of a native failure are
      // left out of the operation.
      const isExplained = status === 'failed' && told?.code === SELECTION_INCOMPLETE;
      change(running, {
        status,
        stage: status,
        error,
        ...(recovery && { recovery }),
        ...(status === 'failed' &&
          isFailure(thrown) && { errorCode: thrown.code, errorValues: thrown.values }),
        ...(isExplained && {
          failure: { ...told, operationId, sourceNodeId, sourceAssetId: request.assetId ?? '' },
        }),
      });
    }
  }

  /** What is done with goes first, the oldest of it; what runs stays. */
  function prune(): void {
    const settled = [...table.values()].filter(({ operation }) => SETTLED.has(operation.status));
    settled.sort((one, other) => one.operation.updatedAt - other.operation.updatedAt);
    // With 203 entries, five of them settled, the three that settled longest ago go. With 200 or
    // fewer the slice is empty.
    for (const { operation } of settled.slice(0, Math.max(0, table.size - MAX_KEPT))) {
      table.delete(operation.operationId);
    }
  }

  // An operation is found only under the scope it was started in: a voice operation by its voice
  // id, a project's by its project id. A wrong scope gives the same error as an unknown id, so it
  // does not reveal that the operation exists.
  function found({ projectId, operationId, voiceId }: OneOperation): Running {
    if (voiceId === undefined) requireProjectId(projectId);
    const running = table.get(operationId);
    const isNamed =
      voiceId === undefined
        ? running?.operation.projectId === projectId && running?.operation.voiceId === undefined
        : running?.operation.voiceId === voiceId;
    if (!running || !isNamed) throw new Error('MEDIA_TRANSFORM_OPERATION_NOT_FOUND');
    return running;
  }

  function cancel(named: OneOperation): MediaTransformCancelled {
    const running = found(named);
    const { operation, controller } = running;
    // Cancelling twice is harmless: a settled operation is left as it is, and cancelled tells
    // whether it ended that way.
    if (SETTLED.has(operation.status)) {
      const cancelled = operation.status === 'cancelled';
      return { ok: true, cancelled, alreadySettled: true, operation: { ...operation } };
    }
    // Saving has begun, and stopping now could leave only part of the results in the project, so
    // the signal is left alone.
    if (operation.status === 'committing') {
      return { ok: false, cancelled: false, tooLate: true, operation: { ...operation } };
    }
    // The status changes before the abort, because abort listeners run at once and their reports
    // must already find the operation cancelling. It becomes cancelled only when the run has
    // really ended.
    change(running, { status: 'cancelling', stage: 'cancelling' });
    controller.abort();
    return { ok: true, cancelled: true, operation: { ...operation } };
  }

  return {
    start,
    status: (named: OneOperation): MediaTransformStarted => ({
      ok: true,
      operation: { ...found(named).operation },
    }),
    cancel,
  };
}
