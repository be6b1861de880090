/*
 * The one process that speaks: the user's CosyVoice runtime, started by the application, which answers at an address of this
 * machine. Another program may listen there already. It is made use of only when it proves what it is, and it is never ended.
 */
import type { Socket } from 'node:net';
import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isObject, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { isSamePath } from '../../files/contained-path.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { type ChildExit, type RunningChild, startChild } from '../../processes/child-process.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';
import type { RuntimeStatePatch, RuntimeStateStore } from '../../runtime/runtime-state-store.ts';
import { collectStderr } from '../../runtime/stderr-tail.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import type { CosyVoiceRuntime } from './find-runtime.ts';
import { notRetried } from './runtime-folders.ts';
import type { SpeechWorkerClient, WorkerHealth } from './worker-client.ts';

export interface SpeechWorkerOptions {
  readonly client: SpeechWorkerClient;
  readonly origin: string;
  readonly controlScript: string;
  readonly settings: () => CosyVoiceSettings;
  readonly states?: Pick<RuntimeStateStore, 'nextGeneration' | 'set'> | undefined;
  readonly activity: Pick<LocalInferenceActivity, 'bindObserverProcess'>;
  readonly startupTimeoutMs: number;
  /** Ends whatever is under way. */
  readonly life: AbortSignal;
  discoverRuntime(): Promise<CosyVoiceRuntime | undefined>;
}

interface OwnWorker {
  readonly child: RunningChild;
  readonly runtime: CosyVoiceRuntime;
  /** Listens, and has not been asked for its model yet. */
  isDeferred: boolean;
  exit?: ChildExit;
  lastWords(): string | undefined;
}

export type SpeechWorker = ReturnType<typeof createSpeechWorker>;

const STATE = 'cosyvoice';
const IDENTITY_MS = 2000;
const POLL_MS = 500;
const SHOWN_DETAIL = 4096;
const UNVERIFIED = 'COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED';
const MISMATCH = 'COSYVOICE_ACTIVE_RUNTIME_CONFIGURATION_MISMATCH';

const noMatter = () => {};

class StartFailure extends Error {
  readonly code: string;

  constructor(code: string, detail = '') {
    super(detail);
    this.code = code;
  }
}

