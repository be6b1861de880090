// Stops a run, and takes up those that an earlier server left behind. ComfyUI has the last word on whether one was stopped.
import { randomUUID } from 'node:crypto';
import {
  type ComfyRunReceipt,
  isForgottenRun,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyRunCancelled, RunCancellation } from '../../../config/contracts/comfy/run-requests.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { InProject } from '../../../config/contracts/operations/inputs.ts';
import { queueItems, type RunEndpoints } from './run-endpoints.ts';
import type { RunLeases } from './run-leases.ts';
import { isNobodyThere, type RefreshRun } from './run-refresh.ts';
import type { ComfyRunRepository } from './run-repository.ts';

export interface ControlCollaborators {
  runRepository: ComfyRunRepository;
  refresh: RefreshRun;
  /** Ends a run that no ComfyUI has any more. */
  giveUp(run: ComfyRunReceipt): Promise<ComfyRunReceipt>;
  observeRun(run: ComfyRunReceipt): void;
  leases: RunLeases;
  endpoints: RunEndpoints;
  /** Takes the ComfyUI that a stored run belongs to. */
  hold(
    id: string,
    run: ComfyRunReceipt,
    options: { allowStart: boolean; isHasty?: boolean },
  ): Promise<unknown>;
}

/** With these ComfyUI says that it did nothing. */
const REFUSALS = [400, 401, 403, 404, 405, 409, 415, 422, 429];

/**
 * Cancelling goes from looking at the run, through reading the queue and marking the stored run,
 * to the interrupt; recovery takes the unfinished runs one after another. Both finish by
 * refreshing, so that what they return comes from ComfyUI where it answers.
 */
