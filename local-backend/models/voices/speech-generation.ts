// Speaks a text, or says a recording again in another voice, and brings the sound into its project. Whatever can be refused is
// refused before a worker starts.
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { isNonBlank, type JsonObject, listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import { readAudioGenerationBatch } from '../../../config/contracts/models/audio-generation-batch.ts';
import { isPresentAsset } from '../../../config/contracts/project-asset.ts';
import { isOnOtherServer, isSamePath } from '../../files/contained-path.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { adjustGeneratedWav, generatedSpeechPreview } from '../../media/recipes/speech-output.ts';
import { KeptOutputError } from '../../media/settlement/generated-output.ts';
import { isWave } from '../../media/wave-header.ts';
import { whileWanted } from '../../processes/while-wanted.ts';
import { resolveAdapterConditioning } from '../adapters/conditioning.ts';
import { type CosyVoiceCatalog, type SelectedVoice, selectCatalogVoice } from './cosyvoice-catalog.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import type { CosyVoiceRuntime } from './find-runtime.ts';
import type { CosyVoicePack, InstalledVoicePacks } from './installed-controls.ts';
import type { RvcVoiceConversionService } from './rvc-service.ts';
import {
  type CosyRequest,
  isTranscript,
  isVoicePack,
  readCosyRequest,
  readSpeechRequest,
  requireVoiceFile,
  requireWeightRequest,
  type SpeechRequest,
  usesVoiceWeight,
} from './speech-request.ts';
import {
  createSpeechSettlement,
  type OutputBasis,
  type SpeechGenerationOptions,
  WORK_FOLDER,
} from './speech-settlement.ts';
import type { SpeechWorker } from './speech-worker.ts';
import { buildInstruction } from './style-controls.ts';
import type { SpeechWorkerClient } from './worker-client.ts';

/** What the service does for whoever speaks. */
export interface SpeakingWorker {
  /**
   * When false, speech runs without a task, a turn or phases, and ends early only through `life`.
   */
  readonly isLocal: boolean;
  readonly origin: string;
  /**
   * Stops the work that has no cancel of its own: conversions by weight, and speech where
   * `isLocal` is false.
   */
  readonly life: AbortSignal;
  readonly activity: Pick<LocalInferenceActivity, 'run' | 'update'>;
  readonly settings: () => CosyVoiceSettings;
  readonly client: Pick<SpeechWorkerClient, 'speak'>;
  readonly worker: Pick<SpeechWorker, 'bindToTask'>;
  readonly rvcVoiceService: Pick<RvcVoiceConversionService, 'convert'>;
  startAndVerify(): Promise<unknown>;
  /**
   * `batch` is undefined for a plain preview and for a request without a batch mark. `signal` is
   * the one that a cancelled task aborts, and the same one goes into `work`.
   */
  speakInTurn<Result>(
    batch: { readonly key: string; readonly isLast: boolean } | undefined,
    signal: AbortSignal,
    work: () => Promise<Result>,
  ): Promise<Result>;
  discoverRuntime(): Promise<CosyVoiceRuntime | undefined>;
  readVoices(runtime: CosyVoiceRuntime | undefined): Promise<CosyVoiceCatalog>;
  installedVoicePacks(runtime: CosyVoiceRuntime | undefined): Promise<InstalledVoicePacks>;
}

/**
 * Passed from `speak` to `generate`, which takes the way of a preview when `captured` is missing
 * and settles the sound into the project otherwise.
 */
interface Spoken {
  readonly bytes: Buffer;
  readonly voiceMetadata: JsonObject;
  /** A preview has none. */
  readonly captured: OutputBasis | undefined;
}

/** All that is known of a request before its turn comes. */
interface ReadyRequest extends CosyRequest {
  /**
   * Empty when neither a recording nor a pack was given. `selectVoice` then goes by `voice`, which
   * may be undefined too.
   */
  readonly voicePath: string;
  /**
   * Set together with `pack`, since finding the pack needed it. For other requests `speak` looks
   * for the runtime itself, after the start.
   */
  readonly runtime: CosyVoiceRuntime | undefined;
  readonly pack: CosyVoicePack | undefined;
  /** The recording to be said again. */
  readonly sourcePath: string | undefined;
}

/**
 * Keeps the callback apart from what `prepare` finds out, as `generate` adds it just before the
 * request is spoken.
 */
interface AskingRequest extends ReadyRequest {
  /** To be called when the model is asked for the sound. */
  onAsked(): void;
}

const noMatter = () => {};
/**
 * One linked sound at most, in the role of a reference. `connectedRecording` has already refused
 * longer lists with an error of its own.
 */
const TAKES_RECORDING = { conditioning: [{ kind: 'audio', roles: ['reference'], maxItems: 1 }] } as const;
/**
 * In seconds, and itself too long: 29.9 passes, 30 is refused.
 */
const LONGEST_RECORDING = 30;
const TOO_LONG = {
  reference: 'COSYVOICE_REFERENCE_AUDIO_TOO_LONG:参考录音需要短于30秒。',
  source: 'COSYVOICE_CONVERSION_SOURCE_TOO_LONG:换声原音频需要短于30秒。',
};
const PACK_INVALID =
  'COSYVOICE_VOICE_PACK_INVALID:所选预编码音色包不兼容，请重新选择 CosyVoice2 音色包或参考录音；原选择已保留。';
const PACK_UNSUPPORTED =
  'COSYVOICE_VOICE_PACK_RUNTIME_UNSUPPORTED:当前配音服务尚未加载预编码音色支持；原音色包和选择已保留。';

/**
 * Binds the options and the service once and returns the single entry point, `generate`. The inner
 * functions keep no state between requests, so whatever belongs to one request travels in its
 * request object.
 */
export function createSpeechGeneration(options: SpeechGenerationOptions, speaking: SpeakingWorker) {
  const { projectRepository, fileStorage, mediaProbe } = options;
  const { activity, client, settings, life } = speaking;
  const { projectFolder, capture, settle, keepSpoken } = createSpeechSettlement(options);

  // A request is read, then either converted by a weight or prepared, spoken and adjusted. A
  // preview returns its sound directly. Anything else is settled against the canvas state that
  // `speak` captured before it asked the model.
  return async function generate(given: ModelAdapterRequest, onAsked = noMatter): Promise<JsonObject> {
    const request = readSpeechRequest(given, settings());
    // Has to come before `readCosyRequest` and `prepare`: they refuse a pitch and the extension
    // .pth, both of which are valid for a weight.
    if (usesVoiceWeight(request)) return convertByWeight(request, onAsked);
    const ready = await prepare(readCosyRequest(request));
    const { bytes, voiceMetadata, captured } = await speakAsTask({ ...ready, onAsked });
    const { preview, normalizeDialogueLoudness } = given;
    if (!captured || preview) {
      return { ...(await generatedSpeechPreview(bytes, request.adjustment, normalizeDialogueLoudness)) };
    }
    // `keepSpoken` ends by throwing, so a failed adjustment can't reach `settle`. The sound is
    // stored as the model gave it, and the error names the file.
    const adjusted = await adjustGeneratedWav(bytes, request.adjustment).catch((reason) =>
      keepSpoken(request.projectId, bytes, reason),
    );
    return settle(request, 'cosyvoice', { bytes: adjusted }, voiceMetadata, captured);
  };

  // Goes through a file in the work folder, not through bytes in an answer. That file is removed
  // at the end unless the error handed to the caller names it as the place of the kept sound.
  async function convertByWeight(request: SpeechRequest, onStart: () => void): Promise<JsonObject> {
    requireWeightRequest(request);
    const { projectId, given, input, sourceNodeId } = request;
    if (!isNonBlank(input.sourceAssetId)) throw new Error('RVC_SOURCE_ASSET_REQUIRED');
    const sourcePath = await soundOf(projectId, input.sourceAssetId);
    if (!sourcePath) throw new Error('RVC_SOURCE_AUDIO_UNAVAILABLE');
    const folder = await makeFolderIn(projectFolder(projectId), WORK_FOLDER);
    // The random name keeps two conversions in the same project from writing over one another.
    const outputPath = join(folder, `rvc-${randomUUID()}.wav`);
    // Taken before the conversion, so `settle` compares with the canvas as it was when the work
    // began. It stands outside the `try` because no output exists yet that would need removal.
    const captured = await capture(request);
    let isKept = false;
    try {
      // The defaults replace undefined alone, so a pitch of null would be passed on as it is.
      const { pitch = 0, speed = 1, voicePath, voiceIndexPath: indexPath } = input;
      const answer = await speaking.rvcVoiceService.convert({
        projectId,
        sourcePath,
        voicePath,
        indexPath,
        pitch,
        speed,
        outputPath,
        signal: life,
        onStart,
        task: { progressId: given.progressId, sourceNodeId },
      });
      const { modelApplied, voicePath: actualVoiceWeightPath } = answer.metadata;
      const bytes = await readFile(outputPath);
      // The service must report success, name the very file it was given and confirm that the
      // model was applied, and the content must be a WAVE. An answer that fails one of these isn't
      // settled, and its file is removed below.
      const isSound = answer.ok && isSamePath(answer.outputPath, outputPath) && modelApplied && isWave(bytes);
      if (!isSound) throw new Error('RVC_OUTPUT_INVALID');
      // "/weights/Deep.PTH" is shown as "Deep".
      const name = basename(textOf(voicePath)).replace(/\.pth$/i, '');
      const voiceMetadata = {
        selectedVoice: { kind: 'rvc', name, selection: 'explicit' } satisfies SelectedVoice,
        speed,
        pitch,
        emotion: 'neutral',
        voiceQuality: 'unknown',
        transformation: 'voice-change',
        sourceAssetId: input.sourceAssetId,
        actualVoiceWeightPath,
        modelApplied: true,
      };
      // The `await` matters: without it `finally` would delete the file while settling still runs,
      // and the `catch` would miss a failure.
      return await settle(request, 'rvc', { bytes, file: outputPath }, voiceMetadata, captured);
    } catch (error) {
      // A kept sound may lie elsewhere, for instance at the path of an already settled output. The
      // work file is spared only when the error points to it.
      isKept = error instanceof KeptOutputError && error.recoverableOutputPath === outputPath;
      throw error;
    } finally {
      // `force` lets this pass when the conversion failed before it wrote a file.
      if (!isKept) await rm(outputPath, { force: true });
    }
  }

  /** The file of a sound of the project. */
  async function soundOf(projectId: string, assetId: unknown): Promise<string | undefined> {
    // A blank id counts as no asset and isn't looked up. The callers turn the undefined result
    // into an error of their own.
    const asset = isNonBlank(assetId) ? await projectRepository.getAsset(projectId, assetId) : undefined;
    const isThere = isPresentAsset(asset) && asset.kind === 'audio' && asset.artifactPath;
    return isThere ? fileStorage.resolveAsset(projectId, asset.artifactPath!) : undefined;
  }

  // The cheap checks on the shape of the request come first, then those that probe files, then the
  // search for an installed pack. The result carries what was found, so `speak` needn't repeat it.
  async function prepare(request: CosyRequest): Promise<ReadyRequest> {
    const { projectId, input, isConversion } = request;
    // The two sources can't compete here, as `connectedRecording` throws when a linked recording
    // and a path are both given.
    const voicePath = (await connectedRecording(request)) ?? textOf(input.voicePath);
    requireVoiceFile(request, voicePath);
    // A card of somebody else's may name his server.
    if (isOnOtherServer(voicePath, [projectFolder(projectId)])) {
      throw new Error('COSYVOICE_REFERENCE_AUDIO_INVALID');
    }
    let sourcePath: string | undefined;
    if (isConversion) {
      // The source is named by an asset id of this project, not by a path, and must still be
      // present as audio.
      sourcePath = await soundOf(projectId, input.sourceAssetId);
      if (!sourcePath) throw new Error('COSYVOICE_CONVERSION_SOURCE_REQUIRED');
      await validateRecording(sourcePath, 'source');
    }
    const ready = { ...request, voicePath, sourcePath };
    // Without a path there is nothing to probe yet, because the catalogue that names the voice's
    // own recording is read after the start.
    if (!voicePath || !isVoicePack(voicePath)) {
      if (voicePath) await validateRecording(voicePath, 'reference');
      return { ...ready, runtime: undefined, pack: undefined };
    }
    const runtime = await speaking.discoverRuntime();
    const { voicePacks } = await speaking.installedVoicePacks(runtime);
    // Having the extension .pt isn't enough: the path must be that of an installed pack. Its id is
    // what `selectVoice` uses later.
    const pack = voicePacks.find(({ filePath }) => isSamePath(filePath, voicePath));
    if (!pack) throw new Error(PACK_INVALID);
    return { ...ready, runtime, pack };
  }

  /** A recording that is linked to the node, in place of one that is named by its path. */
  async function connectedRecording({ projectId, input }: CosyRequest): Promise<string | undefined> {
    const { conditioning } = input;
    // An empty list means that nothing is linked, and the path in the input may then be used.
    if (conditioning === undefined || (Array.isArray(conditioning) && conditioning.length === 0))
      return undefined;
    if (listOf(conditioning).length !== 1 || input.voicePath) {
      throw new Error('COSYVOICE_REFERENCE_SELECTION_INVALID');
    }
    const { input: resolved } = await resolveAdapterConditioning({
      adapter: TAKES_RECORDING,
      projectId,
      input: { conditioning },
      projectRepository,
      fileStorage: { resolveAsset: fileStorage.resolveAsset, hashFile: hashInBlocks },
    });
    return resolved.conditioning[0]?.path;
  }

  async function validateRecording(path: string, use: keyof typeof TOO_LONG): Promise<void> {
    // Refused before the probe, since a relative path would depend on the folder the process runs
    // in.
    if (!isAbsolute(path)) throw new Error('COSYVOICE_REFERENCE_AUDIO_INVALID');
    const { duration, mediaType, song } = await mediaProbe.probe(path);
    // A song with a picture of its cover is one as well.
    const isSound = (mediaType === 'audio' || song) && Number.isFinite(duration) && duration > 0;
    // Also reached for a duration of zero, NaN or infinity, so the comparison below works with a
    // real length.
    if (!isSound) throw new Error('COSYVOICE_REFERENCE_AUDIO_INVALID');
    if (duration >= LONGEST_RECORDING) throw new Error(TOO_LONG[use]);
  }

  // Gives local speech a task that can be cancelled, and a turn. `stop` links the two: the last
  // argument of `run` aborts it, which reaches both the waiting in `speakInTurn` and the work in
  // `speak`.
  async function speakAsTask(request: AskingRequest): Promise<Spoken> {
    const { given, projectId, sourceNodeId } = request;
    if (!speaking.isLocal) return speak(request, life);
    const stop = new AbortController();
    // A preview whose loudness is normalised still counts as part of its batch; a plain one is
    // spoken outside of it.
    const isPlainPreview = given.preview && !given.normalizeDialogueLoudness;
    const mark = isPlainPreview ? undefined : readAudioGenerationBatch(given.audioBatch);
    // Project "p1" with batch "b7" gives the key ["p1","b7"]. Encoded as JSON, two different pairs
    // of ids can't run together into the same key.
    const batch = mark && { key: JSON.stringify([projectId, mark.id]), isLast: mark.last };
    return activity.run(
      {
        projectId,
        progressId: given.progressId,
        sourceNodeId,
        kind: 'audio',
        label: '语音生成',
        route: 'loopback-http',
        endpoint: speaking.origin,
      },
      (taskId) => speaking.speakInTurn(batch, stop.signal, () => speak(request, stop.signal, taskId)),
      () => stop.abort(new Error('COSYVOICE_GENERATION_CANCELLED')),
    );
  }

  // Starts the worker, then checks the request against what the running service offers, and asks
  // for the sound last. `prepare` couldn't make these checks, since they need the catalogue that
  // is read here.
  async function speak(request: AskingRequest, signal: AbortSignal, taskId?: string): Promise<Spoken> {
    const { given, input, runtime, pack, voicePath, isConversion, speed, sourcePath } = request;
    // Without a task there is nowhere to report to, so this does nothing.
    const tellPhase = (phase: string) => {
      if (taskId) activity.update(taskId, { executionTelemetry: { phase, phaseStartedAt: Date.now() } });
    };
    const startedAt = performance.now();
    tellPhase('加载 CosyVoice 模型');
    // A start can't be taken back: whoever gives up leaves it to the release of the worker.
    await whileWanted(speaking.startAndVerify(), signal);
    const runtimePreparation = Math.round(performance.now() - startedAt);
    speaking.worker.bindToTask();
    tellPhase('CosyVoice 合成与解码');

    const catalog = await speaking.readVoices(runtime ?? (await speaking.discoverRuntime()));
    // What the catalogue reports outweighs the controls in the settings, which fill in when it
    // reports none.
    const capabilities = catalog.capabilities ?? settings().controls;
    if (isConversion && !catalog.referenceVoiceConversion)
      throw new Error('COSYVOICE_CONVERSION_UNAVAILABLE');
    const instruction = buildInstruction(input, capabilities, settings());
    const selected = selectVoice(request, catalog);
    // A catalogue voice can bring a pack of its own, which comes before the one that `prepare`
    // found.
    const selectedPack = selected.selectedVoice.voicePack ?? pack;
    // Compared with `true`, so a catalogue that says nothing about packs counts as one that can't
    // use them.
    if (selectedPack && catalog.voicePackAvailable !== true) throw new Error(PACK_UNSUPPORTED);
    // A voice from a pack is left out even in the mode "zeroshot", so the checks for a transcript
    // and a recording don't apply to it.
    const isCloned = selected.input.mode === 'zeroshot' && !selectedPack;
    // A recording given by path had its transcript checked in `requireVoiceFile`. This also covers
    // catalogue voices that are cloned from a recording.
    if (isCloned && !isConversion && !isTranscript(selected.input.prompt_text)) {
      throw new Error('COSYVOICE_REFERENCE_TEXT_REQUIRED');
    }
    // `prepare` has probed a recording that came with the request; one that the catalogue names is
    // probed here for the first time.
    if (isCloned && !voicePath) await validateRecording(textOf(selected.input.prompt_audio), 'reference');
    // An instruction is spoken in the voice of a prompt recording, so a voice that has none can't
    // follow it.
    if (instruction && !selected.input.prompt_audio)
      throw new Error('COSYVOICE_INSTRUCTION_REFERENCE_REQUIRED');

    // Stands after the wait for the turn and the start of the model, so edits made to the canvas
    // meanwhile are part of the basis. A preview isn't settled and needs none.
    const captured = given.preview ? undefined : await capture(request);
    // Called after the last check, so a refused request never reports that the model was asked.
    request.onAsked();
    const spokenAt = performance.now();
    // The order of the spreads counts: an instruction replaces the mode "zeroshot" with
    // "instruct2", while the prompt recording from `selected.input` stays. A conversion sends
    // neither text nor instruction.
    const bytes = isConversion
      ? await client.speak(
          '/v1/voice-conversion',
          { source_audio: sourcePath, prompt_audio: resolve(voicePath), speed },
          signal,
        )
      : await client.speak(
          '/v1/tts',
          {
            text: request.prompt,
            speed,
            ...selected.input,
            ...(instruction && { mode: 'instruct2', instruct: instruction }),
          },
          signal,
        );
    if (!isWave(bytes)) throw new Error('COSYVOICE_OUTPUT_INVALID');
    const { adjustment } = request;
    // The speed noted is the product of both stages: 1.5 from the model and 0.8 from the
    // adjustment give 1.2. An instruction without a named emotion is noted as "natural".
    const voiceMetadata = {
      selectedVoice: selected.selectedVoice,
      speed: speed * Number(adjustment.speed),
      pitch: adjustment.pitch,
      emotion: instruction ? textOf(input.emotion) || 'natural' : 'neutral',
      ...(instruction && { styleInstruction: instruction, method: 'inference_instruct2' }),
      voiceQuality: 'unknown',
      capabilities: { ...settings().capabilities, ...capabilities },
      ...(isConversion && { transformation: 'voice-change', sourceAssetId: input.sourceAssetId }),
      inferenceTimingsMs: {
        runtimePreparation,
        audioSynthesisDecode: Math.round(performance.now() - spokenAt),
      },
      ...(given.voiceAdjustment !== undefined && { voiceAdjustment: adjustment }),
    };
    return { bytes, voiceMetadata, captured };
  }
}

/**
 * A pack goes by its id, an empty path by the catalogue voice, and a recording becomes a cloned
 * voice with its transcript. The pack must be asked first, because its `voicePath` is filled as
 * well and would pass for a recording.
 */
function selectVoice({ pack, voicePath, voice, input }: ReadyRequest, catalog: CosyVoiceCatalog) {
  if (pack) return selectCatalogVoice(catalog, pack.id);
  if (!voicePath) return selectCatalogVoice(catalog, voice);
  // The extension stays in the name: "/voices/lin.wav" is shown as "lin.wav".
  const name = basename(voicePath);
  return {
    input: {
      mode: 'zeroshot',
      prompt_audio: resolve(voicePath),
      prompt_text: textOf(input.voiceText).trim(),
    } as JsonObject,
    selectedVoice: {
      kind: 'reference',
      name,
      selection: 'reference',
    } satisfies SelectedVoice as SelectedVoice,
  };
}
