// One generation on its way to ComfyUI. The record is on disk before the prompt leaves, so that nothing is submitted twice and
// nothing submitted is lost; only ComfyUI's own refusal proves that it has taken nothing.
import { randomUUID } from 'node:crypto';
import { type ComfyRunReceipt, validComfyPromptId } from '../../../config/contracts/comfy/comfy-run.ts';
import { modelNodeFailureCode } from '../../../config/contracts/comfy/model-node-failure.ts';
import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import { failureOf, isFailure, messageOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ComfyEndpoint } from '../../comfy/comfy-endpoint.ts';
import type { WebRuntimeService } from '../../comfy/web-runtime-service.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import type { createAudioSource } from './outputs/audio-source.ts';
import { noteRunHere } from './ran-here.ts';
import type { RunActivity } from './run-activity.ts';
import { type createComfyRunEndpoints, identityBlock, type PromptRefusal } from './run-endpoints.ts';
import type { createRunLeases, LeaseOptions, RunLease } from './run-leases.ts';
import type { createRunPreparation, PreparedComfyRun } from './run-preparation.ts';
import type { createRunRefresh } from './run-refresh.ts';
import type { ComfyRunRepository } from './run-repository.ts';
import { refusedOutputsOf } from './run-results.ts';
import { createComfyRunTelemetry, type ProgressSocket, type RunTelemetry } from './run-telemetry.ts';

type Refresh = ReturnType<typeof createRunRefresh>;

/**
 * What a submission shares with the service. The collectors, leases and activity are the service's
 * own objects, not copies: what is entered here is ended by the service's release and dispose.
 */
export interface SubmissionHost extends Pick<Refresh, 'refresh' | 'accept'> {
  runRepository: ComfyRunRepository;
  audioSource: Pick<ReturnType<typeof createAudioSource>, 'validate'>;
  runtimeService: Pick<WebRuntimeService, 'observeOutput'>;
  inferenceActivity: LocalInferenceActivity;
  preparation: ReturnType<typeof createRunPreparation>;
  endpoints: ReturnType<typeof createComfyRunEndpoints>;
  leases: ReturnType<typeof createRunLeases>;
  activity: RunActivity;
  collectors: Map<string, RunTelemetry>;
  findOwnComfy?(): Promise<unknown>;
  webSocketFactory?: (address: string) => ProgressSocket;
  publish(projectId: string, kind: string, payload: JsonObject): unknown;
  project(run: ComfyRunReceipt): void;
  release(run: Pick<ComfyRunReceipt, 'runId' | 'failure'>, failed: boolean): Promise<void>;
  assertOpen(): void;
}

/**
 * In characters; longer error messages are cut in the answers.
 */
const MAX_MESSAGE = 2000;

