/*
 * The one worker that stays after its request, with its model loaded, for the next one of the same owner. There is never a
 * second: two models side by side would not fit into a graphics card. Whoever needs another worker ends this one first, and
 * waits until it is really gone.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { cancelled, waitForSession, watchCall } from './call-end.ts';
import {
  type InferenceResponse,
  sessionKeyOf,
  sessionRuntimeKey,
  validateResponse,
} from './inference-protocol.ts';
import type { WorkerCall } from './one-shot-call.ts';
import { MAX_OUTPUT_CHARACTERS, startWorker, type WorkerProcess, writeFailure } from './worker-process.ts';

const END_OF_INPUT_MS = 2500;
const TERMINATION_MS = 8000;

export interface SessionCall extends WorkerCall {
  readonly owner: string;
  readonly keepAliveMs: number;
  readonly closeAfterReply: boolean;
}

/** Readies a worker before its first request, and holds it for whoever comes with one. */
interface WarmWorkerSession {
  key: string;
  readonly runtimeKey: string;
  isPreparing: boolean;
  readonly worker: WorkerProcess;
  /** Not yet split into lines. */
  output: string;
  hasExited: boolean;
  idleTimer?: NodeJS.Timeout;
  pending?: PendingRequest;
  /** The first failure that forced it down. */
  stopError?: Error;
  /** The last good answer to a preparation. */
  prepared?: InferenceResponse;
}

interface PendingRequest {
  readonly requestId: string;
  /** Settles with the request, and never fails. */
  readonly done: Promise<void>;
  readonly observe: (text: string) => void;
  finish(outcome: InferenceResponse | Error): void;
  stop(reason: Error): void;
}