export function createComfyRunControl(collaborators: ControlCollaborators) {
  const { runRepository, refresh, giveUp, observeRun, leases, endpoints } = collaborators;

  /** What waited and worked in a ComfyUI of this machine has ended with it, also when it never comes back. */
  async function lookedAt(run: ComfyRunReceipt): Promise<ComfyRunReceipt> {
    try {
      return await refresh(run);
    } catch (error) {
      // Only a local ComfyUI that nobody answers for ends the run here. Any other error is passed
      // on, since a remote one may still be working on it.
      if (run.endpoint?.mode !== 'local-comfyui' || !isNobodyThere(error)) throw error;
      return giveUp(run);
    }
  }

  return Object.freeze({
    async cancel(request: RunCancellation): Promise<ComfyRunCancelled> {
      const projectId = projectIdFrom(request);
      const mayInterrupt = request.allowGlobalInterrupt === true;
      const run = await lookedAt(await runRepository.get(projectId, request.runId));
      const { runId, promptId } = run;
      if (isTerminalRun(run) || run.status === 'cancelling') return { ...run, ok: true, idempotent: true };
      // The queue is searched by prompt id, so without one there is nothing to look for or to
      // delete.
      if (!promptId) throw new Error('comfy_submission_outcome_unknown');
      const requireConsent = () => {
        if (!mayInterrupt) throw new Error('comfy_global_interrupt_confirmation_required');
      };
      // Asked before anything is sent, going by the refreshed status. It is asked again once the
      // queue has been read, as a waiting run may have started by then.
      if (run.status === 'running') requireConsent();

      const endpoint = endpoints.runEndpoint(run);
      const readQueue = () => endpoints.json(endpoint, '/queue');
      const send = (path: string, body: JsonObject) =>
        endpoints.json(endpoint, path, { method: 'POST', body: JSON.stringify(body) });
      const holds = (queue: JsonObject, list: 'queue_running' | 'queue_pending') =>
        queueItems(queue, list).some((item) => item[1] === promptId);
      let queue = await readQueue();
      let isRemoved = false;
      // Only a waiting prompt can be deleted from the queue. The queue is read again afterwards
      // because the prompt may have begun in between: then it is found among the running ones,
      // isRemoved stays false, and the interrupt path takes over.
      if (!holds(queue, 'queue_running') && holds(queue, 'queue_pending')) {
        await send('/queue', { delete: [promptId] });
        queue = await readQueue();
        isRemoved = !holds(queue, 'queue_running') && !holds(queue, 'queue_pending');
      }
      const isWorking = holds(queue, 'queue_running');
      if (isWorking) {
        requireConsent();
        // Older versions stop whatever works.
        if (queueItems(queue, 'queue_running').some((item) => item[1] !== promptId)) {
          throw new Error('comfy_interrupt_other_run_forbidden');
        }
      } else if (!isRemoved) {
        // In neither list and not removed by this call: it has ended or is no longer known.
        // Nothing is marked as cancelling; a refresh finds out which, and a forgotten run is given
        // up.
        const left = await refresh(run);
        return { ...(isForgottenRun(left) ? await giveUp(left) : left), ok: true };
      }

      // Tells this call's mark from that of another. The update leaves a run alone that has
      // meanwhile ended, is being cancelled or has another prompt, so a different id in the result
      // means that this call changed nothing and must not interrupt.
      const attempt = randomUUID();
      const marked = await runRepository.update(projectId, runId, (stored) =>
        isTerminalRun(stored) || stored.status === 'cancelling' || stored.promptId !== promptId
          ? stored
          : {
              ...stored,
              status: 'cancelling',
              cancelAttemptId: attempt,
              cancelQueueRemovalConfirmed: isRemoved,
              updatedAt: Date.now(),
            },
      );
      if (marked.cancelAttemptId !== attempt) return { ...marked, ok: true, idempotent: true };
      observeRun(marked);
      // A prompt that was taken out of the queue never started, so it needs no interrupt.
      if (isWorking) {
        try {
          await send('/interrupt', { prompt_id: promptId });
        } catch (error) {
          return afterFailedInterrupt(marked, attempt, error);
        }
      }
      return { ...(await refresh(marked)), ok: true };
    },

    /** The ComfyUI that worked on them is taken as it is; none is started for runs that it would know nothing of. */
    async recover(request: InProject) {
      const projectId = projectIdFrom(request);
      const recovered: ComfyRunReceipt[] = [];
      const errors: { runId: string; error: string }[] = [];
      let first: unknown;
      for (const unfinished of await runRepository.listUnfinished(projectId)) {
        const { runId } = unfinished;
        // Remembered before holding, so that only a lease taken here is released below, not one
        // that was there already.
        const wasHeld = leases.has(runId);
        try {
          const run = await endpoints.bindLegacyEndpoint(unfinished);
          // Being forbidden to start a ComfyUI is expected here and doesn't stop the refresh;
          // other errors count against this run.
          await collaborators.hold(runId, run, { allowStart: false, isHasty: true }).catch((error) => {
            if (failureOf(error).code !== 'COMFY_MANAGED_START_FORBIDDEN') throw error;
          });
          const found = await refresh(run);
          observeRun(found);
          recovered.push(found);
          // It is still looked for, but is no reason to keep ComfyUI running.
          if (!wasHeld && isForgottenRun(found)) await leases.release(runId);
        } catch (error) {
          // One failing run doesn't stop the others. The first error is kept for the case that
          // none is recovered, and a failing release is swallowed so that the loop goes on.
          first ??= error;
          errors.push({ runId, error: messageOf(error) });
          if (!wasHeld) await leases.release(runId).catch(() => {});
        }
      }
      // With no unfinished runs there is no error either, and the result is an empty list. If one
      // of three fails, the two others are returned along with its error.
      if (recovered.length === 0 && first !== undefined) throw first;
      return { projectId, recovered, ...(errors.length > 0 && { errors }) };
    },
  });

  async function afterFailedInterrupt(
    { projectId, runId, promptId }: ComfyRunReceipt,
    attempt: string,
    error: unknown,
  ): Promise<ComfyRunCancelled> {
    const { httpStatus } = error as { httpStatus?: number };
    // Without a clear refusal, such as a lost connection with no status (taken as 0) or a 500, the
    // interrupt may have worked. The stored run is left as it is, and the outcome is called
    // unknown unless the run has ended.
    if (!REFUSALS.includes(httpStatus ?? 0)) {
      const run = await runRepository.get(projectId, runId);
      observeRun(run);
      return { ...run, ok: true, ...(!isTerminalRun(run) && { cancelOutcome: 'unknown' as const }) };
    }
    const run = await runRepository.update(projectId, runId, (stored) => {
      // A refusal takes back only the mark of this very attempt; whatever has been stored since
      // then stays.
      const isOurs =
        stored.status === 'cancelling' && stored.cancelAttemptId === attempt && stored.promptId === promptId;
      if (!isOurs) return stored;
      const { cancelAttemptId: _, cancelQueueRemovalConfirmed: __, ...rest } = stored;
      return { ...rest, status: 'running', updatedAt: Date.now() };
    });
    observeRun(run);
    // If the run ended in the meantime, the refusal no longer matters; otherwise the caller gets
    // the original error.
    if (isTerminalRun(run)) return { ...run, ok: true, idempotent: true };
    throw error;
  }
}
