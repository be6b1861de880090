// Chooses the recogniser for a recording and has it listen: one that ships, one of the user's, or the general one.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import {
  type AsrModel,
  type AudioTranscriptionSettings,
  audioTranscriptionRoute,
  audioTranscriptionSettings,
  bundledAsrModels,
  decoderLanguage,
} from '../../../../config/contracts/media/audio-transcription.ts';
import { isFile, smallTextOf } from '../../../files/path-facts.ts';
import { fileIdentity } from '../../../files/verified-files.ts';
import { localInferenceActivity } from '../../../inference/local-inference.ts';
import { createSerialWork } from '../../../processes/serial-work.ts';
import { featureModelDirectory } from '../../../runtime/application-resources.ts';
import { createModelDigests } from '../model-digests.ts';
import {
  GENERAL_RECOGNISER,
  MAX_TRANSCRIPT_BYTES,
  type Recogniser,
  type RecognitionJob,
  type RecognizedTranscript,
  TRANSCRIPT_FILE,
} from '../recognition.ts';
import { transcriptSrt } from '../transcript.ts';
import type { VideoSubtitleRuntime, WhisperRuntime } from '../whisper-subtitles.ts';
import { createIndexedAsrModels, type GetModelIndex, type ModelFileIndex } from './custom-models.ts';
import { createRecognitionWorker } from './recognition-worker.ts';

export interface BundledTranscriberOptions {
  readonly resourceRoot: string;
  readonly workerRoot: string;
  /** The general recogniser. */
  readonly legacy: VideoSubtitleRuntime;
  readonly getModelIndex?: GetModelIndex;
  /** In milliseconds: how long a loaded model waits for more, and how long one recording may take. */
  readonly waits?: Parameters<typeof createRecognitionWorker>[0];
}

/**
 * Taken from the factory itself, so a method added to the returned object belongs to the type at
 * once.
 */
export type AudioTranscriber = ReturnType<typeof createBundledAudioTranscriber>;

const RUNTIME = 'asr-windows-x64';

/**
 * The general recogniser may carry no more than its engine and digest. This has to be asked before
 * files, loader or label are read from a model.
 */
const isLoadable = (model: Recogniser): model is AsrModel => model.engine !== GENERAL_RECOGNISER;

