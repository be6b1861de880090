/*
 * What became of a run, as ComfyUI itself tells: its history, then its queue. A run that it knows nothing of stays unknown
 * until the process that ran it is surely gone. All who ask about one run at once share one answer.
 */
import {
  type ComfyRunOutput,
  type ComfyRunReceipt,
  isForgottenRun,
  isLongLostRun,
  isTerminalRun,
  type TerminalRunStatus,
} from '../../../config/contracts/comfy/comfy-run.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { readProcessIdentity } from '../../processes/process-identity.ts';
import { queueItems, type RunEndpoints } from './run-endpoints.ts';
import { portOf, type RunLeases } from './run-leases.ts';
import type { LightReceipt } from './run-observer.ts';
import type { ComfyRunRepository } from './run-repository.ts';
import {
  collectOutputs,
  comfyRunFailure,
  historyTimes,
  selectReviewedImageOutputs,
  wasInterrupted,
} from './run-results.ts';
import { newTelemetry, type RunTelemetry } from './run-telemetry.ts';

export interface RefreshCollaborators {
  runRepository: ComfyRunRepository;
  endpoints: RunEndpoints;
  leases: RunLeases;
  /**
   * `null` is taken as proof that the process is gone. A rejected call is taken as not knowing,
   * and ends no run.
   */
  inspectProcess: typeof readProcessIdentity;
  publish(projectId: string, kind: string, payload: JsonObject): unknown;
  /** Tells of the run, and has it looked after while it isn't finished. */
  project(run: ComfyRunReceipt): void;
  /**
   * Where there is none, `settle` completes the stored telemetry itself.
   */
  collectorOf(runId: string): RunTelemetry | undefined;
  /** Of a run that has succeeded, before its ComfyUI may end. */
  keepResults(run: ComfyRunReceipt): Promise<void>;
  /** Gives back what the run held. */
  release(run: ComfyRunReceipt, isFailed: boolean): Promise<void>;
}

/**
 * `signal` ends the waiting of this caller, and the shared reading only if nobody else waits for
 * it. With `isLight` the caller makes do with the outlines of the run; without it, an answer that
 * lacks `createdAt` is replaced by the stored receipt.
 */
export type RefreshRun = (
  run: ComfyRunReceipt | LightReceipt,
  options?: { signal?: AbortSignal; isLight?: boolean },
) => Promise<ComfyRunReceipt>;

/**
 * One reading under way and those who wait for it. `isLight` is that of the caller who began it;
 * those who join later don't change it.
 */
interface Shared {
  controller: AbortController;
  consumers: number;
  isLight: boolean;
  operation: Promise<ComfyRunReceipt>;
}

type Place = 'running' | 'queued' | 'unknown';

/**
 * Holds for a whole reading, with all its requests together, not for each one.
 */
const READING_MS = 30_000;
/**
 * `^` belongs to `Save` alone: 'SaveImage' matches and 'ImageSave' doesn't, while 'VideoCombine'
 * may stand anywhere, as in 'VHS_VideoCombine'.
 */
const SAVER = /^Save|VideoCombine/;
const EXITED = 'comfy_runtime_exited_before_terminal_receipt';
const EXIT_FAILURE = {
  exceptionType: 'ComfyRuntimeExited',
  exceptionMessage: '本机推理进程已结束，但未收到该任务的完成或取消回执。',
};

