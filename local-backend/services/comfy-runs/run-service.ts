// Generations on ComfyUI: how they are ordered, watched, cancelled and found again.
import { randomUUID } from 'node:crypto';
import {
  awaitsItsNode,
  type ComfyRunReceipt,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type { OneRun, RunListing, RunWait } from '../../../config/contracts/comfy/run-requests.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { longMediaTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { COMFY_MANAGED_ORIGIN, COMFY_MANAGED_PORT } from '../../comfy/comfy-access.ts';
import type { ComfyEndpoint } from '../../comfy/comfy-endpoint.ts';
import type { WebRuntimeService } from '../../comfy/web-runtime-service.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { readProcessIdentity } from '../../processes/process-identity.ts';
import { createClipSubmissions } from './clip-submissions.ts';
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
import { type ConnectionPort, createComfyRunEndpoints } from './run-endpoints.ts';
import { createRunLeases, portOf } from './run-leases.ts';
import { createComfyRunObserver, type ObserverOptions, waitForComfyRun } from './run-observer.ts';
import { createRunPreparation, type PreparationCollaborators } from './run-preparation.ts';
import { createRunRefresh } from './run-refresh.ts';
import type { ComfyRunRepository } from './run-repository.ts';
import { historyTimes, withComfyRunFailure } from './run-results.ts';
import {
  createComfyRunRuntimeSelection,
  type RuntimeSelectionCollaborators,
} from './run-runtime-selection.ts';
import { createRunSubmission, productOptions } from './run-submission.ts';
import { newTelemetry, type ProgressSocket, type RunTelemetry } from './run-telemetry.ts';

/**
 * The object is handed on whole to several factories, which is why it extends their collaborator
 * types: a new need in one of them shows up here as a type error.
 */
export interface RunServiceCollaborators
  extends RuntimeSelectionCollaborators,
    ImageSourceCollaborators,
    Pick<StagingCollaborators, 'fileStorage' | 'prepareVideoAnnotationMask'>,
    Pick<
      PreparationCollaborators,
      | 'projectRepository'
      | 'workflowCatalog'
      | 'frozenPolicy'
      | 'productExecutionService'
      | 'soundEffectModel'
      | 'readModelFiles'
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

const SHORTEST_WAIT_MS = 1000;
/**
 * One limit shared by all the refreshes of observeActivities, so many silent runs take no longer
 * than one.
 */
const ACTIVITY_MS = 1500;
/**
 * The stages that recordPerformanceMilestone accepts; other names are ignored.
 */
const MILESTONES = ['promotion_start', 'promotion_complete'];

/** A caller may shorten a wait, never lengthen it. */
export function comfyWaitTimeoutMs(requested: unknown, environment = process.env): number {
  // Undefined and null become NaN and so give the longest wait. With a longest wait of 60000, 200
  // becomes 1000, 5000 stays and 90000 becomes 60000. The upper limit is applied last, so it also
  // wins over the shortest wait.
  const longest = longMediaTimeoutMs(environment);
  const given = Number(requested ?? Number.NaN);
  return Number.isFinite(given) ? Math.min(longest, Math.max(SHORTEST_WAIT_MS, given)) : longest;
}

/**
 * Wires the parts around one set of leases, collectors and shown activities. The parts need each
 * other in a circle, so some callbacks name constants that are declared further down. That works
 * only because they are called after this function has got past those declarations; calling one
 * during construction would throw.
 */
export function createComfyRunService(collaborators: RunServiceCollaborators) {
  const { runRepository, runtimeService, eventBus, inferenceActivity, fetchImpl = fetch } = collaborators;
  const { projectRepository } = collaborators;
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
  // By run id. The submission puts a collector in when a run is queued, and release takes it out.
  const collectors = new Map<string, RunTelemetry>();
  let isDisposed = false;

  const activity = createRunActivity(inferenceActivity, ({ projectId, runId }) =>
    control.cancel({ projectId, runId, allowGlobalInterrupt: true }),
  );
  const publish = (projectId: string, kind: string, payload: JsonObject) =>
    eventBus.publish(projectId, kind, payload);
  const observer = createComfyRunObserver({
    ...collaborators.observerOptions,
    // Wrapped in a function because refresh does not exist yet at this point; passing it directly
    // would throw.
    refresh: (run, signal) => refresh(run, { signal, isLight: true }),
    onObservationLost: ({ runId }) => activity.lose(runId),
  });

  // Brings the watching and the shown task in line with a run's state. A finished run is no longer
  // watched; an unfinished one is watched only while this service holds a lease for it.
  function project(run: ComfyRunReceipt): void {
    // A run without an endpoint goes on as if it were local; only a known other mode is left out.
    if (run.endpoint && run.endpoint.mode !== 'local-comfyui') return;
    // Once disposed, an unfinished run must not be watched again, as the observer has been shut
    // down.
    if (isDisposed && !isTerminalRun(run)) {
      activity.abandon(run.runId);
      return;
    }
    if (isTerminalRun(run)) observer.forget(run.runId);
    else if (leases.has(run.runId)) observer.watch(run);
    activity.show(run, collectors.get(run.runId)?.snapshot());
  }

  // Ends all that this service keeps for a run: the watching, the lease and the collector. The
  // submission also calls it for runs that never got a lease, with nothing but their id.
  async function release(run: Pick<ComfyRunReceipt, 'runId' | 'failure'>, failed: boolean): Promise<void> {
    const { runId, failure } = run;
    observer.forget(runId);
    try {
      await leases.release(runId, { failed, failure });
    } finally {
      const collector = collectors.get(runId);
      // Removed before the wait for closing, so that a second release meanwhile finds no collector
      // and does not close it again. The finally block sees to this even when giving back the
      // lease fails.
      collectors.delete(runId);
      await collector?.close();
    }
  }

  // What is not named here is kept as readings, which dispose needs.
  const { refresh, accept, giveUp, ...readings } = createRunRefresh({
    runRepository,
    endpoints,
    leases,
    publish,
    release,
    // A refresh that reports a run has heard from it, so this is noted before its state is shown.
    // Calls of project from elsewhere rest on stored records and do not count as hearing.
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
    // Takes a lease for a run already on record and tries a second time in two cases: the port
    // belongs to another process although a start was allowed, or the ComfyUI there is external
    // but has this run's prompt. Any other failure goes to the caller.
    const endpoint = endpoints.runEndpoint(run);
    const options = selection.savedRuntimeOptions(run);
    try {
      await leases.take(id, endpoint, { ...options, allowStart, isHasty });
    } catch (error) {
      const { code } = failureOf(error);
      const isTaken = allowStart && code === 'PORT_OWNED_EXTERNALLY';
      // ComfyUI is asked about the prompt only after this one failure and only if the run has a
      // prompt id, so the other failures cost no request.
      const isForsaken =
        code === 'COMFY_MODEL_RUNTIME_EXTERNAL' &&
        run.promptId !== undefined &&
        (await endpoints.ownsPrompt(endpoint, run.promptId));
      if (!isTaken && !isForsaken) throw error;
      // The second try never starts anything. With a taken port the saved root is still enforced;
      // for a ComfyUI that knows the prompt the options are left out, since its ownership of the
      // prompt stands in for the root.
      await leases.take(id, endpoint, { ...(!isForsaken && options), allowStart: false, isHasty });
    }
  }

  // To be called again after long waits, as dispose may have run in between.
  const assertOpen = () => {
    if (isDisposed) throw new Error('comfy_run_service_disposed');
  };
  const queueRun = createRunSubmission({
    ...collaborators,
    preparation,
    endpoints,
    leases,
    activity,
    collectors,
    refresh,
    accept,
    publish,
    project,
    release,
    assertOpen,
  });
  const queueClip = createClipSubmissions(runRepository, queueRun);

  // A failing refresh yields the stored run, so one unreachable ComfyUI does not spoil a whole
  // list. Finished runs are not asked about again.
  async function refreshed(run: ComfyRunReceipt): Promise<ComfyRunReceipt> {
    return withComfyRunFailure(isTerminalRun(run) ? run : await refresh(run).catch(() => run));
  }

  /** Of other projects, or left in the list by a server that was killed: nobody else may ever ask for them. */
  async function otherShownRuns(known: ReadonlySet<string>): Promise<ComfyRunReceipt[]> {
    const others = activity.shown().filter(({ runId }) => !known.has(runId));
    const found = await Promise.all(
      others.map(({ projectId, runId }) =>
        runRepository.get(projectId, runId).catch((error) => {
          // Only a missing record removes the task. After any other error it stays shown, and the
          // run is merely left out of this round.
          if (failureOf(error).code === 'comfy_run_not_found') activity.drop(runId);
        }),
      ),
    );
    return found.filter((run) => run !== undefined);
  }

  return Object.freeze({
    setOrigin: endpoints.setOrigin,
    origin: endpoints.origin,
    cancel: control.cancel,
    recover: control.recover,

    // A clip goes through its own queue, which gets queueRun to submit with; any other request
    // gets a fresh run id here.
    async queue(request: JsonObject): Promise<JsonObject> {
      return request.clipTaskId === undefined ? queueRun(request, randomUUID()) : queueClip(request);
    },

    /** Starts nothing. */
    async preflight(given: JsonObject): Promise<JsonObject> {
      const request = await preparation.compileProduct(given, { materializeSeeds: false });
      await collaborators.findOwnComfy?.();
      const endpoint = endpoints.resolveProductEndpoint(request);
      const projectId = projectIdFrom(request);
      // An id of its own keeps this short lease apart from those of runs, so that releasing it
      // ends no run's hold.
      const id = `preflight:${randomUUID()}`;
      try {
        // Being forbidden to start is the expected answer when ComfyUI is not running, and leads
        // to the static check. Any other error ends the preflight.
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
        // Reached on every way out, also when no lease was obtained.
        await leases.release(id);
      }
    },

    // Unlike in list, a failing refresh reaches the caller here.
    async status(request: OneRun): Promise<ComfyRunReceipt> {
      const run = await runRepository.get(projectIdFrom(request), request.runId);
      return withComfyRunFailure(await refresh(run));
    },

    /** Never starts ComfyUI: a run that nobody can tell of keeps its last state. */
    async list(request: RunListing) {
      const projectId = projectIdFrom(request);
      if (request.awaited) {
        const awaited = await Promise.all((await runRepository.listAwaited(projectId)).map(refreshed));
        // Filtered once more because the refresh may just have moved a run out of the awaited
        // state.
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
        // Passed as a function, since the value may change during the wait.
        isDisposed: () => isDisposed,
        onObservationLost: ({ runId }) => activity.lose(runId),
      });
      // The mark is removed only if the caller says that the outcome is told by this answer;
      // otherwise it stays for a later one.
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
      // The stored state is shown first, so the list does not depend on an answer from ComfyUI.
      // Only unfinished local runs are then asked about, and one that gives none in time is marked
      // as lost.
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
      // A start is allowed only for a local endpoint on the managed port; at another port ComfyUI
      // must already be running.
      const allowStart = endpoint.mode === 'local-comfyui' && portOf(endpoint) === COMFY_MANAGED_PORT;
      try {
        await hold(id, run, { allowStart });
        assertOpen();
        // The await keeps the lease until the work is done; without it the finally block would
        // release ComfyUI at once.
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
        // A run without stored telemetry gets a new record, with the times that its history still
        // tells.
        const telemetry = (await runRepository.readTelemetry(projectId, runId)) ?? {
          ...newTelemetry(runId, projectId, run.promptId),
          historyTimes: historyTimes(run.history),
        };
        // The first time noted for a stage stands; a repeated call changes nothing.
        if (telemetry.milestones[stage] !== undefined) return;
        telemetry.milestones[stage] = Date.now();
        await runRepository.writeTelemetry(projectId, runId, telemetry);
      } catch {}
    },

    async dispose(): Promise<void> {
      // Set before anything is awaited, so that work still under way is stopped by assertOpen and
      // project watches nothing anew. The repository is disposed last because collectors write
      // their telemetry through it.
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
  // The rest is a new object, so the run passed in keeps its graphs.
  const { executionSnapshot: _graph, history: _history, productExecutionSnapshot: _product, ...rest } = run;
  return rest;
}
