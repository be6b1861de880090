// Speech by the CosyVoice runtime that the user has installed: one sentence at a time, by one worker, which lives only as long
// as it is needed. Looking at its voices starts nothing.
import { join } from 'node:path';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import type { NativeAudioCloneConfiguration } from '../../../config/contracts/models/voice-clone-runtime.ts';
import { longMediaTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { isFolder, realPathOf } from '../../files/path-facts.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { createPatientFetch } from '../../network/patient-fetch.ts';
import { createSerialWork } from '../../processes/serial-work.ts';
import type { RuntimeStateStore } from '../../runtime/runtime-state-store.ts';
import { type CosyVoiceCatalog, readInstalledCatalog, readRunningCatalog } from './cosyvoice-catalog.ts';
import { type CosyVoiceRuntime, findCosyVoiceRuntime, type RuntimeSearch } from './find-runtime.ts';
import { createInstalledControlReader, type InstalledControlReader } from './installed-controls.ts';
import type { RvcAvailability, RvcVoiceConversionService } from './rvc-service.ts';
import { createSpeechGeneration } from './speech-generation.ts';
import type { SpeechGenerationOptions } from './speech-settlement.ts';
import { createSpeechWorker } from './speech-worker.ts';
import { createSpeechWorkerClient, type WorkerHealth } from './worker-client.ts';

export interface CosyVoiceServiceOptions extends RuntimeSearch, SpeechGenerationOptions {
  /** Where the application's own workers lie. */
  readonly workerRoot: string;
  readonly activity: LocalInferenceActivity;
  readonly rvcVoiceService: RvcVoiceConversionService;
  readonly origin?: string;
  readonly fetchImpl?: typeof fetch;
  readonly runtimeStates?: Pick<RuntimeStateStore, 'nextGeneration' | 'set'>;
  readonly readInstalledControls?: InstalledControlReader;
  readonly startupTimeoutMs?: number;
}

export type CosyVoiceService = ReturnType<typeof createCosyVoiceService>;

/** The people of a machine may speak at the same time, each with a program of his own: the first one is user 1000. */
export const DEFAULT_ORIGIN = `http://127.0.0.1:${9000 + ((process.getuid?.() ?? 0) % 1000)}`;
export const MODEL_ID = 'local:cosyvoice';

const IDLE_MS = 90_000;
const BATCH_MS = 10_000;
const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]'];
const CONTROL_SCRIPT = 'cosyvoice_control_server.py';

