// Asks the worker of an adapter to do something, in the way that fits the worker: once, in a process that stays for the next
// request, or at an address of this machine.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { isNonBlank, textOf } from '../../../config/contracts/json-values.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import { readAudioGenerationBatch } from '../../../config/contracts/models/audio-generation-batch.ts';
import { adapterOperationTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { adapterRunsLocally } from '../../inference/inference-task.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { createPatientFetch } from '../../network/patient-fetch.ts';
import type { AdapterFolders } from '../adapters/adapter-resources.ts';
import { type ReviewedSpeechBinding, reviewedSpeechWorker } from '../adapters/reviewed-speech.ts';
import { sharedWorkerContract } from '../adapters/worker-contract.ts';
import { observeWorkerTelemetry } from '../adapters/worker-telemetry.ts';
import { cancelled, waitForSession } from './call-end.ts';
import {
  adapterFacts,
  type InferenceRequest,
  type InferenceResponse,
  requestEnvelope,
  sessionRuntimeKey,
  validateResponse,
} from './inference-protocol.ts';
import { invokeStdio, type WorkerCall } from './one-shot-call.ts';
import { createWarmWorker, type SessionCall } from './warm-worker.ts';

export interface InvocationOptions {
  /**
   * Only a wish: `reach` passes it through adapterOperationTimeoutMs together with the action and
   * the kind of the adapter, and works with what comes back.
   */
  readonly timeoutMs?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly progressId?: string | undefined;
  readonly sourceNodeId?: string | undefined;
  /** Whose next request may find the model still loaded. */
  readonly agentRequestId?: string | undefined;
  /**
   * Unchecked at this point. `reach` reads it for adapters of kind 'audio' alone; for other kinds
   * it has no effect.
   */
  readonly audioBatch?: unknown;
  /** Load a speech model before it is asked for. */
  readonly prepareRuntime?: boolean;
  /** Only start its worker. */
  readonly prepareProcess?: boolean;
}

/** Set here alone, once the call runs within its task. */
interface OwnTask {
  /**
   * Absent for calls that don't run as a task, such as preparations. Their telemetry is then
   * observed without being published.
   */
  readonly taskId?: string;
}

export type AdapterInvocation = ReturnType<typeof createAdapterInvocation>;

/**
 * Preparations share this owner. A real request comes with another one and still gets the worker,
 * because a worker in preparation is matched by its runtime key and then takes over the key of the
 * request.
 */
const SPEECH_OWNER = 'speech-preparation';
const SPEECH_KEEP_ALIVE_MS = 120_000;
const MAX_OWNER_LENGTH = 256;

/**
 * Creates the warm worker that all calls of the returned object share. The rule of a single loaded
 * model therefore holds per returned object: a second one would bring a worker of its own.
 */
export function createAdapterInvocation(folders: AdapterFolders, activity: LocalInferenceActivity) {
  const warmWorker = createWarmWorker();
  const { requireEpoch } = warmWorker;
  const patientFetch = createPatientFetch(async () => 'DIRECT');
  activity.setDispatchPreparation((context) =>
    warmWorker.releaseForeignStandby(context as Parameters<typeof warmWorker.releaseForeignStandby>[0]),
  );

  async function invokeAdapter(
    adapter: AdapterManifest,
    action: string,
    payload: JsonObject = {},
    options: InvocationOptions = {},
  ): Promise<InferenceResponse | undefined> {
    if (warmWorker.isShuttingDown()) throw cancelled();
    if (adapter.runtime.transport === 'shared-python') {
      throw new Error('model_adapter_shared_runtime_unresolved');
    }
    // Taken before the first wait and handed along. A shutdown raises the counter, so a call that
    // was waiting meanwhile fails in requireEpoch instead of starting a worker afterwards.
    const epoch = warmWorker.epoch();
    // The facts of the adapter are spread last, so a payload field of the same name can't replace
    // them.
    const request: InferenceRequest = { ...requestEnvelope(action, payload), ...adapterFacts(adapter) };
    const speech = reviewedSpeechWorker(adapter, folders);
    const preparesProcess = Boolean(speech && options.prepareProcess && action === 'probe');
    const isTask =
      !options.prepareRuntime &&
      !preparesProcess &&
      action !== 'describe' &&
      adapterRunsLocally(adapter, action);
    const run = (own: OwnTask, signal: AbortSignal | undefined) =>
      reach({ adapter, request, speech, preparesProcess, epoch }, { ...options, signal }, own);
    return isTask ? asTask(adapter, request, speech, options, epoch, run) : run({}, options.signal);
  }

  /** People see it at work, and may end it. */
  function asTask(
    { kind, label, family, runtime }: AdapterManifest,
    request: InferenceRequest,
    speech: ReviewedSpeechBinding | undefined,
    { progressId, sourceNodeId, signal: given }: InvocationOptions,
    epoch: number,
    run: (own: OwnTask, signal: AbortSignal | undefined) => Promise<InferenceResponse | undefined>,
  ) {
    const isProcess = runtime.transport === 'stdio-json';
    const abort = new AbortController();
    // Either side can end the call: the caller through its own signal, or the activity through the
    // abort callback below, which is handed over for process workers only.
    const signal = given ? AbortSignal.any([given, abort.signal]) : abort.signal;
    const details = {
      taskId: request.requestId,
      projectId: textOf(request.projectId) || 'default',
      progressId,
      sourceNodeId,
      kind,
      label: label || family || '媒体生成',
      route: runtime.transport,
      ...(runtime.transport === 'loopback-http' && { endpoint: runtime.endpoint }),
    };
    // Has to come from the same runtime that `reach` picks, the speech binding first. With another
    // key, releaseForeignStandby would take the worker readied for this very request as foreign
    // and close it. An HTTP adapter has no key, which matches no warm worker.
    const runtimeKey = isProcess ? sessionRuntimeKey(speech?.runtime ?? runtime, request) : undefined;
    return activity.run(
      details,
      async (taskId) => {
        // Time may have passed before the activity gets here, so shutdown and cancellation are
        // checked once more before anything starts.
        requireEpoch(epoch);
        if (signal.aborted) throw cancelled();
        return run({ taskId }, signal);
      },
      isProcess ? () => abort.abort() : undefined,
      { runtimeKey, signal },
    );
  }

  interface Reached {
    adapter: AdapterManifest;
    request: InferenceRequest;
    speech: ReviewedSpeechBinding | undefined;
    preparesProcess: boolean;
    epoch: number;
  }

  async function reach(
    { adapter, request, speech, preparesProcess, epoch }: Reached,
    options: InvocationOptions,
    { taskId }: OwnTask,
  ): Promise<InferenceResponse | undefined> {
    requireEpoch(epoch);
    const { action } = request;
    const { signal, prepareRuntime = false } = options;
    // Preparing a reviewed speech runtime loads the model, so this probe gets the time limit of a
    // generation.
    const budgetedAs = speech && prepareRuntime && action === 'probe' ? 'generate' : action;
    const timeoutMs = adapterOperationTimeoutMs(budgetedAs, options.timeoutMs, process.env, adapter.kind);
    if (adapter.runtime.transport !== 'stdio-json') {
      return askLoopback((adapter.runtime as { endpoint: string }).endpoint, request, timeoutMs, signal);
    }
    const runtime = speech?.runtime ?? adapter.runtime;
    const session = speech?.session ?? sharedWorkerContract(runtime, folders.workerRoot)?.session;
    const call: WorkerCall = {
      runtime,
      request,
      timeoutMs,
      signal,
      observe: (initialPhase) =>
        observeWorkerTelemetry({
          requestId: request.requestId,
          publish: taskId
            ? (executionTelemetry) => activity.update(taskId, { executionTelemetry })
            : undefined,
          initialPhase,
        }),
      bind: (worker) => activity.bindProcess(worker.process),
    };
    // A call on the warm worker with the defaults of a preparation; `more` is spread last and
    // replaces them. The process is bound as an observed one, since it may outlive the task that
    // started it. `extra` adds fields to the request itself.
    const onWarmWorker = (more: Partial<SessionCall> & { owner: string }, extra: JsonObject = {}) =>
      warmWorker.invokeSessionStdio(
        {
          ...call,
          request: { ...request, ...extra },
          bind: (worker) => activity.bindObserverProcess(worker.process),
          keepAliveMs: SPEECH_KEEP_ALIVE_MS,
          closeAfterReply: false,
          ...more,
        },
        epoch,
      );
    const isBatchWorker = session?.explicitAudioBatch === true;
    const batch = adapter.kind === 'audio' ? readAudioGenerationBatch(options.audioBatch) : undefined;

    if (isBatchWorker && action === 'probe' && (prepareRuntime || preparesProcess)) {
      return prepareSpeech();
    }
    // Looked up before choosing the way: a generation without a batch uses the session if a worker
    // was readied for it, and reviewed speech does so in either case. The request id as owner
    // belongs to no other call, and the worker closes after the reply.
    const isReadied = warmWorker.prepared(sessionRuntimeKey(runtime, request)) !== undefined;
    if (isBatchWorker && action === 'generate' && !batch && (speech || isReadied)) {
      const release = speech ? { releaseSpeechRuntime: true } : {};
      return onWarmWorker({ owner: request.requestId, closeAfterReply: true }, release);
    }
    // A batch worker stays for its batch alone, so an agent's request id doesn't keep it. Without
    // an owner the call goes on to the one-shot worker below.
    const owner = isBatchWorker ? batch?.id : ownerOf(options.agentRequestId);
    if (session && owner !== undefined && (action === 'generate' || action === 'edit')) {
      const { keepAliveMs } = session;
      // Whole milliseconds from 1000 to 120000, both included. A missing value fails the integer
      // check; 999 or 1500.5 is refused before a worker starts.
      if (!Number.isInteger(keepAliveMs) || keepAliveMs < 1000 || keepAliveMs > 120_000) {
        throw new Error('model_adapter_session_policy_invalid');
      }
      const closeAfterReply = isBatchWorker && batch?.last === true;
      const release = speech && closeAfterReply ? { releaseSpeechRuntime: true } : {};
      return onWarmWorker({ owner, keepAliveMs, closeAfterReply }, release);
    }
    // A one-shot worker loads its own model, so an idle warm worker has to be gone first. One with
    // a pending request is left alone. The wait may span a shutdown, hence the second epoch check.
    if (adapterRunsLocally(adapter, action)) {
      await warmWorker.makeRoom(signal);
      requireEpoch(epoch);
    }
    return invokeStdio(call);

    /** Never disturbs work that is under way: then it answers nothing. */
    async function prepareSpeech(): Promise<InferenceResponse | undefined> {
      // A preparation for the same runtime may still be running. It is awaited rather than
      // doubled, and afterwards the session must still be the current one, because it can have
      // failed or been replaced during the wait.
      const readied = warmWorker.prepared(sessionRuntimeKey(runtime, request));
      if (readied) {
        if (readied.pending) await waitForSession(readied.pending.done, signal);
        requireEpoch(epoch);
        const { prepared } = readied;
        // The worker of ours may outlive the program in which it loads its model: it has to be asked again.
        const isEnough = preparesProcess || (!speech && prepared?.runtimeVerified !== false);
        if (prepared && warmWorker.current() === readied && isEnough) return prepared;
      }
      const warm = warmWorker.current();
      // Starting only a process gives way to any warm worker. Loading a model may go on with a
      // worker that is idle and was itself only readied; if that one has another runtime,
      // invokeSessionStdio closes it first.
      if (warm && (preparesProcess || warm.pending || !warm.isPreparing)) return undefined;
      if (!preparesProcess && activity.hasForegroundWork()) return undefined;
      return onWarmWorker(
        { owner: SPEECH_OWNER, signal: preparesProcess ? signal : undefined },
        preparesProcess ? { prepareProcess: true } : { prepareRuntime: true },
      );
    }
  }

  async function askLoopback(
    endpoint: string,
    request: InferenceRequest,
    timeoutMs: number,
    signal: AbortSignal | undefined,
  ): Promise<InferenceResponse> {
    // One limit covers both the connection and the reading of the body, because the same signal
    // stays attached to the response.
    const limit = AbortSignal.timeout(timeoutMs);
    const response = await patientFetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(request),
      redirect: 'error',
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    if (!response.ok) {
      // The body of a failed answer is dropped unread, which lets go of its connection; the status
      // alone goes into the error.
      await response.body?.cancel();
      throw new Error(`model_adapter_http_${response.status}`);
    }
    return validateResponse(await response.json(), request.requestId);
  }

  return Object.freeze({
    invokeAdapter,
    closeAdapterSessions: warmWorker.closeAdapterSessions,
    shutdownAdapterSessions: warmWorker.shutdownAdapterSessions,
  });
}

/**
 * Blank or longer than 256 characters means no owner, not an error: the request then runs without
 * a kept worker. An id of exactly 256 still counts.
 */
const ownerOf = (agentRequestId: unknown): string | undefined =>
  isNonBlank(agentRequestId) && agentRequestId.length <= MAX_OWNER_LENGTH ? agentRequestId : undefined;