export function createBundledAudioTranscriber(options: BundledTranscriberOptions) {
  const { resourceRoot, workerRoot, legacy } = options;
  // Looked up once, when the transcriber is made: a runtime folder that appears later is not
  // noticed by this one. Runtime and Python are chosen as a pair from the same layout.
  const isInstalled = existsSync(join(resourceRoot, RUNTIME));
  const [runtimeRoot, python] = isInstalled
    ? [join(resourceRoot, RUNTIME), join(resourceRoot, 'python', 'python.exe')]
    : [join(resourceRoot, 'resources', RUNTIME), join(resourceRoot, 'resources', 'app-python', 'python.exe')];
  const script = join(workerRoot, 'audio-transcription', 'recognize.py');
  const custom = createIndexedAsrModels(options.getModelIndex);
  const proveModel = createModelDigests();
  // One worker and one queue serve all recordings, so at most one of them uses the worker at a
  // time.
  const worker = createRecognitionWorker(options.waits);
  const inTurn = createSerialWork();

  // Shipped models are looked up first, so a user's model can't take the place of one with the
  // same engine name. The language only matters for the user's own, which may not support it.
  async function modelFor(settings?: AudioTranscriptionSettings): Promise<Recogniser> {
    const engine = audioTranscriptionRoute(settings);
    if (engine === 'whisper') return legacy.recogniser();
    const { language } = audioTranscriptionSettings(settings);
    const model = bundledAsrModels.get(engine) ?? (await custom.resolve(engine, language));
    if (!model) throw new Error('AUDIO_TRANSCRIPTION_RECOGNIZER_UNSUPPORTED');
    return model;
  }

  /** All files of a model come from one place. */
  function weightsRootOf({ files, weightsRoot }: AsrModel & { weightsRoot?: string }): string {
    // A model that brings its own folder keeps it. Otherwise the feature folder counts only when
    // it holds every file: with one of three missing, all three are taken from the runtime folder.
    if (weightsRoot) return weightsRoot;
    const own = featureModelDirectory('speech-recognition');
    const isComplete = own && Object.keys(files).every((file) => existsSync(join(own, file)));
    return isComplete ? own : runtimeRoot;
  }

  async function recognize(job: RecognitionJob, model: AsrModel): Promise<RecognizedTranscript> {
    const { audio, workDir, settings, duration, signal, onExecutionTelemetry: tell } = job;
    const { engine, label, loader, inputs, files, sha256 } = model;
    const weightsRoot = weightsRootOf(model);
    // The identities of the files go into the worker's key below, so weights replaced on disk call
    // for a new worker instead of the one that loaded the old ones.
    const states = Object.keys(files).map((file) => fileIdentity(join(weightsRoot, file)));
    const launch = JSON.stringify({ engine, loader, inputs, weightsRoot, sha256 });
    // The key stands for engine, folder and file states; the same key lets a loaded worker go on.
    // Python runs isolated from the user's environment and packages, and its output is not held
    // back in a buffer.
    const { isReady, child } = await worker.ready(JSON.stringify([engine, weightsRoot, states]), {
      command: python,
      args: ['-I', '-B', '-u', script, runtimeRoot, launch],
    });
    localInferenceActivity.bindObserverProcess(child.process);
    // Node leaves the process id undefined when a program could not be started.
    if (child.process.pid !== undefined) job.onWorker?.(child.process.pid);
    // A ready worker is announced as listening straight away; a fresh one as loading, until
    // onReady tells of listening.
    tell?.({ phase: `${isReady ? '语音识别' : '加载识别模型'} · ${label}` });
    const output = join(workDir, TRANSCRIPT_FILE);
    await worker.listen(
      { audio, output, decoderLanguage: decoderLanguage(audioTranscriptionSettings(settings)) },
      { signal, onReady: () => tell?.({ phase: `语音识别 · ${label}` }) },
    );
    const text = smallTextOf(output, MAX_TRANSCRIPT_BYTES);
    if (text === undefined) throw new Error('AUDIO_TRANSCRIPTION_OUTPUT_INVALID');
    const transcript = objectOf(JSON.parse(text));
    // The result must name the engine and weights that were asked for, so a transcript of another
    // model in the same folder is not taken for this one.
    if (transcript.engine !== engine || transcript.modelSha256 !== sha256) {
      throw new Error('AUDIO_TRANSCRIPTION_RESULT_IDENTITY_INVALID');
    }
    const { timingsMs } = transcript;
    // A backend that mentions Vulkan, CUDA or GPU in any case counts as the graphics card,
    // anything else as the processor. Timings are passed on only if the worker gave some.
    tell?.({
      phase: '读取语音识别结果',
      accelerator: /vulkan|cuda|gpu/i.test(textOf(transcript.backend)) ? 'gpu' : 'cpu',
      ...(timingsMs !== undefined && { timingsMs }),
    });
    // Later members win: what transcriptSrt derives from the transcript and the duration replaces
    // fields of the same name from the worker.
    return { ...transcript, engine, modelSha256: sha256, ...transcriptSrt(transcript, duration) };
  }

  return Object.freeze({
    modelFor,
    recognizers: (index?: ModelFileIndex) => custom.options(index),

    /** Whether the model can listen now; to be asked before anything says that it does. */
    async resolveRuntime(
      settings?: AudioTranscriptionSettings,
      selected?: Recogniser,
    ): Promise<WhisperRuntime | undefined> {
      const model = selected ?? (await modelFor(settings));
      // For the general recogniser the answer is its runtime. For the others undefined means
      // ready, since every obstacle throws.
      if (!isLoadable(model)) return legacy.resolveRuntime();
      if (!isFile(script) || !isFile(python)) throw failure('speech_program_missing');
      const weightsRoot = weightsRootOf(model);
      for (const [file, sha256] of Object.entries(model.files)) {
        // Files are proven one after another, and the first that fails ends the check. A file
        // already proven in its present state is not read again.
        const proof = await proveModel(join(weightsRoot, file), sha256);
        if (proof === 'different') {
          throw failure('speech_model_damaged', { file });
        }
        if (proof === 'changed') throw failure('speech_model_changed_meanwhile');
      }
      return undefined;
    },

    transcribe: (job: RecognitionJob): Promise<RecognizedTranscript> =>
      inTurn(
        async () => {
          // Chosen only when the turn comes, unless the job brings its model. The general
          // recogniser leaves before the try, so the shared worker is neither stopped nor set to
          // rest for it.
          const model = job.model ?? (await modelFor(job.settings));
          if (!isLoadable(model)) return legacy.transcribe(job);
          try {
            return await recognize(job, model);
          } catch (error) {
            // After a failure or a cancellation the worker may still be busy with the old
            // recording. Stopping it within the turn makes the next job start with a fresh one.
            await worker.stop();
            throw error;
          } finally {
            // Comes after success and failure alike, and lets the idle time begin after which a
            // loaded model is given up.
            worker.rest();
          }
        },
        job.signal,
        () => new Error('MEDIA_TRANSFORM_CANCELLED'),
      ),

    dispose: () => worker.stop(),
  });
}
