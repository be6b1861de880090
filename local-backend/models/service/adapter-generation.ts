/*
 * Makes something with a local model: checks everything first, runs the worker in a folder of its own, and brings the result
 * onto the canvas once. Callers learn whether a worker was asked at all: only then could a second try do the work twice.
 */

import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { audioOutputBinding } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  audioVoiceAdjustment,
  hasAudioVoiceAdjustment,
} from '../../../config/contracts/media/voice-adjustment.ts';
import type { AdapterCompatibility } from '../../../config/contracts/models/adapter-compatibility.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { mediaControlInputIssue } from '../../../config/contracts/models/media-controls.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import {
  adjustGeneratedWav,
  assertSpeechPreview,
  generatedSpeechPreview,
  prepareReferenceWav,
} from '../../media/recipes/speech-output.ts';
import {
  type GeneratedKind,
  type GeneratedOutputRepository,
  type GeneratedOutputSettlement,
  KeptOutputError,
  mediaUrlOf,
  type RecoverableFailure,
  recoverableGeneratedOutputFailure,
} from '../../media/settlement/generated-output.ts';
import type { GeneratedOutputBasis } from '../../repositories/generations/generated-output-basis.ts';
import type { ModelAdapterRegistry } from '../adapters/adapter-registry.ts';
import type { AdapterResources } from '../adapters/adapter-resources.ts';
import { type ConditioningRequest, resolveAdapterConditioning } from '../adapters/conditioning.ts';
import { reviewedSpeechWorker } from '../adapters/reviewed-speech.ts';
import type { InferenceResponse } from '../workers/inference-protocol.ts';
import type { createControlDiscovery, createVoiceDiscovery, Invoke } from './capability-discovery.ts';
import {
  codeOf,
  readTarget,
  requireSameRecipe,
  requireSpeechRequest,
  requireTranscripts,
  resolveSeed,
  type SeedResolution,
  withSourcePicture,
  withVoiceDescription,
} from './generation-request.ts';
import { checkedAdapterOutputPath, createRunFolder, type RunFolder, removeRunFolder } from './run-folder.ts';
import {
  adapterFailureDiagnostic,
  type ModelAdapterFailureDiagnostic,
  projectGpuRuntimeEvidence,
  projectInferenceTimings,
} from './worker-reports.ts';

/** Voices of a speech runtime that is no adapter. */
export interface NativeSpeechService {
  prepare?(): Promise<unknown>;
  /** Fails for a program that its user hasn't read yet. */
  requireRead?(isConversion: boolean, read?: readonly unknown[]): Promise<void>;
  /** `onAsked` is called once a model is asked for a sound: only from then on may there be one. */
  generate?(request: ModelAdapterRequest, onAsked: () => void): Promise<JsonObject>;
}

/**
 * The outcome of asking whether a model can run. The promise resolves for refusals too: `ok` is
 * then false and `code` gives the reason, and `requireOk` turns that into an error that carries
 * the whole check as its `detail`.
 */
export interface ExecutabilityCheck extends JsonObject {
  ok: boolean;
  code?: string;
  model: Partial<ModelCatalogEntry> & { id: string };
  compatibility: Partial<Omit<AdapterCompatibility, 'runtimeVerified'>> & { runtimeVerified: boolean };
  message?: string;
  probe?: InferenceResponse;
  adapter?: AdapterManifest;
}

/**
 * With `runProbe` false the check leaves the probe out. `prepare` asks in that way first, and asks
 * for the probe only after its other checks have passed.
 */
type Check = (modelId: unknown, operation?: string, runProbe?: boolean) => Promise<ExecutabilityCheck>;

export interface GenerationPorts {
  readonly resources: AdapterResources;
  readonly projectRepository: GeneratedOutputRepository & ConditioningRequest['projectRepository'];
  readonly fileStorage: Pick<ProjectFileStorage, 'roots' | 'resolveAsset'>;
  readonly nativeAudio?: NativeSpeechService;
}