export function createCosyVoiceService(options: CosyVoiceServiceOptions) {
  const { origin = DEFAULT_ORIGIN, settings, workerRoot, activity, rvcVoiceService } = options;
  const controlScript = join(workerRoot, CONTROL_SCRIPT);
  const life = new AbortController();
  const send = options.fetchImpl ?? createPatientFetch(async () => 'DIRECT');
  const client = createSpeechWorkerClient(origin, send, life.signal);
  const reader = options.readInstalledControls ?? createInstalledControlReader(controlScript, settings);
  const isLocal = LOOPBACK.includes(new URL(origin).hostname);
  const inTurn = createSerialWork();
  let idleTimer: NodeJS.Timeout | undefined;
  /** The worker waits for the next line of this batch. */
  let batchOwner: string | undefined;
  let ensuring: Promise<WorkerHealth> | undefined;
  let preparing: Promise<void> | undefined;

  const discoverRuntime = () => findCosyVoiceRuntime(options);
  /** Without a configuration whoever listens speaks, whatever it runs. */
  const configuredRuntime = async () => (options.getRuntimeConfiguration ? discoverRuntime() : undefined);
  const worker = createSpeechWorker({
    client,
    origin,
    controlScript,
    settings,
    activity,
    discoverRuntime,
    life: life.signal,
    states: options.runtimeStates,
    startupTimeoutMs: options.startupTimeoutMs ?? longMediaTimeoutMs(process.env),
  });

  function enqueue<Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    return inTurn(async () => {
      life.signal.throwIfAborted();
      return work();
    }, signal);
  }

  function release(): Promise<void> {
    clearTimeout(idleTimer);
    batchOwner = undefined;
    return worker.release();
  }

  function releaseAfter(ms: number): void {
    clearTimeout(idleTimer);
    if (!worker.isOwned()) return;
    idleTimer = setTimeout(() => release().catch(() => {}), ms).unref();
  }

  async function unreadProgram(): Promise<CosyVoiceRuntime | undefined> {
    const runtime = await discoverRuntime();
    return runtime?.isUnread && runtime;
  }

  async function startAndVerify(): Promise<WorkerHealth> {
    return worker.run(await configuredRuntime());
  }

  async function readVoices(runtime: CosyVoiceRuntime | undefined): Promise<CosyVoiceCatalog> {
    return readRunningCatalog(client, await installedVoicePacks(runtime), settings());
  }

  /** Nothing while no worker has its model loaded. */
  async function toldVoices(runtime: CosyVoiceRuntime | undefined): Promise<CosyVoiceCatalog | undefined> {
    const state = await client.health();
    if (options.getRuntimeConfiguration) await worker.confirm(state, runtime);
    return state.ready ? readVoices(runtime) : undefined;
  }

  async function installedVoicePacks(runtime: CosyVoiceRuntime | undefined) {
    return runtime ? reader.voicePacks(runtime) : { voicePacks: [], voicePackIssues: [] };
  }

  /** In turn with all others, unless it is given up before. `batch` is the key of the batch to which the work belongs. */
  function speakInTurn<Result>(
    batch: { readonly key: string; readonly isLast: boolean } | undefined,
    signal: AbortSignal,
    work: () => Promise<Result>,
  ): Promise<Result> {
    return enqueue(async () => {
      clearTimeout(idleTimer);
      if (batchOwner !== undefined && batchOwner !== batch?.key) await release();
      let isHeld = false;
      try {
        const result = await work();
        isHeld = batch !== undefined && !batch.isLast && !life.signal.aborted;
        return result;
      } finally {
        if (isHeld) {
          releaseAfter(BATCH_MS);
          batchOwner = batch?.key;
        } else {
          await release().catch(() => releaseAfter(IDLE_MS));
        }
      }
    }, signal);
  }

  function ensure(): Promise<WorkerHealth> {
    ensuring ??= enqueue(async () => {
      clearTimeout(idleTimer);
      try {
        // Its user is asked about it when he has it speak.
        if (await unreadProgram()) return await client.health();
        return await startAndVerify();
      } finally {
        releaseAfter(IDLE_MS);
      }
    }).finally(() => {
      ensuring = undefined;
    });
    return ensuring;
  }

  async function health(timeoutMs?: number): Promise<WorkerHealth> {
    const runtime = await configuredRuntime();
    const state = await client.health(timeoutMs);
    await worker.confirm(state, runtime);
    return state;
  }

  const generate = createSpeechGeneration(options, {
    isLocal,
    origin,
    activity,
    settings,
    life: life.signal,
    client,
    worker,
    rvcVoiceService,
    startAndVerify,
    speakInTurn,
    discoverRuntime,
    readVoices,
    installedVoicePacks,
  });

  return Object.freeze({
    modelId: MODEL_ID,
    get capabilities() {
      return settings().capabilities;
    },
    health,
    unreadProgram,
    /** Has the model loaded, for whoever is about to speak. */
    ensure,

    /** Has the worker listen; its model is loaded when somebody speaks. */
    async prepare(): Promise<void> {
      if (!isLocal) return;
      preparing ??= enqueue(async () => {
        if (worker.isAlive()) return;
        const runtime = await discoverRuntime();
        if (!runtime || runtime.isUnread) return;
        try {
          await worker.run(runtime, true);
        } finally {
          releaseAfter(IDLE_MS);
        }
      }).finally(() => {
        preparing = undefined;
      });
      await preparing;
    },

    async voices(): Promise<CosyVoiceCatalog> {
      await ensure();
      return readVoices(await discoverRuntime());
    },

    async voiceCatalog(): Promise<CosyVoiceCatalog> {
      const runtime = await discoverRuntime();
      const told = await toldVoices(runtime).catch(async (error) => {
        // It may have been ended between two questions, as after the last sentence: its voices still lie on the disk.
        await worker.ended();
        if (!runtime || (await client.health()).detail) throw error;
      });
      if (told) return told;
      if (!runtime) throw new Error('COSYVOICE_VOICE_CATALOG_UNAVAILABLE');
      return readInstalledCatalog(runtime, reader, settings());
    },

    conversionCatalog: (voicePath?: string): Promise<RvcAvailability> => rvcVoiceService.inspect(voicePath),
    generate: (request: ModelAdapterRequest, onAsked?: () => void): Promise<JsonObject> =>
      generate(request, onAsked),

    /** Where the runtime keeps the files of its model: no other program runs them. */
    async modelDependencyRoots(): Promise<string[]> {
      try {
        const runtime = await discoverRuntime();
        const folder = runtime && (await reader.describe(runtime)).modelDirectory;
        const real = folder && isFolder(folder) ? realPathOf(folder) : undefined;
        return real ? [real] : [];
      } catch {
        return [];
      }
    },

    async runtimeConfiguration(): Promise<NativeAudioCloneConfiguration | null> {
      const runtime = await discoverRuntime();
      if (!runtime) return null;
      const { root, python, modelDirectory } = runtime;
      return {
        $schema: 'fabrio.cosyvoice.runtime.v1',
        root,
        python,
        ...(modelDirectory && { modelDirectory }),
      };
    },

    /** Ends what is under way, and the worker with it: nobody could take its result any more. */
    async dispose(): Promise<void> {
      life.abort(new Error('COSYVOICE_RUNTIME_CLOSED'));
      await release();
      // What was just starting one sees the end of it too.
      await inTurn(release);
    },
  });
}