export function createRunRefresh(collaborators: RefreshCollaborators) {
  const { runRepository, endpoints, leases } = collaborators;
  const readings = new Map<string, Shared>();

  const refresh: RefreshRun = async (run, { signal, isLight = false } = {}) => {
    const { runId, projectId } = run;
    // Nothing is awaited between looking up the reading and counting oneself in, so two callers
    // can't both begin one for the same run.
    const shared = readings.get(runId) ?? begin(run as ComfyRunReceipt, isLight);
    shared.consumers += 1;
    const { promise: aborted, reject } = Promise.withResolvers<never>();
    const onAbort = () => reject(signal?.reason ?? new DOMException('Observation cancelled', 'AbortError'));
    signal?.addEventListener('abort', onAbort, { once: true });
    // A signal that was aborted earlier sends no event any more, so it has to be asked once by
    // hand.
    if (signal?.aborted) onAbort();
    try {
      // The race lets one caller leave while the operation goes on for the others.
      const found = await (signal ? Promise.race([shared.operation, aborted]) : shared.operation);
      // Whoever began it may have had only the outlines of the run.
      return shared.isLight && !isLight && !found.createdAt
        ? await runRepository.get(projectId, runId)
        : found;
    } finally {
      signal?.removeEventListener('abort', onAbort);
      shared.consumers -= 1;
      // The last to leave stops the reading. One that has settled is already out of the map, so
      // nothing is aborted then.
      if (shared.consumers === 0 && readings.get(runId) === shared) shared.controller.abort();
    }
  };

  function begin(run: ComfyRunReceipt, isLight: boolean): Shared {
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, AbortSignal.timeout(READING_MS)]);
    // A failed reading may itself be the answer: if the connection was refused and the process is
    // gone, the run is stored as failed. Any other error goes on to all who wait.
    const operation = read(run, signal).catch((error) => failWhenExited(run, error));
    const shared = { controller, consumers: 0, isLight, operation };
    readings.set(run.runId, shared);
    const end = () => {
      if (readings.get(run.runId) === shared) readings.delete(run.runId);
    };
    // `end` is given for both outcomes, so this side chain takes the rejection as well. With
    // `finally` it would reject again with nobody to catch it.
    operation.then(end, end);
    return shared;
  }

  // First the history, then the queue, then the history once more. A run that is already finished
  // needs no question to ComfyUI, and one without a prompt id has to be found there first.
  async function read(given: ComfyRunReceipt, signal: AbortSignal): Promise<ComfyRunReceipt> {
    // A failed or cancelled run without an endpoint is left as it is; an open or succeeded one is
    // bound first.
    const isUnbound = !given.endpoint && (!isTerminalRun(given) || given.status === 'succeeded');
    let run = isUnbound ? await endpoints.bindLegacyEndpoint(given) : given;
    if (isTerminalRun(run)) {
      // This happens at each reading of a finished run, so `release` may be called again for a run
      // that has been released before.
      collaborators.project(run);
      await collaborators.release(run, run.status !== 'succeeded');
      return run;
    }
    const endpoint = endpoints.runEndpoint(run);
    if (!run.promptId) {
      // Without a prompt id, only a run in the phase 'prepared' is searched for. In any other
      // phase it goes back unchanged.
      if (run.submissionPhase !== 'prepared') return run;
      const promptId = await endpoints.findSubmittedPrompt(endpoint, run, signal);
      if (!promptId) return failWhenForgotten(run);
      run = await accept(run, promptId, { submissionRecovered: true });
    }
    // The cast holds: either the run came with its id, or `accept` has just stored it.
    const promptId = run.promptId as string;
    const outcome = async () => {
      const history = await endpoints.json(endpoint, `/history/${encodeURIComponent(promptId)}`, { signal });
      // An answer without an entry of its own for this prompt means that no history exists yet.
      // Looking at own keys keeps inherited names such as 'constructor' from passing for one.
      return Object.hasOwn(history, promptId) ? history[promptId] : undefined;
    };
    const entry = await outcome();
    if (isObject(entry)) return settle(run, promptId, entry);
    const place = placeOf(promptId, await endpoints.json(endpoint, '/queue', { signal }));
    // It may have ended between the two answers.
    const late = place === 'unknown' ? await outcome() : undefined;
    return isObject(late) ? settle(run, promptId, late) : follow(run, promptId, place);
  }

  async function accept(
    run: ComfyRunReceipt,
    promptId: string,
    told: Pick<ComfyRunReceipt, 'submissionRecovered' | 'refusedOutputs'> = {},
  ): Promise<ComfyRunReceipt> {
    const accepted = await runRepository.update(run.projectId, run.runId, (stored) => {
      // Accepting the same prompt twice changes nothing, so a late answer can't set a running run
      // back to 'queued'. A second, different id is refused, as the run would then follow a prompt
      // that isn't its own.
      if (stored.promptId === promptId) return stored;
      if (stored.promptId) throw new Error('comfy_run_prompt_identity_conflict');
      return {
        ...stored,
        promptId,
        status: 'queued',
        submissionPhase: 'accepted',
        updatedAt: Date.now(),
        ...told,
      };
    });
    // Comes after the update, so that a conflict throws before the collector is tied to the wrong
    // prompt.
    const collector = collaborators.collectorOf(run.runId);
    collector?.bindPromptId(promptId);
    collector?.mark('submit_accepted');
    return accepted;
  }

  /** ComfyUI has finished with the prompt. */
  async function settle(
    run: ComfyRunReceipt,
    promptId: string,
    history: JsonObject,
  ): Promise<ComfyRunReceipt> {
    const { projectId, runId } = run;
    const collector = collaborators.collectorOf(runId);
    collector?.mark('history_received');
    // The outcome is worked out from the stored receipt, not from the one at hand: a cancel asked
    // for in the meantime counts. An end that is already stored stays, and the steps below go on
    // with that one.
    const settled = await runRepository.update(projectId, runId, (stored) =>
      isTerminalRun(stored) ? stored : { ...stored, ...outcomeOf(stored, promptId, history) },
    );
    const isFailed = settled.status !== 'succeeded';
    // Whatever fails in here, `finally` still gives back what the run held. It comes last because
    // the results must be kept while ComfyUI is still there.
    try {
      if (!isFailed) {
        await collaborators
          .keepResults(settled)
          .catch((error) => console.error('[comfyui] a preview could not be kept:', error));
      }
      // Awaited before the end is published, so whoever hears of the end can already read the
      // finished telemetry.
      await keepTelemetry(settled, promptId, history, collector);
      collaborators.project(settled);
      const { status, outputs } = settled;
      collaborators.publish(projectId, 'comfy.run.terminal', { runId, promptId, status, outputs });
      return settled;
    } finally {
      await collaborators.release(settled, isFailed);
    }
  }

  async function keepTelemetry(
    { projectId, runId }: ComfyRunReceipt,
    promptId: string,
    history: JsonObject,
    collector: RunTelemetry | undefined,
  ): Promise<void> {
    if (collector) {
      collector.mark('run_persisted');
      return collector.finish(history);
    }
    // An unreadable record is treated like a missing one and begun anew. Failing to write it is
    // let pass too: the outcome of the run is stored by then.
    const stored = await runRepository.readTelemetry(projectId, runId).catch(() => null);
    const telemetry = stored ?? newTelemetry(runId, projectId, promptId);
    const now = Date.now();
    telemetry.historyTimes = historyTimes(history);
    telemetry.milestones.history_received = now;
    telemetry.milestones.run_persisted = now;
    await runRepository.writeTelemetry(projectId, runId, telemetry).catch(() => {});
  }

  /** It still waits or works, or ComfyUI doesn't know it. */
  async function follow(run: ComfyRunReceipt, promptId: string, place: Place): Promise<ComfyRunReceipt> {
    // A run being cancelled keeps that status whatever the queue says, until it is gone from there
    // and its removal is confirmed. So 'cancelling' with 'running' stays 'cancelling', and with
    // 'unknown' and the confirmation it becomes 'cancelled'. Any other status gives way to the
    // place.
    const next = ({ status, cancelQueueRemovalConfirmed }: ComfyRunReceipt) => {
      if (status !== 'cancelling') return place;
      return place === 'unknown' && cancelQueueRemovalConfirmed ? 'cancelled' : status;
    };
    // A confirmed cancel goes first. Otherwise a run whose process has ended since would be stored
    // as failed.
    if (place === 'unknown' && next(run) !== 'cancelled') {
      if (await isRuntimeGone(run)) return fail(run);
      // What it held is given back, yet the run isn't ended here: a later reading may still find
      // its history.
      if (isForgottenRun(run)) await collaborators.release(run, true);
    }
    const { projectId, runId } = run;
    // Spares a write when nothing is new. A run being cancelled is looked up all the same, as the
    // copy at hand may lack a confirmation stored since.
    const isUnchanged = next(run) === run.status && run.status !== 'cancelling';
    const followed = isUnchanged
      ? run
      : await runRepository.update(projectId, runId, (stored) => {
          // Decided anew on the stored receipt. If a cancel was stored while ComfyUI was being
          // asked, a place of 'running' leaves it at 'cancelling'.
          const status = next(stored);
          return isTerminalRun(stored) || status === stored.status
            ? stored
            : { ...stored, status, updatedAt: Date.now() };
        });
    collaborators.project(followed);
    if (followed.status === run.status) return followed;
    const { status } = followed;
    collaborators.publish(projectId, 'comfy.run.status', { runId, promptId, status });
    if (isTerminalRun(followed)) await collaborators.release(followed, true);
    return followed;
  }

  /** A refused connection proves nothing by itself: ComfyUI may be starting again. */
  async function failWhenExited(run: ComfyRunReceipt, error: unknown): Promise<ComfyRunReceipt> {
    // Both are needed: a refused connection and a process known to be gone. Otherwise the first
    // error is passed on and the run stays open.
    if (!isNobodyThere(error) || !(await isRuntimeGone(run))) throw error;
    return fail(run, error);
  }

  /** Its prompt never reached a queue that outlived it. */
  async function failWhenForgotten(run: ComfyRunReceipt): Promise<ComfyRunReceipt> {
    const lease = await leases.get(run.runId);
    // Only a process that was started under a managed lease, with a known pid, can prove the loss.
    // With no lease, no pid or a failed inspection the run stays open.
    const isGone =
      lease?.ownership === 'managed' &&
      lease.pid !== undefined &&
      (await collaborators.inspectProcess(lease.pid).catch(() => 'unknown')) === null;
    if (isGone) return fail(run);
    await letGo(run);
    return run;
  }

  /** ComfyUI lives and knows nothing of the prompt: the models would stay in memory for nobody. */
  async function letGo(run: ComfyRunReceipt): Promise<void> {
    if (isLongLostRun(run)) await collaborators.release(run, true);
  }

  async function isRuntimeGone(run: ComfyRunReceipt): Promise<boolean> {
    const { runId, projectId, promptId, endpoint } = run;
    if (endpoint?.mode !== 'local-comfyui') return false;
    // Without a readable record all three values are undefined, and the answer below is false.
    const telemetry = await runRepository.readTelemetry(projectId, runId).catch(() => null);
    const { ownership, pid, port } = telemetry?.runtime ?? {};
    // The pid counts only if it was noted for this very prompt and this port. That of another
    // process would say nothing about the run, and could end one that is still at work.
    const isOfRun = telemetry?.promptId === promptId && ownership === 'managed' && port === portOf(endpoint);
    if (!promptId || !isOfRun || !pid) return false;
    return (await collaborators.inspectProcess(pid).catch(() => 'unknown')) === null;
  }

  const fail = (run: ComfyRunReceipt, error?: unknown) =>
    end(run, { status: 'failed', error: EXITED, failure: EXIT_FAILURE }, error);

  async function end(
    run: ComfyRunReceipt,
    how: Pick<ComfyRunReceipt, 'status' | 'error' | 'failure'>,
    error?: unknown,
  ): Promise<ComfyRunReceipt> {
    const { projectId, runId, promptId } = run;
    const ended = await runRepository.update(projectId, runId, (stored) => {
      if (isTerminalRun(stored)) return stored;
      // The run may have got another prompt or endpoint since it was read, and the finding doesn't
      // hold for that one. Two missing ids are equal: a run that has no prompt can be given up,
      // but not if one was accepted in the meantime.
      if (stored.promptId !== promptId || stored.endpoint?.origin !== run.endpoint?.origin) {
        throw error ?? new Error('comfy_run_prompt_identity_conflict');
      }
      const now = Date.now();
      return { ...stored, ...how, completedAt: now, updatedAt: now };
    });
    collaborators.project(ended);
    // Read from the stored receipt: if the run had ended otherwise before, that end is told, not
    // `how`.
    const { status, outputs } = ended;
    collaborators.publish(projectId, 'comfy.run.terminal', { runId, promptId, status, outputs });
    await collaborators.release(ended, false);
    return ended;
  }

  return Object.freeze({
    refresh,
    accept,
    /** For who cancels a run that no ComfyUI has any more. */
    giveUp: (run: ComfyRunReceipt) => end(run, { status: 'cancelled' }),
    async dispose(): Promise<void> {
      const open = [...readings.values()];
      for (const { controller } of open) controller.abort();
      // Waits for rejected readings too, so that none of those that were open still writes to the
      // store after `dispose` has resolved.
      await Promise.allSettled(open.map(({ operation }) => operation));
    },
  });
}

