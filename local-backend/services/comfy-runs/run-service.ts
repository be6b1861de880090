/*
 * Generations on ComfyUI. The record is on disk before the prompt leaves, so that nothing is submitted twice and nothing
 * submitted is lost; only ComfyUI's own refusal proves that it has taken nothing.
 */
import { randomUUID } from 'node:crypto';
import { comfyClipRunId } from '../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import {
  awaitsItsNode,
  type ComfyRunReceipt,
  isTerminalRun,
  validComfyPromptId,
} from '../../../config/contracts/comfy/comfy-run.ts';
import { modelNodeFailureCode } from '../../../config/contracts/comfy/model-node-failure.ts';
import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import type { OneRun, RunListing, RunWait } from '../../../config/contracts/comfy/run-requests.ts';
import { failureOf, isFailure, messageOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { longMediaTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { COMFY_MANAGED_ORIGIN, COMFY_MANAGED_PORT } from '../../comfy/comfy-access.ts';
import type { ComfyEndpoint } from '../../comfy/comfy-endpoint.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { readProcessIdentity } from '../../processes/process-identity.ts';
import type { WebRuntimeService } from '../../runtime/web-runtime-service.ts';
import { createConnectedInputs } from './inputs/connected-inputs.ts';
import {
  createComfyImageSourcePreparation,
  type ImageSourceCollaborators,
} from './inputs/image-source-preparation.ts';
import { createSourceStaging, type StagingCollaborators } from './inputs/source-staging.ts';
import type { createAudioSource } from './outputs/audio-source.ts';
import { keepShownFiles } from './outputs/shown-files.ts';
import { createRunActivity } from './run-activity.ts';
import { createComfyRunControl } from './run-control.ts';
import {
  type ConnectionPort,
  createComfyRunEndpoints,
  identityBlock,
  type PromptRefusal,
} from './run-endpoints.ts';
import { createRunLeases, type LeaseOptions, portOf, type RunLease } from './run-leases.ts';
import { createComfyRunObserver, type ObserverOptions, waitForComfyRun } from './run-observer.ts';
import {
  createRunPreparation,
  type PreparationCollaborators,
  type PreparedComfyRun,
} from './run-preparation.ts';
import { createRunRefresh } from './run-refresh.ts';
import type { ComfyRunRepository } from './run-repository.ts';
import { historyTimes, refusedOutputsOf, withComfyRunFailure } from './run-results.ts';
import {
  createComfyRunRuntimeSelection,
  type RuntimeSelectionCollaborators,
} from './run-runtime-selection.ts';
import {
  createComfyRunTelemetry,
  newTelemetry,
  type ProgressSocket,
  type RunTelemetry,
} from './run-telemetry.ts';

export interface RunServiceCollaborators
  extends RuntimeSelectionCollaborators,
    ImageSourceCollaborators,
    Pick<StagingCollaborators, 'projectRepository' | 'fileStorage' | 'prepareVideoAnnotationMask'>,
    Pick<
      PreparationCollaborators,
      'workflowCatalog' | 'frozenPolicy' | 'productExecutionService' | 'soundEffectModel' | 'readModelFiles'
    > {
  runRepository: ComfyRunRepository;
  audioSource: Pick<ReturnType<typeof createAudioSource>, 'prepare' | 'validate'>;
  runtimeService: Pick<WebRuntimeService, 'ensure' | 'release' | 'observeOutput'>;
  eventBus: { publish(projectId: string, kind: string, payload: object): unknown };
  connectionStore: ConnectionPort;
  /** A last look for a ComfyUI, where the settings lead to none. */
  findOwnComfy?(): Promise<unknown>;
  inferenceActivity: LocalInferenceActivity;
  fetchImpl?: typeof fetch;
  inspectProcess?: typeof readProcessIdentity;
  webSocketFactory?: (address: string) => ProgressSocket;
  observerOptions?: ObserverOptions;
  comfyOrigin?: string;
}

export type ComfyRunService = ReturnType<typeof createComfyRunService>;

const MAX_MESSAGE = 2000;
const SHORTEST_WAIT_MS = 1000;
const ACTIVITY_MS = 1500;
const MILESTONES = ['promotion_start', 'promotion_complete'];

/** A caller may shorten a wait, never lengthen it. */
export function comfyWaitTimeoutMs(requested: unknown, environment = process.env): number {
  const longest = longMediaTimeoutMs(environment);
  const given = Number(requested ?? Number.NaN);
  return Number.isFinite(given) ? Math.min(longest, Math.max(SHORTEST_WAIT_MS, given)) : longest;
}

export function createComfyRunService(collaborators: RunServiceCollaborators) {
  const { runRepository, runtimeService, eventBus, inferenceActivity, fetchImpl = fetch } = collaborators;
  const { projectRepository, audioSource } = collaborators;
  const selection = createComfyRunRuntimeSelection(collaborators);
  const endpoints = createComfyRunEndpoints({
    comfyOrigin: collaborators.comfyOrigin ?? process.env.QUILLION_COMFY_URL ?? COMFY_MANAGED_ORIGIN,
    connectionStore: collaborators.connectionStore,
    runRepository,
    projectRepository,
    fetchImpl,
  });
  const leases = createRunLeases({ runtimeService, selection });
  const stageSource = createSourceStaging({
    ...collaborators,
    imageSourcePreparation: createComfyImageSourcePreparation(collaborators),
    fetchImpl,
  });
  const preparation = createRunPreparation({
    ...collaborators,
    endpoints,
    stageSource,
    connectedInputs: createConnectedInputs({
      projectRepository,
      stageSource,
      runRepository,
    }),
    resolveStoredManagedRoot: selection.resolveStoredManagedRoot,
  });
  const collectors = new Map<string, RunTelemetry>();
  const submissions = new Map<string, Promise<JsonObject>>();
  let isDisposed = false;

  const activity = createRunActivity(inferenceActivity, ({ projectId, runId }) =>
    control.cancel({ projectId, runId, allowGlobalInterrupt: true }),
  );
  const publish = (projectId: string, kind: string, payload: JsonObject) =>
    eventBus.publish(projectId, kind, payload);
  const observer = createComfyRunObserver({
    ...collaborators.observerOptions,
    refresh: (run, signal) => refresh(run, { signal, isLight: true }),
    onObservationLost: ({ runId }) => activity.lose(runId),
  });

  function project(run: ComfyRunReceipt): void {
    if (run.endpoint && run.endpoint.mode !== 'local-comfyui') return;
    if (isDisposed && !isTerminalRun(run)) {
      activity.abandon(run.runId);
      return;
    }
    if (isTerminalRun(run)) observer.forget(run.runId);
    else if (leases.has(run.runId)) observer.watch(run);
    activity.show(run, collectors.get(run.runId)?.snapshot());
  }

  async function release(run: Pick<ComfyRunReceipt, 'runId' | 'failure'>, failed: boolean): Promise<void> {
    const { runId, failure } = run;
    observer.forget(runId);
    try {
      await leases.release(runId, { failed, failure });
    } finally {
      const collector = collectors.get(runId);
      collectors.delete(runId);
      await collector?.close();
    }
  }

  const { refresh, accept, giveUp, ...readings } = createRunRefresh({
    runRepository,
    endpoints,
    leases,
    publish,
    release,
    project(run) {
      activity.hear(run.runId);
      project(run);
    },
    inspectProcess: collaborators.inspectProcess ?? readProcessIdentity,
    collectorOf: (runId) => collectors.get(runId),
    keepResults: (run) => keepShownFiles(runRepository, endpoints, fetchImpl, run),
  });
  const control = createComfyRunControl({
    runRepository,
    refresh,
    giveUp,
    leases,
    endpoints,
    observeRun: project,
    hold,
  });

  /** The ComfyUI of a server that crashed runs on and is nobody's, but it still has its runs. */
  async function hold(
    id: string,
    run: ComfyRunReceipt,
    { allowStart, isHasty = false }: { allowStart: boolean; isHasty?: boolean },
  ): Promise<void> {
    const endpoint = endpoints.runEndpoint(run);
    const options = selection.savedRuntimeOptions(run);
    try {
      await leases.take(id, endpoint, { ...options, allowStart, isHasty });
    } catch (error) {
      const { code } = failureOf(error);
      const isTaken = allowStart && code === 'PORT_OWNED_EXTERNALLY';
      const isForsaken =
        code === 'COMFY_MODEL_RUNTIME_EXTERNAL' &&
        run.promptId !== undefined &&
        (await endpoints.ownsPrompt(endpoint, run.promptId));
      if (!isTaken && !isForsaken) throw error;
      await leases.take(id, endpoint, { ...(!isForsaken && options), allowStart: false, isHasty });
    }
  }

  const assertOpen = () => {
    if (isDisposed) throw new Error('comfy_run_service_disposed');
  };

  function productOptions(request: CompiledRequest): LeaseOptions {
    const { runtimeSelection, disablePinnedMemoryOnWindowsRocm } = request.productExecution?.snapshot ?? {};
    return {
      ...(runtimeSelection ? { enforceRoot: true, product: request } : {}),
      ...(disablePinnedMemoryOnWindowsRocm !== undefined && { disablePinnedMemoryOnWindowsRocm }),
    };
  }

  async function queueRun(value: JsonObject, runId: string): Promise<JsonObject> {
    let request: CompiledRequest;
    let endpoint: ComfyEndpoint;
    let projectId: string;
    try {
      request = await preparation.compileProduct(value);
      projectId = projectIdFrom(request);
      await collaborators.findOwnComfy?.();
      endpoint = endpoints.resolveProductEndpoint(request);
      if (request.audioPreview === 'sound-effect' && endpoint.mode !== 'local-comfyui') {
        throw new Error('AUDIO_SOUND_EFFECT_LOCAL_COMFY_REQUIRED');
      }
    } catch (error) {
      return preparationFailure(error, value);
    }
    const nodeClasses = new Map<string, string>();
    let countedSince: number | undefined;
    const collector: RunTelemetry = createComfyRunTelemetry({
      runId,
      projectId,
      endpoint,
      socketFactory: collaborators.webSocketFactory,
      async persist(telemetry) {
        const { progress, phaseStartedAt } = activity.progress(telemetry, nodeClasses);
        // After a model has been loaded for minutes, whoever watches asks only now and then.
        if (progress && phaseStartedAt !== countedSince) {
          countedSince = phaseStartedAt;
          const { promptId } = telemetry;
          publish(projectId, 'comfy.run.status', { runId, promptId, status: 'running', progress });
        }
        await runRepository.writeTelemetry(projectId, runId, telemetry);
      },
    });
    collectors.set(runId, collector);
    collector.mark('ensure_start');
    const dispatch =
      endpoint.mode === 'local-comfyui' ? inferenceActivity.reserveDispatch(request) : undefined;
    try {
      let lease: RunLease | undefined;
      try {
        await dispatch?.ready;
        assertOpen();
        const executionOwner = executionOwnerOf(request, projectId);
        lease = await leases.take(runId, endpoint, { ...productOptions(request), executionOwner });
      } catch (error) {
        await release({ runId }, false);
        return {
          ok: false,
          error: 'comfy_runtime_preparation_failed',
          submitted: false,
          code: failureOf(error).code || 'COMFY_RUNTIME_PREPARATION_FAILED',
          message: messageOf(error).slice(0, MAX_MESSAGE),
          ...valuesOf(error),
        };
      }
      return await prepareAndSubmit(request, { runId, endpoint, lease, collector, nodeClasses });
    } finally {
      dispatch?.release();
    }
  }

  async function prepareAndSubmit(
    request: CompiledRequest,
    { runId, endpoint, lease, collector, nodeClasses }: QueuedRun,
  ): Promise<JsonObject> {
    let run: ComfyRunReceipt | undefined;
    try {
      if (lease) collector.recordRuntime(lease);
      collector.mark('ensure_ready');
      collector.mark('prepare_start');
      const prepared = await preparation.prepare(request, endpoint, runId);
      collector.mark('prepare_ready');
      const { issues, modelStatus, prompt } = prepared;
      for (const [id, { class_type }] of Object.entries(prompt)) nodeClasses.set(id, class_type);
      if (issues.length > 0) {
        await release({ runId }, false);
        return { ok: false, error: 'comfy_preflight_failed', issues, modelStatus };
      }
      collector.observeRuntimeOutput(runtimeService.observeOutput, prompt);
      const clientId = randomUUID();
      // Progress is worth having, not worth waiting for.
      void collector.connect(clientId).catch(() => {});
      assertOpen();
      await audioSource.validate(request, { projectId: prepared.projectId, runId }, prepared.audio);
      run = await runRepository.create(
        prepared.projectId,
        receiptOf(request, prepared, { runId, endpoint, lease, clientId }),
      );
      collector.mark('run_created');
      collector.mark('submit_start');
      const { promptId, ...told } = await submit(run, endpoint);
      const accepted = await accept(run, promptId, told);
      project(accepted);
      publish(run.projectId, 'comfy.run.queued', { runId, promptId, workflowId: run.workflowId });
      return { ok: true, ...accepted };
    } catch (error) {
      const { preflightIssues } = error as Partial<PromptRefusal>;
      if (run && !preflightIssues) return afterLostAnswer(run);
      await release({ runId }, false);
      if (!preflightIssues) return preparationFailure(error, request);
      if (run && !request.clipTaskId) await runRepository.discardRejectedSubmission(run.projectId, runId);
      return { ok: false, error: 'comfy_preflight_failed', issues: preflightIssues };
    }
  }

  async function submit(run: ComfyRunReceipt, endpoint: ComfyEndpoint) {
    const { prompt_id: promptId, node_errors: errors } = await endpoints.json(endpoint, '/prompt', {
      method: 'POST',
      body: JSON.stringify({
        client_id: run.submissionClientId,
        prompt: run.executionSnapshot,
        extra_data: { quillion: identityBlock(run) },
      }),
    });
    if (!validComfyPromptId(promptId)) throw new Error('comfy_prompt_id_missing');
    const refusedOutputs = refusedOutputsOf(errors);
    return { promptId, ...(refusedOutputs.length > 0 && { refusedOutputs }) };
  }

  /** ComfyUI may have taken the prompt: the run stays, and is looked for. */
  async function afterLostAnswer({ projectId, runId }: ComfyRunReceipt): Promise<JsonObject> {
    const stored = await runRepository.get(projectId, runId);
    const run = await refresh(stored).catch(() => stored);
    project(run);
    return { ok: true, ...run };
  }

  async function queueClip(request: JsonObject): Promise<JsonObject> {
    const projectId = projectIdFrom(request);
    const { clipTaskId, sourceNodeId, canvasId } = request;
    if (!isNonEmptyText(sourceNodeId) || !textOf(clipTaskId).startsWith(`node:${sourceNodeId}:run:`)) {
      throw new Error('comfy_clip_task_id_invalid');
    }
    const runId = comfyClipRunId(projectId, textOf(clipTaskId));
    // Starting ComfyUI may take minutes: who asks for the same clip meanwhile gets what became of it.
    while (submissions.has(runId)) await submissions.get(runId)?.catch(() => {});
    const submission = runRepository.withClipSubmission(runId, async () => {
      const known = await runRepository.get(projectId, runId).catch((error) => {
        if (failureOf(error).code !== 'comfy_run_not_found') throw error;
        return undefined;
      });
      if (known) {
        const isSame =
          known.clipTaskId === clipTaskId &&
          known.sourceNodeId === sourceNodeId &&
          known.canvasId === canvasId;
        if (!isSame) throw new Error('comfy_clip_run_identity_mismatch');
        return known.submissionPhase === 'rejected' && known.rejection
          ? known.rejection
          : { ok: true, ...known };
      }
      const answer = await queueRun(request, runId);
      const isRefused = answer.submitted === false || answer.error === 'comfy_preflight_failed';
      if (answer.ok === false && isRefused) {
        await rememberRejection({ projectId, runId, sourceNodeId, canvasId, clipTaskId }, answer);
      }
      return answer;
    });
    submissions.set(runId, submission);
    return submission.finally(() => submissions.delete(runId));
  }

  /** A repeated submission gets the same answer. */
  async function rememberRejection(identity: JsonObject, rejection: JsonObject): Promise<void> {
    const { projectId, runId } = identity as { projectId: string; runId: string };
    const now = Date.now();
    const rejected = {
      submissionPhase: 'rejected' as const,
      status: 'failed' as const,
      error: textOf(rejection.code) || textOf(rejection.error),
      rejection,
      outputs: [],
      updatedAt: now,
    };
    const isStored = await runRepository.get(projectId, runId).then(
      () => true,
      () => false,
    );
    if (!isStored) {
      await runRepository.create(projectId, {
        ...({ schemaVersion: 1, ...identity, createdAt: now } as unknown as ComfyRunReceipt),
        ...rejected,
      });
      return;
    }
    await runRepository.update(projectId, runId, (stored) => {
      if (stored.submissionPhase !== 'prepared' || stored.promptId)
        throw new Error('comfy_run_already_accepted');
      return { ...stored, ...rejected };
    });
  }

  async function refreshed(run: ComfyRunReceipt): Promise<ComfyRunReceipt> {
    return withComfyRunFailure(isTerminalRun(run) ? run : await refresh(run).catch(() => run));
  }

  /** Of other projects, or left in the list by a server that was killed: nobody else may ever ask for them. */
  async function otherShownRuns(known: ReadonlySet<string>): Promise<ComfyRunReceipt[]> {
    const others = activity.shown().filter(({ runId }) => !known.has(runId));
    const found = await Promise.all(
      others.map(({ projectId, runId }) =>
        runRepository.get(projectId, runId).catch((error) => {
          if (failureOf(error).code === 'comfy_run_not_found') activity.drop(runId);
        }),
      ),
    );
    return found.filter((run) => run !== undefined);
  }

  return Object.freeze({
    setOrigin: endpoints.setOrigin,
    origin: endpoints.origin,
    endpointForRun: endpoints.runEndpoint,
    cancel: control.cancel,
    recover: control.recover,

    async queue(request: JsonObject): Promise<JsonObject> {
      return request.clipTaskId === undefined ? queueRun(request, randomUUID()) : queueClip(request);
    },

    /** Starts nothing. */
    async preflight(given: JsonObject): Promise<JsonObject> {
      const request = await preparation.compileProduct(given, { materializeSeeds: false });
      await collaborators.findOwnComfy?.();
      const endpoint = endpoints.resolveProductEndpoint(request);
      const projectId = projectIdFrom(request);
      const id = `preflight:${randomUUID()}`;
      try {
        const isRunning = await leases
          .take(id, endpoint, { ...productOptions(request), allowStart: false })
          .then(
            () => true,
            (error) => {
              if (failureOf(error).code !== 'COMFY_MANAGED_START_FORBIDDEN') throw error;
              return false;
            },
          );
        if (!isRunning) {
          const found = await preparation.inspectStatically(request);
          return {
            ok: found.issues.length === 0,
            mode: 'static',
            runtimeStarted: false,
            projectId,
            ...found,
          };
        }
        const { detail, prompt, issues, modelStatus, ...prepared } = await preparation.prepare(
          request,
          endpoint,
        );
        assertOpen();
        const { unusedSourceReferences: unused } = prepared;
        return {
          ok: issues.length === 0,
          mode: 'live',
          runtimeStarted: false,
          projectId,
          workflowId: detail.id,
          sourceSha256: detail.source_sha256,
          snapshotSha256: prepared.snapshotSha256,
          issues,
          modelStatus,
          sourceReferences: prepared.sourceReferences,
          ...(unused.length > 0 && { unusedSourceReferences: unused }),
          nodeCount: Object.keys(prompt).length,
        };
      } finally {
        await leases.release(id);
      }
    },

    async status(request: OneRun): Promise<ComfyRunReceipt> {
      const run = await runRepository.get(projectIdFrom(request), request.runId);
      return withComfyRunFailure(await refresh(run));
    },

    /** Never starts ComfyUI: a run that nobody can tell of keeps its last state. */
    async list(request: RunListing) {
      const projectId = projectIdFrom(request);
      if (request.awaited) {
        const awaited = await Promise.all((await runRepository.listAwaited(projectId)).map(refreshed));
        return { projectId, runs: awaited.filter(awaitsItsNode).map(withoutGraphs) };
      }
      const runs = await runRepository.list(projectId);
      return { projectId, runs: await Promise.all(runs.map(refreshed)) };
    },

    async wait(request: RunWait): Promise<ComfyRunReceipt> {
      const { runId } = request;
      const run = await waitForComfyRun({
        projectId: projectIdFrom(request),
        runId,
        runRepository,
        refresh,
        ended: collectors.get(runId)?.ended,
        timeoutMs: comfyWaitTimeoutMs(request.timeoutMs),
        isDisposed: () => isDisposed,
        onObservationLost: ({ runId }) => activity.lose(runId),
      });
      if (request.isTold === true && run.isUntold) {
        await runRepository.update(run.projectId, runId, ({ isUntold: _, ...told }) => told);
      }
      return withComfyRunFailure(run);
    },

    /** Before the running models are shown. */
    async observeActivities(projectId = 'default'): Promise<void> {
      const ofProject = await runRepository.listUnfinished(projectId);
      const known = new Set(ofProject.map(({ runId }) => runId));
      const runs = [...ofProject, ...(await otherShownRuns(known))];
      for (const run of runs) project(run);
      const local = runs.filter((run) => run.endpoint?.mode === 'local-comfyui' && !isTerminalRun(run));
      const signal = AbortSignal.timeout(ACTIVITY_MS);
      await Promise.all(local.map((run) => refresh(run, { signal }).catch(() => activity.lose(run.runId))));
    },

    /** Holds ComfyUI while its results are fetched: the run's own hold has ended. */
    async withOutputRuntime<Result>(
      run: ComfyRunReceipt,
      work: (endpoint: ComfyEndpoint) => Promise<Result>,
    ): Promise<Result> {
      if (run.status !== 'succeeded' || typeof work !== 'function') {
        throw new Error('comfy_output_runtime_requires_succeeded');
      }
      const endpoint = endpoints.runEndpoint(run);
      const id = `output:${run.runId}:${randomUUID()}`;
      const allowStart = endpoint.mode === 'local-comfyui' && portOf(endpoint) === COMFY_MANAGED_PORT;
      try {
        await hold(id, run, { allowStart });
        assertOpen();
        return await work(endpoint);
      } finally {
        await leases.release(id);
      }
    },

    /** Only for the record: nothing depends on it. */
    async recordPerformanceMilestone({
      projectId,
      runId,
      stage,
    }: Record<'projectId' | 'runId' | 'stage', string>) {
      if (!MILESTONES.includes(stage)) return;
      try {
        const run = await runRepository.get(projectId, runId);
        const telemetry = (await runRepository.readTelemetry(projectId, runId)) ?? {
          ...newTelemetry(runId, projectId, run.promptId),
          historyTimes: historyTimes(run.history),
        };
        if (telemetry.milestones[stage] !== undefined) return;
        telemetry.milestones[stage] = Date.now();
        await runRepository.writeTelemetry(projectId, runId, telemetry);
      } catch {}
    },

    async dispose(): Promise<void> {
      isDisposed = true;
      await observer.dispose();
      await readings.dispose();
      for (const id of leases.ids()) {
        activity.abandon(id);
        // One that is just being started ends with its runtime; it is not waited for.
        void leases.release(id).catch(() => {});
      }
      await Promise.all([...collectors.values()].map((collector) => collector.close()));
      collectors.clear();
      runRepository.dispose();
    },
  });
}

/** The account of a run may be megabytes long. */
function withoutGraphs(run: ComfyRunReceipt): ComfyRunReceipt {
  const { executionSnapshot: _graph, history: _history, productExecutionSnapshot: _product, ...rest } = run;
  return rest;
}

interface QueuedRun {
  runId: string;
  endpoint: ComfyEndpoint;
  lease: RunLease | undefined;
  collector: RunTelemetry;
  nodeClasses: Map<string, string>;
}

/** The models of one agent's work are freed before another's begins; those of clips stay for the next one. */
function executionOwnerOf(request: JsonObject, projectId: string): string | null {
  const owner = textOf(request.agentRequestId) || (request.clipTaskId ? 'clips' : '');
  if (owner.trim() === '' || owner.length > 256) return null;
  const { productId = request.workflowId } = objectOf(request.productSelection);
  return JSON.stringify([projectId, owner, productId]);
}

function preparationFailure(error: unknown, request: JsonObject): JsonObject {
  const message = messageOf(error).slice(0, MAX_MESSAGE);
  const found = modelNodeFailureCode(error);
  const isSourceKept = request.outputBinding !== 'replace-source';
  const own = /^[a-z][a-z0-9_]*$/.test(message) ? message : 'COMFY_GENERATION_PREPARATION_FAILED';
  const fallback = isSourceKept ? own : 'GENERATED_OUTPUT_BASIS_PREPARATION_FAILED';
  const code = found === 'MODEL_NODE_PREPARATION_FAILED' ? fallback : found;
  const refused = { ok: false, submitted: false, error: 'comfy_generation_preparation_failed' };
  return { ...refused, code, message, ...valuesOf(error) };
}

/** What the sentence for people says beside the reason. */
const valuesOf = (error: unknown) => (isFailure(error) ? { values: error.values } : {});

function receiptOf(
  request: CompiledRequest,
  prepared: PreparedComfyRun,
  {
    runId,
    endpoint,
    lease,
    clientId,
  }: { runId: string; endpoint: ComfyEndpoint; lease?: RunLease; clientId: string },
): ComfyRunReceipt {
  const { detail, prompt, snapshotSha256, sourceReferences, unusedSourceReferences, audio } = prepared;
  const { snapshot, digest } = request.productExecution ?? {};
  const text = (name: keyof ComfyRunReceipt) =>
    isNonEmptyText(request[name]) ? { [name]: request[name] } : {};
  const list = (name: keyof ComfyRunReceipt) =>
    Array.isArray(request[name]) ? { [name]: request[name] } : {};
  const ownsRoot = Boolean(snapshot?.runtimeSelection) || lease?.ownership === 'managed';
  const now = Date.now();
  const { outputBinding, audioOutputBasis, ...audioFields } = audio;
  return {
    schemaVersion: 1,
    endpoint,
    runId,
    ...text('clipTaskId'),
    ...(lease?.managedRuntimeRoot && ownsRoot && { managedRuntimeRoot: lease.managedRuntimeRoot }),
    projectId: prepared.projectId,
    ...text('canvasId'),
    ...text('agentRequestId'),
    ...text('executionGroupId'),
    ...text('canvasGroupId'),
    workflowId: detail.id,
    workflowTitle: detail.title,
    ...text('mediaActionId'),
    ...text('sourceNodeId'),
    ...list('sourceNodeIds'),
    ...list('sourceBindings'),
    ...audioFields,
    ...(sourceReferences.length > 0 && { sourceReferences }),
    ...(unusedSourceReferences.length > 0 && { unusedSourceReferences }),
    sourceSha256: detail.source_sha256,
    snapshotSha256,
    executionSnapshot: prompt,
    ...(snapshot && {
      productExecutionSnapshot: {
        ...snapshot,
        finalGraphSha256: snapshotSha256,
        ...(prepared.runtimeModelBindings.length > 0 && {
          runtimeModelBindings: prepared.runtimeModelBindings,
        }),
      },
      productExecutionDigest: digest,
    }),
    inputValues: (request.inputValues ?? []) as ComfyRunReceipt['inputValues'],
    submissionClientId: clientId,
    submissionPhase: 'prepared',
    status: 'unknown',
    outputs: [],
    isUntold: true,
    createdAt: now,
    updatedAt: now,
    ...(outputBinding && {
      outputBinding,
      generationOperation: textOf(request.operation) || (snapshot?.operation ?? ''),
    }),
    ...(audioOutputBasis && { audioOutputBasis }),
  };
}