export interface AdapterGenerationContext extends GenerationPorts {
  readonly invoke: Invoke;
  readonly requireRead: ModelAdapterRegistry['requireRead'];
  /** The program ends only after such work. */
  counted<Result>(work: Promise<Result>): Promise<Result>;
  readonly checkExecutable: Check;
  readonly preflight: (
    ...check: Parameters<Check>
  ) => Promise<Pick<ExecutabilityCheck, 'ok' | 'code' | 'model' | 'compatibility'>>;
  readonly describeVoices: ReturnType<typeof createVoiceDiscovery>;
  readonly describeControls: ReturnType<typeof createControlDiscovery>;
  readonly settlement: GeneratedOutputSettlement;
}

/** Everything that is settled before a worker is asked. */
interface PreparedGeneration {
  readonly request: ModelAdapterRequest;
  readonly projectId: string;
  readonly sourceNodeId: string;
  readonly operation: string;
  readonly model: ExecutabilityCheck['model'];
  readonly familyId: string;
  readonly kind: string;
  readonly adapter: AdapterManifest;
  readonly input: JsonObject;
  readonly provenance: JsonObject[];
  /**
   * What the model declares about seeds. It stays undefined for sound, where `prepare` reads a
   * voice declaration instead.
   */
  readonly seed: Parameters<typeof resolveSeed>[1];
  readonly outputBinding: 'replace-source' | 'derive' | undefined;
  /**
   * The project state that the result is settled against. Undefined for a preview, which returns
   * before settlement.
   */
  readonly basis: GeneratedOutputBasis | undefined;
}

/**
 * These ids have no adapter manifest here: `generate` sends them to `speakNatively`, past
 * `prepare` and `run`.
 */
const NATIVE_MODELS = ['local:cosyvoice', 'local:rvc'];
const DIAGNOSTICS = ['.quillion', 'runtime-diagnostics'];
/**
 * Compared only after the worker has answered. A result of another kind fails there, but
 * `made.output` is set by then, so `run` can still keep the file.
 */
const SETTLED_KINDS = ['image', 'video', 'audio', '3d'];

/**
 * Binds the ports once and returns the single function `generate`. The other functions share no
 * state between requests: what belongs to one request travels as arguments, and its dispatched
 * flag lives in that call.
 */