/** Where a ComfyUI is silent, it may be at work. */
export function isNobodyThere(error: unknown): boolean {
  // Node's `fetch` throws a general error and puts that of the socket in `cause`, so the code has
  // to be looked for there. A timeout has another cause and gives false.
  const cause = error instanceof Error ? (error.cause as { code?: unknown } | undefined) : undefined;
  return cause?.code === 'ECONNREFUSED';
}

/** The end of a run, read from ComfyUI's account of it. */
export function outcomeOf(
  run: ComfyRunReceipt,
  promptId: string,
  history: JsonObject,
): Partial<ComfyRunReceipt> {
  const { status_str: told } = objectOf(history.status);
  const outputs = selectReviewedImageOutputs(run, collectOutputs(history));
  // For these runs ComfyUI's word is enough, even if no output was found.
  const isNative = run.workflowId?.startsWith('native:') === true && told === 'success';
  const hasResult = outputs.length > 0 && !lacksSavedFile(run, history, outputs);
  // An output without any status counts as success; with 'error' it doesn't. 'success' without an
  // output is a failure for all but native runs, stored as 'comfy_output_missing'.
  const hasSucceeded = (told !== 'error' && hasResult) || isNative;
  // A run that was finished before the cancel reached it stays a success. An interruption counts
  // as cancelled only if a cancel was asked for; otherwise the run has failed.
  const isCancelled = !hasSucceeded && run.status === 'cancelling' && wasInterrupted(history, promptId);
  const status: TerminalRunStatus = hasSucceeded ? 'succeeded' : isCancelled ? 'cancelled' : 'failed';
  const now = Date.now();
  const failure = status === 'failed' ? comfyRunFailure(history) : undefined;
  return {
    status,
    updatedAt: now,
    completedAt: now,
    outputs: isCancelled ? [] : outputs,
    history,
    ...(status === 'failed' && { error: told === 'error' ? 'comfy_history_error' : 'comfy_output_missing' }),
    ...(failure && { failure }),
  };
}