export function createWarmWorker() {
  let warm: WarmWorkerSession | undefined;
  /** Until its process has ended, nothing new is started. */
  let retiring: Promise<void> | undefined;
  let shuttingDown: Promise<void> | undefined;
  /** Rises with each shutdown: calls from before it start nothing any more. */
  let epoch = 0;

  const requireEpoch = (expected: number) => {
    if (epoch !== expected) throw cancelled();
  };

  function closeAdapterSessions(force = false): Promise<void> | undefined {
    const session = warm;
    if (!session) return retiring;
    warm = undefined;
    clearTimeout(session.idleTimer);
    session.worker.endInput();
    const isAtOnce = force || session.stopError !== undefined || session.pending !== undefined;
    const retirement = retire(session, isAtOnce);
    retirement.catch(() => {});
    retiring = retirement;
    void session.worker.ended.then(() => {
      if (retiring === retirement) retiring = undefined;
    });
    return retirement;
  }

  async function retire({ worker }: WarmWorkerSession, isAtOnce: boolean): Promise<void> {
    const ended = worker.ended.then(() => true as const);
    const within = (ms: number) => Promise.race([ended, sleep(ms, false as const, { ref: false })]);
    if (!isAtOnce && (await within(END_OF_INPUT_MS))) return;
    const stopped = worker.stop().then(() => ended);
    if (!(await Promise.race([stopped, within(TERMINATION_MS)]))) {
      throw new Error('model_adapter_session_close_timeout');
    }
  }

  function start(call: SessionCall, key: string, runtimeKey: string): WarmWorkerSession {
    const worker = startWorker(call.runtime, ['--session'], {
      onOutput: (text) => read(session, text),
      onError: (text) => session.pending?.observe(text),
    });
    const session: WarmWorkerSession = {
      key,
      runtimeKey,
      worker,
      isPreparing: false,
      output: '',
      hasExited: false,
    };
    warm = session;
    void worker.ended.then((exit) => {
      session.hasExited = true;
      clearTimeout(session.idleTimer);
      if (warm === session) warm = undefined;
      session.pending?.finish(session.stopError ?? worker.failureOf(exit));
    });
    return session;
  }

  function read(session: WarmWorkerSession, text: string): void {
    session.output += text;
    if (session.output.length > MAX_OUTPUT_CHARACTERS) {
      session.output = '';
      session.pending?.stop(new Error('model_adapter_stdout_too_large'));
      return;
    }
    const lines = session.output.split('\n');
    session.output = lines.pop()!;
    for (const line of lines.map((each) => each.trim()).filter(Boolean)) {
      const { pending } = session;
      if (!pending) {
        // A worker that speaks without being asked can't be trusted with the next request.
        if (warm === session) closeAdapterSessions();
        return;
      }
      try {
        pending.finish(validateResponse(JSON.parse(line), pending.requestId));
      } catch (error) {
        pending.stop(error as Error);
      }
    }
  }

  function send(session: WarmWorkerSession, call: SessionCall, isNew: boolean): Promise<InferenceResponse> {
    const { request, keepAliveMs, closeAfterReply } = call;
    const isStandby = request.prepareProcess === true;
    const { promise, resolve, reject } = Promise.withResolvers<InferenceResponse>();
    const done = Promise.withResolvers<void>();
    let release = () => {};

    const finish = (outcome: InferenceResponse | Error) => {
      if (session.pending !== pending) return;
      release();
      delete session.pending;
      done.resolve();
      const close = () => void (warm === session && closeAdapterSessions());
      if (outcome instanceof Error) {
        close();
        reject(outcome);
        return;
      }
      if (outcome.ok && (isStandby || request.prepareRuntime)) session.prepared = outcome;
      if (!outcome.ok || closeAfterReply) close();
      else if (!isStandby && warm === session) {
        const end = () => void (warm === session && closeAdapterSessions());
        session.idleTimer = setTimeout(end, keepAliveMs).unref();
      }
      resolve(outcome);
    };
    const stop = (reason: Error) => {
      if (session.pending !== pending || session.stopError) return;
      session.stopError = reason;
      if (warm === session) closeAdapterSessions(true)?.catch(finish);
    };
    const observe = call.observe(isNew ? 'worker-start' : 'worker-reuse');
    const pending: PendingRequest = {
      requestId: request.requestId,
      done: done.promise,
      observe,
      finish,
      stop,
    };
    session.pending = pending;
    release = watchCall(call, stop);
    if (!session.stopError) {
      void session.worker.write(`${JSON.stringify(request)}\n`).then((error) => {
        // When it has ended, its own last words say more.
        if (error) setImmediate(() => !session.hasExited && stop(writeFailure(error)));
      });
    }
    return promise;
  }

  async function invokeSessionStdio(call: SessionCall, firstEpoch: number): Promise<InferenceResponse> {
    const { request, runtime, owner, signal } = call;
    const runtimeKey = sessionRuntimeKey(runtime, request);
    const key = sessionKeyOf(runtimeKey, request, owner);
    const isPreparing = request.prepareProcess === true || request.prepareRuntime === true;
    for (;;) {
      if (signal?.aborted) throw cancelled();
      requireEpoch(firstEpoch);
      const busy = retiring ?? warm?.pending?.done;
      if (busy) {
        await waitForSession(busy, signal);
        continue;
      }
      // The first request for a model takes over what was made ready for it, whoever asks.
      if (warm?.isPreparing && warm.runtimeKey === runtimeKey) warm.key = key;
      if (!warm || warm.key === key) break;
      await waitForSession(closeAdapterSessions()!, signal);
    }
    const isNew = !warm;
    const session = warm ?? start(call, key, runtimeKey);
    session.isPreparing = isPreparing;
    clearTimeout(session.idleTimer);
    try {
      call.bind(session.worker);
    } catch (error) {
      await closeAdapterSessions(true);
      throw error;
    }
    return send(session, call, isNew);
  }

  return Object.freeze({
    epoch: () => epoch,
    requireEpoch,
    isShuttingDown: () => shuttingDown !== undefined,
    invokeSessionStdio,
    closeAdapterSessions,
    /** Waits until a worker that nobody uses has made room. */
    async makeRoom(signal: AbortSignal | undefined): Promise<void> {
      const gone = warm?.pending ? retiring : closeAdapterSessions();
      if (gone) await waitForSession(gone, signal);
    },
    /** The worker that was made ready for this runtime, once its preparation has ended. */
    prepared(runtimeKey: string): WarmWorkerSession | undefined {
      return warm?.isPreparing && warm.runtimeKey === runtimeKey ? warm : undefined;
    },
    current: () => warm,
    shutdownAdapterSessions(): Promise<void> {
      if (shuttingDown) return shuttingDown;
      epoch += 1;
      warm?.pending?.stop(cancelled());
      const closing = Promise.resolve(closeAdapterSessions(true)).finally(() => {
        shuttingDown = undefined;
      });
      closing.catch(() => {});
      shuttingDown = closing;
      return closing;
    },
    /** Before other work on this machine begins: an idle worker of another model gives up its memory. */
    async releaseForeignStandby(context?: { runtimeKey?: string; signal?: AbortSignal }): Promise<void> {
      const isForeign = warm && warm.runtimeKey !== context?.runtimeKey;
      const isFree = warm && (warm.isPreparing || !warm.pending);
      const gone = isForeign && isFree ? closeAdapterSessions(warm?.pending !== undefined) : retiring;
      if (gone) await waitForSession(gone, context?.signal);
    },
  });
}