export function createRunSubmission(host: SubmissionHost) {
  const { runRepository, runtimeService, inferenceActivity, audioSource, preparation } = host;
  const { endpoints, leases, activity, collectors, publish, project, release, assertOpen } = host;
  const { refresh, accept } = host;

  // Compiles the request, finds the endpoint, takes the lease and hands over to prepareAndSubmit.
  // The failures handled on the way become answers with ok false instead of exceptions. The caller
  // chooses the run id, so it is known before any record exists.
  async function queueRun(value: JsonObject, runId: string): Promise<JsonObject> {
    let request: CompiledRequest;
    let endpoint: ComfyEndpoint;
    let projectId: string;
    try {
      request = await preparation.compileProduct(value);
      projectId = projectIdFrom(request);
      // Comes before the endpoint is resolved, as a ComfyUI found now may change where the
      // settings lead.
      await host.findOwnComfy?.();
      endpoint = endpoints.resolveProductEndpoint(request);
      if (request.audioPreview === 'sound-effect' && endpoint.mode !== 'local-comfyui') {
        throw new Error('AUDIO_SOUND_EFFECT_LOCAL_COMFY_REQUIRED');
      }
    } catch (error) {
      // No collector or lease exists yet, so there is nothing to release.
      return preparationFailure(error, value);
    }
    // Empty until the prompt is prepared. prepareAndSubmit fills this same map, and persist reads
    // it to tell progress by the class of a node.
    const nodeClasses = new Map<string, string>();
    let countedSince: number | undefined;
    const collector: RunTelemetry = createComfyRunTelemetry({
      runId,
      projectId,
      endpoint,
      socketFactory: host.webSocketFactory,
      async persist(telemetry) {
        const { progress, phaseStartedAt } = activity.progress(telemetry, nodeClasses);
        // After a model has been loaded for minutes, whoever watches asks only now and then.
        if (progress && phaseStartedAt !== countedSince) {
          // An event goes out only when the start of the phase changes: starts of 100, 100 and 250
          // give two events. The telemetry itself is written each time.
          countedSince = phaseStartedAt;
          const { promptId } = telemetry;
          publish(projectId, 'comfy.run.status', { runId, promptId, status: 'running', progress });
        }
        await runRepository.writeTelemetry(projectId, runId, telemetry);
      },
    });
    // From here on each failure has to go through release, which closes the collector and removes
    // it.
    collectors.set(runId, collector);
    collector.mark('ensure_start');
    // Only local runs reserve a turn. It is waited for inside the try below, so a failure there is
    // answered like a failed start, and it is given back once the submission is over.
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
        // The lease may not have been obtained, but the collector is registered already and has to
        // be closed.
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
      // The await matters: without it the finally block would give back the turn while the prompt
      // is still being prepared.
      return await prepareAndSubmit(request, { runId, endpoint, lease, collector, nodeClasses });
    } finally {
      dispatch?.release();
    }
  }

  // The variable run divides the failures. While it is unset nothing has been sent, and the lease
  // can be released; once it is set, only an explicit refusal permits that.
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
      // No record has been written at this point, so releasing the run is enough.
      if (issues.length > 0) {
        await release({ runId }, false);
        return { ok: false, error: 'comfy_preflight_failed', issues, modelStatus };
      }
      collector.observeRuntimeOutput(runtimeService.observeOutput, prompt);
      // The same id opens the progress socket and goes with the prompt; ComfyUI uses it to address
      // its messages to this connection.
      const clientId = randomUUID();
      // Progress is worth having, not worth waiting for.
      void collector.connect(clientId).catch(() => {});
      assertOpen();
      // Done before the record is created, so a failure here still counts as one of preparation
      // and leaves no run behind.
      await audioSource.validate(request, { projectId: prepared.projectId, runId }, prepared.audio);
      run = await runRepository.create(
        prepared.projectId,
        receiptOf(request, prepared, { runId, endpoint, lease, clientId }),
      );
      if (!request.forPhone) noteRunHere(prepared.agreedTo);
      collector.mark('run_created');
      collector.mark('submit_start');
      // A failure from here on, in accept as well as in submit, finds the record in place and is
      // treated as a lost answer unless it carries preflight issues.
      const { promptId, ...told } = await submit(run, endpoint);
      const accepted = await accept(run, promptId, told);
      project(accepted);
      publish(run.projectId, 'comfy.run.queued', { runId, promptId, workflowId: run.workflowId });
      return { ok: true, ...accepted };
    } catch (error) {
      // Only a refusal by ComfyUI carries these issues. Without them a timeout or a broken
      // connection says nothing about whether the prompt was taken.
      const { preflightIssues } = error as Partial<PromptRefusal>;
      if (run && !preflightIssues) return afterLostAnswer(run);
      await release({ runId }, false);
      if (!preflightIssues) return preparationFailure(error, request);
      // The record of a refused prompt is removed, except for a clip, whose record stays.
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
    // An answer without a valid id does not prove a refusal. The error carries no issues, so the
    // run is kept and looked for.
    if (!validComfyPromptId(promptId)) throw new Error('comfy_prompt_id_missing');
    // ComfyUI can accept a prompt and still report errors for some of its outputs; these are
    // passed on with the accepted run.
    const refusedOutputs = refusedOutputsOf(errors);
    return { promptId, ...(refusedOutputs.length > 0 && { refusedOutputs }) };
  }

  /** ComfyUI may have taken the prompt: the run stays, and is looked for. */
  async function afterLostAnswer({ projectId, runId }: ComfyRunReceipt): Promise<JsonObject> {
    const stored = await runRepository.get(projectId, runId);
    // If ComfyUI cannot be asked either, the stored record is the answer. It is still ok, since
    // the run may be under way.
    const run = await refresh(stored).catch(() => stored);
    project(run);
    return { ok: true, ...run };
  }

  return queueRun;
}