/** ComfyUI left out what the workflow saves: what it only shows on the way doesn't stand for it. */
function lacksSavedFile(run: ComfyRunReceipt, history: JsonObject, made: ComfyRunOutput[]): boolean {
  const { executionSnapshot = {}, submissionRecovered, refusedOutputs = [] } = run;
  // One output that isn't temporary is enough, even if other saving nodes gave none.
  if (made.some(({ type }) => type !== 'temp')) return false;
  const typeOf = (id: string) => executionSnapshot[id]?.class_type ?? '';
  // An id that the snapshot doesn't know has the type '' and so counts as more than a preview.
  if (refusedOutputs.some((id) => typeOf(id) !== 'PreviewImage')) return true;
  // What was refused stood in the answer that was lost. The account names the outputs that were taken.
  const taken = listOf(listOf(history.prompt)[4]);
  // Say node 7 is a PreviewImage and node 9 a SaveImage. If a recovered run has ['7'] as taken,
  // the file of 9 is lacking; with ['7', '9'] it isn't. If the submission wasn't recovered,
  // `refusedOutputs` has already decided.
  return (
    submissionRecovered === true &&
    Object.keys(executionSnapshot).some((id) => SAVER.test(typeOf(id)) && !taken.includes(id))
  );
}

function placeOf(promptId: string, queue: JsonObject): Place {
  const holds = (list: 'queue_running' | 'queue_pending') =>
    queueItems(queue, list).some((item) => item[1] === promptId);
  // The running list goes first, so a prompt found in both counts as running. 'unknown' says only
  // that it is in neither: it may have ended or been lost.
  return holds('queue_running') ? 'running' : holds('queue_pending') ? 'queued' : 'unknown';
}
