// Looks after unfinished runs that nobody waits for: a few at a time, and ever less often while there is nothing to see.
import {
  type ComfyRunReceipt,
  isForgottenRun,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';

/**
 * Follows runs to their end in two ways. The observer keeps light copies in a map and works
 * through them with a single timer: `schedule` sets it, `observe` picks the due ones, `look`
 * refreshes each and sets its next time, and the end of a pass schedules again. `waitForComfyRun`
 * serves a caller who does wait: it refreshes one run in a loop until it ends, is forgotten or
 * runs out of time.
 */
export interface ObserverOptions {
  now?(): number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
  intervalMs?: number;
  retryMs?: number;
  batchSize?: number;
  requestTimeoutMs?: number;
}

/** What is known of a run without its record. */
export type LightReceipt = Pick<ComfyRunReceipt, (typeof KEPT)[number]>;

/**
 * `nextAt` is on the clock of `now`. `failures` counts looks in a row that brought no answer or
 * the status `unknown`.
 */
interface Watched {
  run: LightReceipt;
  nextAt: number;
  failures: number;
}

/**
 * Makes both the type `LightReceipt` and the copy in `watch`, so `refresh` can rely on these
 * fields and no others.
 */
const KEPT = [
  'projectId',
  'runId',
  'promptId',
  'endpoint',
  'status',
  'updatedAt',
  'workflowTitle',
  'workflowId',
  'submissionPhase',
  'submissionClientId',
  'sourceSha256',
  'snapshotSha256',
] as const;
const MAX_MESSAGE = 2000;

export function createComfyRunObserver({
  refresh,
  onObservationLost,
  now = Date.now,
  setTimer = (run, ms) => setTimeout(run, ms).unref(),
  clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
  intervalMs = 2000,
  retryMs = 30_000,
  batchSize = 4,
  requestTimeoutMs = 1500,
}: ObserverOptions & {
  refresh(run: LightReceipt, signal: AbortSignal): Promise<{ status: string }>;
  onObservationLost(run: LightReceipt): void;
}) {
  const watched = new Map<string, Watched>();
  const disposal = new AbortController();
  let timer: unknown;
  let pass: Promise<void> | undefined;

  // May be called at any time: it does nothing while a timer or a pass exists. The wait is never
  // shorter than `intervalMs`, even if a run is overdue.
  function schedule(): void {
    if (timer !== undefined || pass || watched.size === 0 || disposal.signal.aborted) return;
    const next = Math.min(...[...watched.values()].map(({ nextAt }) => nextAt));
    timer = setTimer(
      () => {
        timer = undefined;
        // `pass` must be cleared before `schedule`, which would otherwise return at once and end
        // the watching.
        pass = observe().finally(() => {
          pass = undefined;
          schedule();
        });
      },
      Math.max(intervalMs, next - now()),
    );
  }

  // The longest overdue go first, so none is passed over for good. With nine due and a batch of
  // four it takes three passes.
  async function observe(): Promise<void> {
    const due = [...watched.values()]
      .filter(({ nextAt }) => nextAt <= now())
      .sort((one, other) => one.nextAt - other.nextAt)
      .slice(0, batchSize);
    // One time limit for the whole batch, not one for each run.
    const signal = AbortSignal.any([disposal.signal, AbortSignal.timeout(requestTimeoutMs)]);
    await Promise.all(due.map((entry) => look(entry, signal)));
  }

  async function look(entry: Watched, signal: AbortSignal): Promise<void> {
    const { run } = entry;
    const found = await refresh(run, signal).catch(() => undefined);
    // During the refresh the run may have been forgotten, or forgotten and watched anew. The
    // result then belongs to an entry that no longer counts.
    if (disposal.signal.aborted || watched.get(run.runId) !== entry) return;
    if (found && isTerminalRun(found)) return forget(run.runId);
    entry.failures = found && found.status !== 'unknown' ? 0 : entry.failures + 1;
    // With the defaults the pause is 2 s after a good look, then 4, 8 and 16 s, and from the
    // fourth failure on 30 s, where `retryMs` caps the 32.
    entry.nextAt = now() + Math.min(retryMs, intervalMs * 2 ** Math.min(entry.failures, 4));
    // The status `unknown` slows the looks down too, but it is an answer, so no loss is reported.
    if (!found) onObservationLost(run);
  }

  function forget(runId: string): void {
    watched.delete(runId);
    if (watched.size > 0) return;
    clearTimer(timer);
    timer = undefined;
  }

  return Object.freeze({
    watch(run: ComfyRunReceipt): void {
      if (isTerminalRun(run) || disposal.signal.aborted) return;
      const kept = Object.fromEntries(KEPT.map((name) => [name, run[name]])) as LightReceipt;
      const known = watched.get(run.runId);
      // Only the copy is renewed. Time and failures stay, so repeated calls don't undo the slowing
      // down.
      if (known) known.run = kept;
      else watched.set(run.runId, { run: kept, nextAt: now() + intervalMs, failures: 0 });
      schedule();
    },
    forget,
    async dispose(): Promise<void> {
      // The abort comes first: it ends running requests and keeps the closing pass from scheduling
      // another. Awaiting `pass` then makes sure that no look is still at work afterwards.
      disposal.abort();
      clearTimer(timer);
      timer = undefined;
      watched.clear();
      await pass;
    },
    snapshot: () => ({
      tracked: watched.size,
      timerScheduled: timer !== undefined,
      observing: pass !== undefined,
      disposed: disposal.signal.aborted,
    }),
  });
}

export interface WaitForRun {
  projectId: string;
  runId: string;
  runRepository: {
    get(projectId: string, runId: string): Promise<ComfyRunReceipt>;
    update(
      projectId: string,
      runId: string,
      change: (run: ComfyRunReceipt) => ComfyRunReceipt,
    ): Promise<ComfyRunReceipt>;
  };
  refresh(run: ComfyRunReceipt): Promise<ComfyRunReceipt>;
  timeoutMs: number;
  /** Where ComfyUI tells of the end: nobody waits for the next look then. */
  ended?: Promise<void>;
  isDisposed(): boolean;
  onObservationLost(run: ComfyRunReceipt): void;
}

const WAIT_POLL_MS = 2000;

/** A ComfyUI that doesn't answer for a while ends no wait; the run's record tells of it. */
export async function waitForComfyRun(wait: WaitForRun): Promise<ComfyRunReceipt> {
  const { projectId, runId, runRepository, timeoutMs } = wait;
  const deadline = performance.now() + timeoutMs;
  // The latest transport failure, given as the reason if time runs out.
  let lost: ComfyRunReceipt['observationFailure'];
  // Made once for all rounds, so that an end told during a refresh isn't missed.
  const rest = createRest(wait.ended);
  for (;;) {
    let run = await runRepository.get(projectId, runId);
    try {
      run = await wait.refresh(run);
    } catch (error) {
      // Only a missing answer is tolerated, and not after disposal; everything else ends the wait.
      if (!isTransportFailure(error) || wait.isDisposed()) throw error;
      const observationFailure = {
        at: Date.now(),
        exceptionType: error.name,
        exceptionMessage: error.message.slice(0, MAX_MESSAGE),
      };
      lost = observationFailure;
      // The stored run is taken over from here, since it may have ended by other means in the
      // meantime.
      run = await runRepository.update(projectId, runId, (stored) => ({ ...stored, observationFailure }));
      if (!isTerminalRun(run)) wait.onObservationLost(run);
    }
    if (isTerminalRun(run) || isForgottenRun(run)) return run;
    // Checked after the look, so even a timeout of 0 looks once. The last rest is cut to the time
    // left and followed by one more look.
    const left = deadline - performance.now();
    if (left <= 0) return { ...run, timedOut: true, ...(lost && { failure: lost }) };
    await rest(Math.min(WAIT_POLL_MS, left));
  }
}

/** Sleeps, but not on when the end has come, or has come since the last time. */
function createRest(ended: Promise<void> | undefined): (ms: number) => Promise<void> {
  let hasEnded = false;
  let wake = () => {};
  void ended?.then(() => {
    hasEnded = true;
    wake();
  });
  return async (ms) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, ms);
    wake = resolve;
    // The end may have been told while nobody slept; then this rest is over at once.
    if (hasEnded) resolve();
    await promise;
    clearTimeout(timer);
    // The end shortens one rest only. Left set, it would make the loop spin without pause while
    // the record still says unfinished.
    hasEnded = false;
  };
}

/**
 * Node's `fetch` reports a failed connection as a `TypeError` with just this message; the two
 * names are those of a timed out and an aborted signal.
 */
function isTransportFailure(error: unknown): error is Error {
  if (!(error instanceof Error)) return false;
  const isNoAnswer = error instanceof TypeError && error.message === 'fetch failed';
  return isNoAnswer || error.name === 'TimeoutError' || error.name === 'AbortError';
}