export function createAdapterGeneration(context: AdapterGenerationContext) {
  const { resources, projectRepository, fileStorage, settlement, nativeAudio } = context;
  const projectFolder = (projectId: string) => fileStorage.roots(projectId).project;

  /** A note for people who look for a fault. It must not become one. */
  async function note(projectId: string, name: string, record: JsonObject): Promise<void> {
    await makeFolderIn(projectFolder(projectId), ...DIAGNOSTICS)
      .then((folder) => atomicJson(join(folder, name), { ...record, recordedAt: new Date().toISOString() }))
      .catch(() => {});
  }

  const noteFailure = (projectId: string, failure: ModelAdapterFailureDiagnostic) =>
    note(projectId, 'model-adapter-last-failure.json', failure);

  // Refusals before dispatch are returned as an answer with `submitted: false`, while errors after
  // it are thrown. A caller must therefore handle both forms. For example,
  // `model_adapter_source_node_missing` comes back as a value, but
  // `model_adapter_generation_failed` rejects.
  return async function generate(request: ModelAdapterRequest): Promise<JsonObject> {
    let isDispatched = false;
    const dispatch = () => {
      isDispatched = true;
    };
    try {
      const target = readTarget(request);
      const adjustment = audioVoiceAdjustment(request.voiceAdjustment);
      if (!target.isValid) throw new Error('model_adapter_generation_request_invalid');
      if (NATIVE_MODELS.includes(target.modelId)) {
        // The `await` is needed: without it a rejection would leave this `try` unseen, and a
        // refusal before dispatch would reach the caller as an error. The same holds for `run`
        // below.
        return await context.counted(speakNatively(request, target, dispatch));
      }
      // Preparing isn't counted as work that the program waits for; only `run` is, from the making
      // of its folder to the removal of it.
      const prepared = await prepare(request, target);
      return await context.counted(run(prepared, adjustment, dispatch));
    } catch (error) {
      if (isDispatched) throw error;
      const { message } = error as Error;
      const { values } = failureOf(error);
      return {
        ...{ ok: false, submitted: false, code: codeOf(error), message },
        ...(Object.keys(values).length > 0 && { values }),
        modelId: textOf(request.modelId),
        backend: 'model-adapter',
      };
    }
  };

  async function speakNatively(
    request: ModelAdapterRequest,
    { modelId, operation }: ReturnType<typeof readTarget>,
    dispatch: () => void,
  ): Promise<JsonObject> {
    assertSpeechPreview(request);
    // Both parts are needed, and the ending is compared in lower case: `voice-change` with
    // `singer.PTH` is a conversion, with `singer.wav` it isn't. The answer also decides which
    // program the user must have read.
    const isConversion =
      operation === 'voice-change' &&
      textOf(objectOf(request.input).voicePath).toLowerCase().endsWith('.pth');
    if (modelId === 'local:rvc' && !isConversion) throw new Error('RVC_VOICE_CHANGE_REQUIRED');
    if (!nativeAudio?.generate) throw new Error('COSYVOICE_AUTHORITY_UNAVAILABLE');
    // Stands before `generate`, so an unread program is refused while nothing is dispatched yet,
    // and the caller gets `submitted: false`.
    await nativeAudio.requireRead?.(isConversion, request.readCode);
    try {
      return await nativeAudio.generate(request, dispatch);
    } catch (error) {
      // A failure that still names a usable output becomes a receipt that rules out a second
      // generation. Other failures go on to `generate` unchanged.
      const kept = recoverableGeneratedOutputFailure(error);
      if (!kept) throw error;
      return { ...receiptOf(kept), backend: 'native-tts', modelId };
    }
  }

  // Goes from cheap to costly: the check without a probe, the declared abilities, the project and
  // its basis, the conditioning files, and a probe last. Nothing here calls `dispatch`, so a
  // failure at any step is reported as not submitted.
  async function prepare(
    request: ModelAdapterRequest,
    { projectId, sourceNodeId, modelId, operation }: ReturnType<typeof readTarget>,
  ): Promise<PreparedGeneration> {
    const check = requireOk(await context.checkExecutable(modelId, operation, false), modelId);
    const { compatibility } = check;
    const model = check.model as PreparedGeneration['model'] & { filePath: string };
    // The type leaves `adapter` optional because a refused check may have none. This line relies
    // on a passed check naming one.
    const adapter = check.adapter!;
    context.requireRead(adapter, request.readCode);
    const isSound = adapter.kind === 'audio';
    const { preview, voiceAdjustment, normalizeDialogueLoudness, canvasId } = request;
    // Compares with undefined, not with truth: `normalizeDialogueLoudness: false` sent to an image
    // adapter is refused just as `true` is.
    const asksForVoice = [preview, voiceAdjustment, normalizeDialogueLoudness].some(
      (each) => each !== undefined,
    );
    if (asksForVoice && !isSound) throw new Error('AUDIO_VOICE_OPERATION_REQUIRES_AUDIO');
    let input = objectOf(request.input);
    const described = { id: model.id, filePath: model.filePath, format: model.format };
    // Keeps this step from asking a worker for a declaration that is merely missing. The
    // declaration may then be undefined, which is why the voice branch falls back to an empty one.
    const asDeclared = { discoverMissing: false };
    let needsTranscripts = false;
    let seed: PreparedGeneration['seed'];
    if (isSound) {
      const { declaration } = await context.describeVoices(described, adapter, asDeclared);
      requireSpeechRequest(request, input, declaration ?? {});
      needsTranscripts = declaration?.referenceTextRequired === true;
    } else {
      const { declaration } = await context.describeControls(described, adapter, asDeclared);
      const issue = mediaControlInputIssue(input, declaration, { operation });
      if (issue) throw new Error(`MEDIA_CONTROL_UNSUPPORTED:${issue}`);
      seed = declaration?.seed;
    }

    const { document, revision } = await projectRepository.openProject(projectId, {
      ...(canvasId && { canvasId }),
    });
    const source = document.nodes.find(({ id }) => id === sourceNodeId);
    // An empty id means that the request has no source node. An id that is given must be on the
    // opened canvas.
    if (sourceNodeId !== '' && !source) throw new Error('model_adapter_source_node_missing');
    const binding = request.outputBinding;
    // Only a `generate` that doesn't ask for `derive` is held to the recipe on the source node; an
    // absent binding is checked as well.
    if (isSound && operation === 'generate' && binding !== 'derive') requireSameRecipe(request, source);
    const outputBinding = isSound ? audioOutputBinding(operation, binding) : undefined;
    // Captured before conditioning and the worker take their time, so settlement can relate the
    // result to the project as the caller knew it. The caller's revision wins: with
    // `expectedRevision` 7 and a project at 9, the basis is asked for 7. The narrower,
    // source-scoped form applies only to sound that replaces an existing source; the
    // `replace-source` that a film gets at the end doesn't lead to it.
    const basis = preview
      ? undefined
      : await settlement.capture(
          ...([projectId, request.expectedRevision ?? revision, sourceNodeId, canvasId] as const),
          outputBinding === 'replace-source' && sourceNodeId !== ''
            ? {
                sourceScoped: true,
                allowLayoutChanges: true,
                sourceNodeIds: request.audioTextSourceNodeIds ?? [],
                sourceAssetIds: listOf(input.conditioning).map((item) => textOf(objectOf(item).assetId)),
              }
            : undefined,
        );

    const { contract } = resources.qwen();
    if (isSound && compatibility.familyId === contract.tasks.voice_design.family) {
      input = withVoiceDescription(input, contract);
    }
    // Must come before the conditioning is resolved, so that the added source picture is resolved
    // along with the rest of the input.
    if (adapter.kind === 'image' && operation === 'edit') input = withSourcePicture(input, adapter, source);
    const resolved = await resolveAdapterConditioning({
      adapter,
      projectId,
      input,
      projectRepository,
      fileStorage: {
        resolveAsset: fileStorage.resolveAsset,
        // Others are served meanwhile: a film may take seconds.
        hashFile: hashInBlocks,
      },
    });
    const recordings = resolved.input.conditioning.filter(
      ({ kind, role }) => kind === 'audio' && role === 'reference',
    );
    requireTranscripts(input, recordings, needsTranscripts);
    // Workers outside the reviewed speech ones are probed now. The probe comes last, so a request
    // that fails an earlier check doesn't cost one.
    if (!reviewedSpeechWorker(adapter, resources)) {
      const probed = requireOk(await context.preflight(modelId, operation, true), modelId);
      // Time has passed since the first check. If another adapter or another file now answers for
      // this model id, what was validated above no longer describes what would run.
      const isSame =
        probed.compatibility.adapterId === adapter.id && probed.model.filePath === model.filePath;
      if (!isSame) throw new Error('model_adapter_changed_before_generation');
    }
    return {
      request,
      projectId,
      sourceNodeId,
      operation,
      model,
      adapter,
      seed,
      // A film belongs into its shot.
      outputBinding: adapter.kind === 'video' && operation === 'generate' ? 'replace-source' : outputBinding,
      basis,
      familyId: String(compatibility.familyId),
      kind: String(compatibility.kind),
      input: resolved.input,
      provenance: resolved.provenance,
    };
  }

  // Owns the run folder from its making to its removal. Errors from `produce` are either passed on
  // or, when a checked result exists, turned into a receipt that is returned normally.
  async function run(
    prepared: PreparedGeneration,
    adjustment: JsonObject,
    dispatch: () => void,
  ): Promise<JsonObject> {
    // One id ties the run together: it names the folder, goes to the worker, and becomes part of
    // the asset, the node and the diagnostic notes.
    const requestId = randomUUID();
    const folder = await createRunFolder(projectFolder(prepared.projectId), requestId);
    const { projectId, adapter, familyId, model, operation } = prepared;
    const facts = { adapterId: adapter.id, familyId, modelId: model.id, generationRequestId: requestId };
    /** A result that was checked and isn't in the project yet. */
    const made: { output?: string } = {};
    // Decides about the folder in `finally`. It turns true only when the kept output still lies
    // inside, since removing the folder would then delete the result that the receipt points to.
    let isRetained = false;
    try {
      // Awaited so that `catch` sees the failure and `finally` doesn't remove the folder while the
      // worker is still writing into it.
      return await produce(prepared, adjustment, { requestId, folder, facts, made, dispatch });
    } catch (error) {
      const kept = keptOutput(error, folder, made.output);
      if (!kept) throw error;
      isRetained = kept.isInFolder;
      const receipt = receiptOf(kept.failure);
      const { errorCode: code, recoverableOutputPath, status, retryGeneration } = receipt;
      await noteFailure(projectId, {
        code,
        requestId,
        adapterId: adapter.id,
        operation,
        recoverableOutputPath,
        status,
        retryGeneration,
      });
      return { ...receipt, backend: 'model-adapter', ...facts };
    } finally {
      if (!isRetained) await removeRunFolder(folder);
    }
  }

  interface Production {
    readonly requestId: string;
    readonly folder: RunFolder;
    readonly facts: JsonObject;
    /**
     * Shared and changed on purpose: `produce` writes the latest checked path here, and `run`
     * reads it after `produce` has thrown and its own variables are gone.
     */
    readonly made: { output?: string };
    dispatch(): void;
  }

  async function produce(
    prepared: PreparedGeneration,
    adjustment: JsonObject,
    { requestId, folder, facts, made, dispatch }: Production,
  ): Promise<JsonObject> {
    const { request, projectId, sourceNodeId, operation, adapter, familyId, model, kind } = prepared;
    const { preview, normalizeDialogueLoudness, progressId, agentRequestId, audioBatch, canvasId } = request;
    // Conversion runs before `dispatch`, so a recording that can't be read is still reported as
    // not submitted.
    await convertRecordings(prepared, folder);
    // The effective seed replaces the one in the input, and the whole resolution goes into the
    // provenance and the answer. Without a resolution the input stays as it was.
    const seedResolution = resolveSeed(prepared.input, prepared.seed);
    const input = { ...prepared.input, ...(seedResolution && { seed: seedResolution.seed.effective }) };
    // Marked before the call and not after it: once `invoke` has started, a failure can't prove
    // that the worker did nothing.
    dispatch();
    // A preview without loudness normalization goes to the worker without `audioBatch`; other
    // requests pass it on.
    const isPlainPreview = preview && !normalizeDialogueLoudness;
    const answer = await context.invoke(
      adapter,
      operation,
      {
        requestId,
        projectId,
        input,
        outputDirectory: folder.path,
        model: { id: model.id, path: model.filePath, format: model.format, family: familyId },
      },
      { progressId, sourceNodeId, agentRequestId, ...(!isPlainPreview && { audioBatch }) },
    );
    // A missing answer and one without `ok` are treated alike. The reason is folded to one line
    // and cut at 1200 characters, so `out of\n  memory` ends the message as `: out of memory`; an
    // empty reason adds no colon.
    if (!answer?.ok) {
      const failure = adapterFailureDiagnostic(answer ?? {});
      const record = { ...failure, requestId, adapterId: adapter.id, operation };
      await noteFailure(projectId, record);
      const reason = failure.reason.replace(/\s+/g, ' ').slice(0, 1200);
      const message = `model_adapter_generation_failed:${failure.code}${reason && `: ${reason}`}`;
      throw Object.assign(new Error(message), { detail: record });
    }
    // Only the first reported output is used; further ones go with the folder.
    const reported = objectOf(listOf(answer.outputs)[0]).path;
    if (typeof reported !== 'string') throw new Error('model_adapter_output_missing');
    let output = checkedAdapterOutputPath(folder, reported);
    // Leaves before `made.output` is set and before settlement: a preview changes no project, and
    // a failure here keeps no file. `run` waits for the result before it removes the folder.
    if (preview) return generatedSpeechPreview(output, adjustment, normalizeDialogueLoudness) as never;
    // From here on a failure no longer loses the result, because `run` can offer this path as
    // recoverable.
    made.output = output;
    if (hasAudioVoiceAdjustment(request.voiceAdjustment)) {
      const adjusted = join(folder.path, 'voice-adjusted.wav');
      // The adjusted sound goes into a second file, and `wx` refuses to write over one that is
      // already there. If adjusting fails, `made.output` still names the unadjusted result.
      await writeFile(adjusted, await adjustGeneratedWav(output, adjustment), { flag: 'wx' });
      output = adjusted;
      made.output = output;
    }
    if (!SETTLED_KINDS.includes(kind)) throw new Error('model_adapter_output_kind_unsupported');
    const reports = reportsOf(answer.metadata, seedResolution);
    if (reports.inferenceTimingsMs) {
      await note(projectId, 'model-adapter-last-timings.json', {
        requestId,
        adapterId: adapter.id,
        modelId: model.id,
        inferenceTimingsMs: reports.inferenceTimingsMs,
      });
    }
    const plainId = requestId.replaceAll('-', '');
    // The only step that brings the result into the project. File name, asset and node all derive
    // from the request id, so results of different runs don't share names.
    const settled = await settlement.settle({
      projectId,
      canvasId,
      basis: prepared.basis,
      sourceNodeId,
      sourcePath: output,
      kind: kind as GeneratedKind,
      operation,
      outputBinding: prepared.outputBinding,
      forceCopy: true,
      outputName: `generated-${familyId}-${requestId}`,
      assetId: `asset:model_adapter_${plainId}`,
      nodeId: `model_adapter_${plainId}`,
      position: request.position,
      provenance: {
        source: 'model-adapter',
        ...facts,
        conditioning: prepared.provenance,
        ...(sourceNodeId && { sourceNodeId }),
        ...reports,
      },
    });
    const mediaUrl = mediaUrlOf(projectId, settled.assetId);
    return { ...settled, backend: 'model-adapter', ...facts, ...reports, mediaUrl };
  }
}