export function createSpeechWorker(options: SpeechWorkerOptions) {
  const { client, origin, settings, states, activity, startupTimeoutMs, life } = options;
  let own: OwnWorker | undefined;
  let releasing: Promise<void> | undefined;
  let starting: Promise<WorkerHealth> | undefined;

  const living = () => (own && !own.exit ? own : undefined);

  /** Two runtimes never speak for each other. */
  function requireOwn(runtime: CosyVoiceRuntime | undefined): void {
    const worker = living();
    if (runtime?.explicit && worker && !isRuntime(worker.runtime, runtime)) throw notRetried(MISMATCH);
  }

  async function confirm(health: WorkerHealth, runtime: CosyVoiceRuntime | undefined): Promise<void> {
    if (!runtime?.explicit) return;
    requireOwn(runtime);
    if (!health.ok) {
      if (health.ready) throw notRetried(UNVERIFIED);
      return;
    }
    const told = objectOf((await client.capabilities(settings().schema, IDENTITY_MS))?.runtimeIdentity);
    if (!isAbsolute(textOf(told.root)) || !isAbsolute(textOf(told.python))) throw notRetried(UNVERIFIED);
    if (!isRuntime(told, runtime)) throw notRetried(MISMATCH);
  }

  function spawn(runtime: CosyVoiceRuntime, isDeferred: boolean): OwnWorker {
    const { root, python, modelDirectory } = runtime;
    let child: RunningChild;
    try {
      child = startChild(
        python,
        [
          ...[options.controlScript, '--runtime-root', root],
          ...(modelDirectory ? ['--model-directory', modelDirectory] : []),
          ...(isDeferred ? ['--defer-model-load'] : []),
        ],
        {
          cwd: root,
          env: {
            ...process.env,
            PYTHONUTF8: '1',
            PYTHONIOENCODING: 'utf-8',
            COSYVOICE_PORT: new URL(origin).port || '9000',
            ...(modelDirectory && { COSYVOICE_MODEL_DIR: modelDirectory }),
          },
          stdio: ['ignore', 'ignore', 'pipe'],
        },
      );
    } catch (error) {
      throw new StartFailure('COSYVOICE_RUNTIME_SPAWN_FAILED', (error as Error).message);
    }
    const worker: OwnWorker = {
      child,
      runtime,
      isDeferred,
      lastWords: collectStderr(child.process.stderr, () => true),
    };
    void child.exited.then((exit) => {
      worker.exit = exit;
    });
    // Neither it nor its last words keep the program from ending.
    child.process.unref();
    (child.process.stderr as Socket).unref();
    return worker;
  }

  async function start(requested: CosyVoiceRuntime | undefined, prepareOnly: boolean): Promise<WorkerHealth> {
    const generation = states?.nextGeneration(STATE) ?? 0;
    const startedAt = Date.now();
    const note = (patch: RuntimeStatePatch) => {
      const pid = own?.child.process.pid;
      const times = { startedAt, elapsedMs: Date.now() - startedAt };
      states?.set(STATE, generation, { ...(pid !== undefined && { pid }), ...times, ...patch });
    };
    try {
      const health = await reachReadiness(requested, prepareOnly, note);
      if (health.ready) note({ status: 'ready' });
      return health;
    } catch (error) {
      life.throwIfAborted();
      const { code = 'COSYVOICE_RUNTIME_START_FAILED', message } = error as Error & { code?: string };
      const detail = error instanceof StartFailure ? withoutPrivateText(message).slice(-SHOWN_DETAIL) : '';
      const stderrTail = own?.lastWords();
      const { code: exitCode, signal: exitSignal } = own?.exit ?? {};
      const diagnostic = { exitCode, exitSignal, stderrTail, lastError: detail || code };
      note({ status: 'error', errorCode: code, ...diagnostic });
      if (!(error instanceof StartFailure)) throw error;
      const pid = own?.child.process.pid;
      const runtimeDiagnostics = { pid, ...diagnostic, startedAt, elapsedMs: Date.now() - startedAt };
      const text = [code, detail, stderrTail].filter(Boolean).join(':');
      throw notRetried(code, { runtimeDiagnostics }, text);
    }
  }

  async function reachReadiness(
    requested: CosyVoiceRuntime | undefined,
    prepareOnly: boolean,
    note: (patch: RuntimeStatePatch) => void,
  ): Promise<WorkerHealth> {
    if (own?.exit) await end(own);
    let health = await client.health();
    await confirm(health, requested);
    // A web server that answers everything would otherwise be waited for as if it were loading its model, and its own errors
    // taken for those of a model.
    const isStranger = !living() && health.detail && typeof health.detail.ready !== 'boolean';
    if (!isStranger) requireNoError(health);
    if (health.ready) return health;
    const runtime = requested ?? (await options.discoverRuntime());
    if (!runtime || runtime.isUnread) throw new StartFailure('COSYVOICE_RUNTIME_NOT_FOUND');
    if (isStranger) throw notRetried(UNVERIFIED);
    note({ status: 'starting' });
    life.throwIfAborted();
    if (!health.ok && !living()) {
      own = spawn(runtime, prepareOnly);
      note({});
      activity.bindObserverProcess(own.child.process);
    }
    const worker = living();
    if (health.ok && !worker) {
      if (prepareOnly) return health;
      // One that a killed server has left behind waits for this word, perhaps for ever. Any other is loading already.
      await client.loadModel();
    }
    const deadline = performance.now() + startupTimeoutMs;
    for (;;) {
      if (await isPrepared(health, runtime, prepareOnly)) return health;
      if (performance.now() >= deadline) {
        const text = `Runtime did not become ready within ${startupTimeoutMs}ms`;
        throw new StartFailure('COSYVOICE_STARTUP_TIMEOUT', text);
      }
      await sleep(POLL_MS, undefined, { signal: life });
      health = await client.health();
      if (health.ready) await confirm(health, runtime);
      requireNoError(health);
      if (health.ready) return health;
      const { error, code, signal } = worker?.exit ?? {};
      if (error) throw new StartFailure('COSYVOICE_RUNTIME_SPAWN_FAILED', error.message);
      if (worker?.exit) throw new StartFailure('COSYVOICE_RUNTIME_EXITED', String(code ?? signal));
    }
  }

  /** A worker of ours that listens without its model is asked for it, unless it is only to listen. */
  async function isPrepared(
    health: WorkerHealth,
    runtime: CosyVoiceRuntime,
    prepareOnly: boolean,
  ): Promise<boolean> {
    const worker = living();
    if (!health.ok || !worker?.isDeferred) return false;
    await confirm(health, runtime);
    if (prepareOnly) return true;
    if (!(await client.loadModel())) {
      throw new StartFailure('COSYVOICE_MODEL_STARTUP_FAILED', 'Deferred model request was rejected');
    }
    worker.isDeferred = false;
    return false;
  }

  async function end(worker: OwnWorker): Promise<void> {
    await worker.child.stop();
    if (own === worker) own = undefined;
  }

  return Object.freeze({
    confirm,
    isOwned: () => own !== undefined,
    isAlive: () => living() !== undefined,
    /** The work of a task is done by it. */
    bindToTask: () => own && activity.bindObserverProcess(own.child.process),

    /** Callers share one start. With `prepareOnly` the worker listens, and loads its model when somebody speaks. */
    async run(runtime: CosyVoiceRuntime | undefined, prepareOnly = false): Promise<WorkerHealth> {
      await releasing;
      requireOwn(runtime);
      starting ??= start(runtime, prepareOnly).finally(() => {
        starting = undefined;
      });
      const health = await starting;
      if (!prepareOnly) await confirm(health, runtime);
      return health;
    },

    /** Settles once no worker is on its way out. */
    ended: () => releasing ?? Promise.resolve(),

    /** Ends the worker, if it is ours. */
    release(): Promise<void> {
      if (!releasing && own) {
        // A start that waits for it notices in a moment; until then nobody may join it.
        const ended = end(own).then(() => starting?.then(noMatter, noMatter));
        releasing = ended.finally(() => {
          releasing = undefined;
        });
      }
      return releasing ?? Promise.resolve();
    },
  });
}

function requireNoError({ detail }: WorkerHealth): void {
  const error = textOf(detail?.error);
  if (error) throw new StartFailure('COSYVOICE_MODEL_STARTUP_FAILED', error);
}

/** Whether it runs the folder and the interpreter that are asked for, and the model where one is named. */
function isRuntime(described: JsonObject | CosyVoiceRuntime, asked: CosyVoiceRuntime): boolean {
  const { root, python, modelDirectory }: JsonObject = isObject(described) ? { ...described } : {};
  const isSame = (told: unknown, wanted: string) => textOf(told) !== '' && isSamePath(textOf(told), wanted);
  return (
    isSame(root, asked.root) &&
    isSame(python, asked.python) &&
    (!asked.modelDirectory || isSame(modelDirectory, asked.modelDirectory))
  );
}