/**
 * The root is enforced only if the product has chosen a runtime. The memory setting is passed on
 * even when false, and left out only when undefined, so that a deliberate false is not lost.
 */
export function productOptions(request: CompiledRequest): LeaseOptions {
  const { runtimeSelection, disablePinnedMemoryOnWindowsRocm } = request.productExecution?.snapshot ?? {};
  return {
    ...(runtimeSelection ? { enforceRoot: true, product: request } : {}),
    ...(disablePinnedMemoryOnWindowsRocm !== undefined && { disablePinnedMemoryOnWindowsRocm }),
  };
}

interface QueuedRun {
  runId: string;
  endpoint: ComfyEndpoint;
  /**
   * Undefined when taking the lease gave none; then no runtime is recorded.
   */
  lease: RunLease | undefined;
  collector: RunTelemetry;
  nodeClasses: Map<string, string>;
}

/** The models of one agent's work are freed before another's begins; those of clips stay for the next one. */
function executionOwnerOf(request: JsonObject, projectId: string): string | null {
  // An agent's request id comes first; a clip without one falls under the common owner clips. A
  // request with neither, or with an owner longer than 256 characters, gets null.
  const owner = textOf(request.agentRequestId) || (request.clipTaskId ? 'clips' : '');
  if (owner.trim() === '' || owner.length > 256) return null;
  const { productId = request.workflowId } = objectOf(request.productSelection);
  // As a JSON array the three parts cannot run into each other, whatever characters they contain.
  return JSON.stringify([projectId, owner, productId]);
}

function preparationFailure(error: unknown, request: JsonObject): JsonObject {
  const message = messageOf(error).slice(0, MAX_MESSAGE);
  const found = modelNodeFailureCode(error);
  const isSourceKept = request.outputBinding !== 'replace-source';
  // A message that looks like a code, such as comfy_run_service_disposed, becomes the code itself;
  // one like Disk full gives the general code. Both apply only if no more specific model node
  // failure was found and the request does not replace its source.
  const own = /^[a-z][a-z0-9_]*$/.test(message) ? message : 'COMFY_GENERATION_PREPARATION_FAILED';
  const fallback = isSourceKept ? own : 'GENERATED_OUTPUT_BASIS_PREPARATION_FAILED';
  const code = found === 'MODEL_NODE_PREPARATION_FAILED' ? fallback : found;
  const refused = { ok: false, submitted: false, error: 'comfy_generation_preparation_failed' };
  return { ...refused, code, message, ...valuesOf(error) };
}

/** What the sentence for people says beside the reason. */
const valuesOf = (error: unknown) => (isFailure(error) ? { values: error.values } : {});

/**
 * Builds the record that is stored before the prompt is sent. Fields that are absent or empty are
 * left out instead of being stored as blanks, and the status stays unknown until ComfyUI has
 * answered.
 */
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
  // Copies a field only if it holds text; list below does the same for arrays, though an empty
  // array is kept.
  const text = (name: keyof ComfyRunReceipt) =>
    isNonEmptyText(request[name]) ? { [name]: request[name] } : {};
  const list = (name: keyof ComfyRunReceipt) =>
    Array.isArray(request[name]) ? { [name]: request[name] } : {};
  // The folder is recorded only if the product chose its runtime or the lease is a managed one.
  // For an external ComfyUI without such a choice no folder is named.
  const ownsRoot = Boolean(snapshot?.runtimeSelection) || lease?.ownership === 'managed';
  const now = Date.now();
  // These two are taken out because they are added at the end under conditions of their own; the
  // other audio fields go in as they are.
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