/** Recordings in the one form that the model reads. */
async function convertRecordings({ adapter, input }: PreparedGeneration, { path }: RunFolder): Promise<void> {
  // Does nothing unless the adapter declares a WAV audio input.
  const isNeeded = adapter.conditioning.some(
    ({ kind, inputFormat }) => kind === 'audio' && inputFormat === 'wav',
  );
  if (!isNeeded) return;
  // The number counts all conditioning items, not just recordings: with a picture at 0 and a
  // recording at 1, the file is `reference-1.wav`. The new path is set on the item itself, which
  // is how it reaches the worker through the prepared input.
  for (const [index, item] of listOf(input.conditioning).map(objectOf).entries()) {
    if (item.kind !== 'audio' || item.role !== 'reference') continue;
    item.inputWavPath = join(path, `reference-${index}.wav`);
    await prepareReferenceWav(textOf(item.path), textOf(item.inputWavPath));
  }
}

/**
 * Leaves out what the worker didn't report instead of adding undefined fields, as the same object
 * is spread into the stored provenance and into the answer.
 */
function reportsOf(metadata: unknown, seedResolution: SeedResolution | undefined) {
  const runtimeEvidence = projectGpuRuntimeEvidence(metadata);
  const inferenceTimingsMs = projectInferenceTimings(metadata);
  return {
    ...(seedResolution && { seedResolution }),
    ...(runtimeEvidence && { runtimeEvidence }),
    ...(inferenceTimingsMs && { inferenceTimingsMs }),
  };
}

