// Recognises speech with a Whisper model of the user's, by a program of its own for each recording.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { callerText, failure, finding } from '../../../config/contracts/failure.ts';
import {
  isDigest,
  isNonEmptyText,
  isObject,
  type JsonObject,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import { smallTextOf } from '../../files/path-facts.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';
import { createVideoSubtitleRemovalRuntime, type SubtitleRemoval } from './films/subtitle-removal.ts';
import { createPythonFinder, missingPython } from './find-python.ts';
import { createModelDigests } from './model-digests.ts';
import {
  GENERAL_RECOGNISER,
  MAX_TRANSCRIPT_BYTES,
  type RecognitionJob,
  type RecognitionTelemetry,
  type RecognizedTranscript,
  TRANSCRIPT_FILE,
} from './recognition.ts';
import { type RunWorker, runWorker } from './run-worker.ts';
import { transcriptSrt } from './transcript.ts';
import { findModel, findWorker, type WorkerFolders } from './worker-folders.ts';

/**
 * Holds for the moment it was resolved: `transcribe` asks for a new one each time, since files may
 * change between two jobs.
 */
export interface WhisperRuntime {
  executable: string;
  worker: string;
  model: string;
  settings: WhisperSettings;
}

/**
 * `sha256` is in lower case and has passed `isDigest`; `threads` is handed on as it was
 * configured.
 */
interface WhisperSettings {
  model: { fileName: string; sha256: string };
  threads?: unknown;
}

export interface WhisperOptions extends WorkerFolders {
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
  /** In place of that file's section. */
  readonly config?: unknown;
  readonly execute?: RunWorker;
}

export type VideoSubtitleRuntime = ReturnType<typeof createVideoSubtitleRuntime>;

const TIMEOUT_MS = 15 * 60_000;
/**
 * Given to the worker call as `maxBytes`. The transcript comes by a file instead and has a limit
 * of its own.
 */
const MAX_OUTPUT_BYTES = 1024 ** 2;
const MAX_CAUSE = 2000;
/**
 * Also taken when the configuration says 0.
 */
const USUAL_THREADS = 4;
export const LISTENING_CATEGORY = 'speech-recognition';
export const LISTENING_MODULES = ['whisper'] as const;

/**
 * One set of model digests and one Python finder serve all calls of a runtime, while the settings
 * and paths are asked for again on each call.
 */
export function createVideoSubtitleRuntime(options: WhisperOptions = {}) {
  const { configRoot, config, execute = runWorker } = options;
  const proveModel = createModelDigests();
  const findPython = createPythonFinder(options);
  let remover: ReturnType<typeof createVideoSubtitleRemovalRuntime> | undefined;

  // A `config` from the options wins over the file's section. Anything that isn't an object counts
  // as empty and ends in the same failure as a wrong engine.
  function readSettings(): WhisperSettings {
    const given = config ?? mediaToolsSection('subtitles', configRoot);
    const { engine, model, threads } = isObject(given) ? given : ({} as JsonObject);
    const isSound = engine === 'whisper' && isObject(model) && isNonEmptyText(model.fileName);
    // `String` keeps a missing digest from throwing here: it becomes the text "undefined" and is
    // left to the check below.
    const sha256 = isSound && String(model.sha256).toLowerCase();
    if (!isSound || !isDigest(sha256)) throw failure('whisper_configuration_invalid');
    return { model: { fileName: model.fileName as string, sha256 }, threads };
  }

  // The order decides which failure is told when several things are wrong: worker, model, Python,
  // then the content of the weights. The digest comes last, so it is not asked for while something
  // else is missing.
  async function resolveRuntime(): Promise<WhisperRuntime> {
    const settings = readSettings();
    const { fileName, sha256 } = settings.model;
    const worker = findWorker('video-subtitles/transcribe.py', options);
    // Whisper's own cache folder is looked at after the model folders of the application and of
    // ComfyUI, but before what was fetched for the user.
    const model = findModel(
      { variable: 'FABRIO_SUBTITLE_MODEL', category: LISTENING_CATEGORY, fileName },
      options,
      [join(homedir(), '.cache', 'whisper', fileName)],
    );
    if (!worker) throw failure('whisper_missing');
    const text = callerText(finding('whisper_missing'));
    // Its offer brings a Python as well, where none fits.
    if (!model) throw failure('whisper_model_missing', { text });
    const modules = LISTENING_MODULES;
    const executable = await findPython({ variable: 'FABRIO_SUBTITLE_PYTHON', modules });
    if (!executable) throw missingPython(modules, { configRoot, text });
    // Any answer but "proven" ends here, so the worker is not started with weights that differ
    // from the configured digest.
    if ((await proveModel(model, sha256)) !== 'proven') {
      throw failure('whisper_model_mismatch');
    }
    return { executable, worker, model, settings };
  }

  // Made at first need and then kept. `config` and `execute` are held back because they belong to
  // speech recognition; only the folders are shared.
  function burnedRemover() {
    const { config: _, execute: __, ...folders } = options;
    remover ??= createVideoSubtitleRemovalRuntime(folders);
    return remover;
  }

  return Object.freeze({
    resolveRuntime,

    /** Of subtitles that stand in the picture itself. */
    removeBurned: (removal: SubtitleRemoval): Promise<JsonObject> => burnedRemover().removeBurned(removal),

    /** Fails as that would begin. */
    resolveRemoval: (): Promise<unknown> => burnedRemover().resolveRuntime(),

    /** By which its transcripts are told from those of other weights. */
    recogniser: () => ({ engine: GENERAL_RECOGNISER, sha256: readSettings().model.sha256 }),

    // The worker writes its transcript to a file in `workDir`, which is read once the process has
    // ended. The name of that file is fixed, so jobs that run at once need folders of their own.
    async transcribe(job: RecognitionJob): Promise<RecognizedTranscript> {
      const { audio, workDir, duration, signal } = job;
      const { language } = audioTranscriptionSettings({ language: job.language ?? 'zh' });
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      const tell = (patch: RecognitionTelemetry) => {
        try {
          job.onExecutionTelemetry?.(patch);
        } catch {
          // The words matter more than the news of them.
        }
      };
      tell({ phase: '检查语音识别环境' });
      const { executable, worker, model, settings } = await resolveRuntime();
      tell({ phase: '启动语音识别进程' });
      const output = join(workDir, TRANSCRIPT_FILE);
      const files = ['--model', model, '--audio', audio, '--output', output];
      const threads = String(settings.threads || USUAL_THREADS);
      // `-I` keeps Python from the user's environment variables and site packages, `-B` from
      // writing bytecode files, and `-X utf8` makes text UTF-8 whatever the locale is.
      await execute({
        command: executable,
        args: [
          ...['-I', '-B', '-X', 'utf8', worker],
          ...[...files, '--language', language, '--threads', threads],
        ],
        signal,
        timeout: TIMEOUT_MS,
        maxBytes: MAX_OUTPUT_BYTES,
        // A process that could not be spawned has no pid to report.
        onStart({ pid }) {
          if (pid !== undefined) job.onWorker?.(pid);
          tell({ accelerator: 'cpu', phase: '语音识别中' });
        },
        // Only the end of the worker's words is kept, because a Python traceback names the error
        // last.
        failed: (words) => failure('whisper_failed', {}, { cause: words.slice(-MAX_CAUSE) }),
      });
      // The job may be cancelled just as the process ends; a finished transcript is then not
      // handed out either.
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      tell({ accelerator: 'cpu', phase: '读取语音识别结果' });
      const text = smallTextOf(output, MAX_TRANSCRIPT_BYTES);
      if (text === undefined) throw failure('whisper_answer_invalid');
      const transcript: JsonObject = JSON.parse(text);
      // "en" replaces the language in the answer; "English" or an empty text doesn't match the
      // pattern and adds nothing.
      const heard = textOf(transcript.language);
      return {
        ...transcriptSrt(transcript, duration),
        ...(/^[a-z]{2,3}$/.test(heard) && { language: heard }),
        modelSha256: settings.model.sha256,
        engine: GENERAL_RECOGNISER,
      };
    },
  });
}