/** A result that exists is never thrown away because something after it failed. */
function keptOutput(error: unknown, folder: RunFolder, output: string | undefined) {
  // An error that already carries a recoverable output comes first: that file is kept apart from
  // the run folder, so the folder may go.
  const exported = recoverableGeneratedOutputFailure(error);
  if (exported) return { failure: exported, isInFolder: false };
  if (output === undefined) return undefined;
  try {
    // Checked again, since the failure may have come after the file changed or vanished. If the
    // check fails, nothing is offered and the first error goes on to the caller.
    const path = checkedAdapterOutputPath(folder, output);
    return {
      failure: recoverableGeneratedOutputFailure(new KeptOutputError(error, path))!,
      isInFolder: true,
    };
  } catch {
    return undefined;
  }
}

/**
 * The fixed fields come after the spread, so they win over fields of the same name in the failure.
 */
const receiptOf = (failure: RecoverableFailure) => ({
  ...failure,
  status: 'recoverable-output' as const,
  retryGeneration: false as const,
});

/**
 * A refused check with code `X` for model `painter` throws `X:painter`. The result type is kept,
 * so callers go on with the same object.
 */
function requireOk<Result extends { ok?: unknown; code?: unknown }>(check: Result, modelId: string): Result {
  if (check.ok) return check;
  throw Object.assign(new Error(`${check.code}:${modelId}`), { detail: check });
}
