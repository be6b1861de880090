// Says a recording again in the voice of a trained weight, with the RVC runtime that the user has. Each conversion is a process
// of its own, which reads a file with what is asked of it.
import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync, statSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import {
  isFiniteNumber,
  isWholeNumber,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { isPlaylistFile } from '../../assets/probe-report.ts';
import { isInside, isOnOtherServer, isSamePath } from '../../files/contained-path.ts';
import { isFile, realPathOf, stampOf } from '../../files/path-facts.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { pairedVoiceIndex } from '../../media/voices/voice-files.ts';
import { isWaveFile } from '../../media/wave-header.ts';
import { type CaptureOptions, runCaptured } from '../../processes/captured-run.ts';
import { createKeptAnswers } from '../../processes/kept-answers.ts';
import { binaryFileName } from '../../processes/media-binaries.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';
import { placeOfProgram } from '../../processes/search-path.ts';
import { configuredPackageDirectories, namesIn } from '../../runtime/interpreters/package-folders.ts';
import type { IsKnown } from './found-programs.ts';
import { absolute, discoverRvcRuntime, type RvcRuntime } from './rvc-runtime.ts';

export interface RvcServiceOptions {
  /** Where the application's own workers lie. */
  readonly workerRoot: string;
  /**
   * bindProcess is handed on as a bare function, so it has to work without its object.
   */
  readonly activity: Pick<LocalInferenceActivity, 'run' | 'bindProcess'>;
  getModelRoots?(): Promise<readonly string[]>;
  getVoiceRoots?(): Promise<readonly string[]>;
  /**
   * Searched before the folders of models and voices, and without asking isKnown.
   */
  readonly runtimeRoot?: string | undefined;
  readonly isKnown: IsKnown;
  readonly env?: NodeJS.ProcessEnv;
}

/**
 * The values are of unknown type because convert itself checks them; a caller may pass on what it
 * was sent.
 */
export interface RvcConversion {
  readonly sourcePath: unknown;
  /**
   * Goes before modelPath, which counts only when this is missing or empty.
   */
  readonly voicePath?: unknown;
  readonly modelPath?: unknown;
  /**
   * One that is named here must be usable, or the conversion is refused. Without it, the index
   * that belongs to the weight is looked for.
   */
  readonly indexPath?: unknown;
  /** In semitones. */
  readonly pitch?: unknown;
  readonly speed?: unknown;
  /**
   * Must end in .wav and must not exist yet. Without it the result gets a random name in the
   * system's temporary folder.
   */
  readonly outputPath?: string;
  readonly projectId?: string;
  readonly signal?: AbortSignal;
  /** Called when all is well, and the conversion begins. */
  readonly onStart?: () => void;
  /** What else is known of the task. */
  readonly task?: JsonObject;
}

export interface RvcConversionResult {
  readonly ok: true;
  readonly outputPath: string;
  readonly sampleRate: number;
  readonly seconds: number;
  readonly backend: 'rvc';
  readonly metadata: {
    readonly voicePath: string;
    /**
     * Empty when the conversion went without an index.
     */
    readonly indexPath: string;
    readonly pitch: number;
    readonly speed: number;
    /**
     * Passed on as the worker reported it, unchecked.
     */
    readonly device: unknown;
    readonly modelApplied: true;
  };
}

export interface RvcAvailability {
  readonly available: boolean;
  readonly code?: string;
  readonly capabilities: JsonObject;
  /**
   * False together with available when the runtime is still unread: it was found, but no process
   * has checked it.
   */
  readonly runtimeVerified: boolean;
  /**
   * False in each answer, since inspect never converts a sound.
   */
  readonly inferenceVerified: false;
}

export type RvcVoiceConversionService = ReturnType<typeof createRvcVoiceConversionService>;

/**
 * The same limits stand as plain numbers in convert, which does the refusing. Whoever changes them
 * here must change them there.
 */
const CAPABILITIES = Object.freeze({
  pitch: { minimum: -24, maximum: 24, unit: 'semitone' },
  speed: { minimum: 0.5, maximum: 2 },
  modelApplied: true,
});
const SOUNDS = ['.wav', '.mp3', '.flac', '.m4a', '.ogg'];
const CONVERSION_MS = 30 * 60_000;
const CHECK_MS = 30_000;
const DESCRIBE_MS = 10_000;
const MAX_OUTPUT = 8 * 1024 ** 2;
const SHOWN_CHARACTERS = 3000;
const MAX_PACKAGES = 512;
const MAX_DESCRIPTIONS = 32;
const LOWEST_RATE = 8000;
const FFMPEG = binaryFileName('ffmpeg');

/** What the worker says of the runtime, when that is not good enough to be kept. */
class UnverifiedRuntime extends Error {
  readonly receipt: JsonObject;

  constructor(receipt: JsonObject) {
    super('RVC_DEPENDENCIES_UNAVAILABLE');
    this.receipt = receipt;
  }
}

/**
 * Both inspect and convert begin with resolveRuntime, so a change of folders counts from the next
 * call on. What inspect learns from the worker is kept under keys made of file stamps; convert
 * doesn't use these answers and starts its own process through ask.
 */
export function createRvcVoiceConversionService(options: RvcServiceOptions) {
  const { activity, env = process.env } = options;
  const worker = join(options.workerRoot, 'rvc_voice_worker.py');
  const checks = createKeptAnswers(1);
  const descriptions = createKeptAnswers(MAX_DESCRIPTIONS);

  async function resolveRuntime(): Promise<RvcRuntime & { roots: readonly string[] }> {
    const [models = [], voices = []] = await Promise.all([
      options.getModelRoots?.(),
      options.getVoiceRoots?.(),
    ]);
    const named = [options.runtimeRoot, env.FABRIO_RVC_ROOT];
    const roots = absolute([...named, ...models, ...voices]);
    // A folder that was named for RVC itself is taken whatever isKnown would say. Only when
    // nothing is found there are all roots searched, and then isKnown has its say.
    const runtime = discoverRvcRuntime(named, () => true) ?? discoverRvcRuntime(roots, options.isKnown);
    if (!runtime) throw new Error('RVC_RUNTIME_NOT_FOUND');
    // Files are compared with these roots by their real paths, so the roots must be real as well.
    // One that can't be resolved is dropped.
    return { ...runtime, roots: roots.map(realPathOf).filter((root) => root !== undefined) };
  }

  /** The last line of the worker that is a record. */
  async function ask(
    { root, python }: RvcRuntime,
    args: readonly string[],
    more: Pick<CaptureOptions, 'timeout'> & Partial<CaptureOptions>,
  ): Promise<JsonObject> {
    // The options of the caller come last and win. An env among them replaces this one as a whole,
    // which is why convert sets PYTHONUTF8 again.
    const { stdout, stderr, exit, endedBy } = await runCaptured(python, [worker, ...args], {
      cwd: root,
      maxBytes: MAX_OUTPUT,
      onStart: activity.bindProcess,
      env: { ...env, PYTHONUTF8: '1' },
      ...more,
    });
    const output = stdout.toString('utf8');
    // A run that was ended from outside counts as failed even if its exit code is 0.
    if (exit.code !== 0 || endedBy) {
      // What the worker has printed by then says nothing.
      if (endedBy === 'signal') throw new Error('RVC_CONVERSION_FAILED:cancelled');
      const reason = endedBy ?? exit.error?.message ?? `exit ${exit.code}`;
      // Standard error goes first, then the output, then the bare reason. Private text is taken
      // out before the cut, as a path cut in half might no longer be recognised. The end is kept
      // because Python prints the error itself last.
      const words = withoutPrivateText(stderr.trim() || output.trim() || reason).slice(-SHOWN_CHARACTERS);
      throw new Error(`RVC_CONVERSION_FAILED:${words}`);
    }
    // Libraries may print lines of their own, so only those that begin with a brace are
    // considered. With none, the receipt is an empty object, which the callers refuse for its lack
    // of ok.
    const receipt = output
      .trim()
      .split(/\r?\n/)
      .findLast((line) => line.startsWith('{'));
    try {
      return objectOf(JSON.parse(receipt ?? '{}'));
    } catch (error) {
      throw new Error('RVC_WORKER_RECEIPT_INVALID', { cause: error });
    }
  }

  // Names all that the runtime check depends on: interpreter, worker, module, ffmpeg, the
  // installed packages and the variables that steer where Python looks for them. A changed stamp
  // makes another key, and so a new check.
  function dependencyKey({ root, python, modulePath }: RvcRuntime): string {
    const stamped = (path: string) => [path, stampOf(path)];
    // The METADATA of a package is stamped too, so that one replaced within its folder shows. The
    // names are sorted before the cut, so the same folder gives the same key whatever order it is
    // listed in.
    const packages = configuredPackageDirectories(python).map((folder) => [
      ...stamped(folder),
      ...namesIn(folder)
        .filter((name) => name.endsWith('.dist-info'))
        .sort()
        .slice(0, MAX_PACKAGES)
        .map((name) => stamped(join(folder, name, 'METADATA'))),
    ]);
    const files = [python, worker, modulePath, join(root, FFMPEG)].map(stamped);
    return JSON.stringify([root, files, packages, env.PYTHONPATH ?? null, env.PYTHONHOME ?? null]);
  }

  /** Counts until a file behind it changes. */
  async function checkDependencies(runtime: RvcRuntime, key: string): Promise<JsonObject> {
    try {
      return await checks.ask(key, async () => {
        const receipt = await ask(runtime, ['--check-runtime', runtime.root], { timeout: CHECK_MS });
        // Thrown, not returned, so that a bad receipt doesn't become the kept answer: packages may
        // be installed later in places that the key doesn't cover.
        if (receipt.ok !== true || receipt.dependenciesVerified !== true)
          throw new UnverifiedRuntime(receipt);
        return receipt;
      });
    } catch (error) {
      // For inspect, a runtime with something missing is an answer, not a failure. Other errors,
      // such as a worker that ran out of time, go on to the caller.
      if (error instanceof UnverifiedRuntime) return error.receipt;
      throw error;
    }
  }

  async function supportsPitch(runtime: RvcRuntime, voice: string, checkKey: string): Promise<boolean> {
    // Holds the key of the runtime check, so a changed package renews the description although the
    // weight is the same.
    const key = JSON.stringify([voice, stampOf(voice), runtime.python, checkKey]);
    const described = descriptions.ask(key, async () => {
      const receipt = await ask(runtime, ['--describe-voice', voice], { timeout: DESCRIBE_MS });
      const { ok, metadataOnly, pitchSupported } = receipt;
      if (ok !== true || metadataOnly !== true || typeof pitchSupported !== 'boolean') {
        throw new Error('RVC_VOICE_UNCONFIRMED');
      }
      return pitchSupported;
    });
    // A voice that can't be described merely loses its pitch control; the runtime stays available.
    return described.catch(() => false);
  }

  // Doesn't reject: whatever fails inside becomes the code of an unavailable answer. What needs
  // only the file system is looked at before any process is started.
  async function inspect(voicePath?: string): Promise<RvcAvailability> {
    const unavailable = (code: string): RvcAvailability => ({
      available: false,
      code,
      capabilities: CAPABILITIES,
      runtimeVerified: false,
      inferenceVerified: false,
    });
    try {
      const runtime = await resolveRuntime();
      if (!existsSync(worker)) return unavailable('RVC_WORKER_MISSING');
      // A package for Windows brings it along; elsewhere it is one of the system's programs.
      if (!isFile(join(runtime.root, FFMPEG)) && !placeOfProgram(FFMPEG, env)) {
        return unavailable('RVC_FFMPEG_MISSING');
      }
      // Whoever wants to hear it is asked about it, and then it is checked.
      if (runtime.isUnread) {
        // Pitch is held back, as no voice can be described without running the interpreter.
        const capabilities = { ...CAPABILITIES, pitch: false };
        return { available: true, capabilities, runtimeVerified: false, inferenceVerified: false };
      }
      const key = dependencyKey(runtime);
      const { ok, dependenciesVerified } = await checkDependencies(runtime, key);
      const runtimeVerified = dependenciesVerified === true;
      // A voice that registeredFile refuses makes the whole answer unavailable, with the message
      // of that refusal as its code.
      const voice = voicePath && runtimeVerified ? registeredFile(voicePath, ['.pth'], runtime) : undefined;
      const hasPitch = voice !== undefined && (await supportsPitch(runtime, voice, key));
      return {
        available: ok === true && runtimeVerified,
        ...(ok !== true && { code: 'RVC_DEPENDENCIES_UNAVAILABLE' }),
        capabilities: { ...CAPABILITIES, ...(!hasPitch && { pitch: false }) },
        runtimeVerified,
        inferenceVerified: false,
      };
    } catch (error) {
      return unavailable((error as Error).message || 'RVC_RUNTIME_UNAVAILABLE');
    }
  }

  // Everything that can be refused from the request is refused before the try block. Its catch
  // removes the output, and must not be reached while that path may still name a file of the user.
  async function convert(request: RvcConversion): Promise<RvcConversionResult> {
    const { pitch = 0, speed = 1, projectId = 'default', signal } = request;
    // Only whole semitones from -24 to 24: 12 passes, 1.5 and 25 don't.
    if (!isWholeNumber(pitch) || Math.abs(pitch) > 24) throw new Error('RVC_PITCH_INVALID');
    if (!isFiniteNumber(speed) || speed < 0.5 || speed > 2) throw new Error('RVC_SPEED_INVALID');
    const requireGoing = () => {
      if (signal?.aborted) throw new Error('RVC_CONVERSION_CANCELLED');
    };
    requireGoing();
    const runtime = await resolveRuntime();
    if (runtime.isUnread) throw new Error('RVC_RUNTIME_NOT_FOUND');
    const sourcePath = fileOf(request.sourcePath, SOUNDS);
    // The runtime reads it with ffmpeg, which would follow it to other files.
    if (await isPlaylistFile(sourcePath)) throw new Error('RVC_FILE_INVALID');
    const voicePath = registeredFile(request.voicePath || request.modelPath, ['.pth'], runtime);
    // Looked for beside the weight as the request names it, not beside the file to which a link
    // may lead.
    const indexPath = request.indexPath
      ? registeredFile(request.indexPath, ['.index'], runtime)
      : ownIndexOf(textOf(request.voicePath || request.modelPath), runtime);
    const outputPath = resolve(request.outputPath ?? join(tmpdir(), `fabrio-rvc-${randomUUID()}.wav`));
    // A file that is already there is refused, never overwritten. That also lets the catch below
    // treat whatever lies at this path as left by this conversion.
    const isFree =
      extname(outputPath).toLowerCase() === '.wav' &&
      ![sourcePath, voicePath].some((path) => isSamePath(path, outputPath)) &&
      !existsSync(outputPath);
    if (!isFree) throw new Error('RVC_OUTPUT_INVALID');
    await mkdir(dirname(outputPath), { recursive: true });
    const asked = { sourcePath, voicePath, indexPath, pitch, speed, outputPath };
    // The activity can end the conversion through this one, apart from the signal of the caller;
    // either of them stops the process.
    const stop = new AbortController();
    return inTemporaryFolder('fabrio-rvc-request-', async (folder) => {
      try {
        const file = join(folder, 'request.json');
        // The worker gets the path of this file as its only argument. The temporary folder has to
        // outlast the process, so the run is awaited inside it.
        await writeFile(file, JSON.stringify({ runtimeRoot: runtime.root, ...asked }));
        const receipt = await activity.run(
          {
            ...request.task,
            projectId,
            kind: 'audio',
            label: '音色转换',
            route: 'native-local-inference',
          },
          () => {
            request.onStart?.();
            // The runtime's folder is put first on the search path, so that its own ffmpeg is
            // found before another one.
            return ask(runtime, [file], {
              timeout: CONVERSION_MS,
              env: { ...withFolderOnPath(env, runtime.root), PYTHONUTF8: '1' },
              signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal,
            });
          },
          () => stop.abort(),
        );
        const { ok, sampleRate, seconds, device, error } = receipt;
        // An exit code of 0 isn't enough: the receipt must tell of a real sound. A rate of 7999 or
        // a length of 0 seconds is refused.
        const isSound =
          ok === true &&
          isFiniteNumber(sampleRate) &&
          sampleRate >= LOWEST_RATE &&
          isFiniteNumber(seconds) &&
          seconds > 0;
        if (!isSound) {
          const detail = withoutPrivateText(textOf(error)).slice(-SHOWN_CHARACTERS) || 'missing receipt';
          throw new Error(`RVC_OUTPUT_INVALID:${detail}`);
        }
        // The signal may fire after the process has ended. The finished file is then removed as
        // well, so a cancelled request leaves no result.
        requireGoing();
        // Looks at the file itself, since the receipt is only what the worker says.
        if (!(await isWaveFile(outputPath))) throw new Error('RVC_OUTPUT_INVALID');
        const applied = { voicePath, indexPath, pitch, speed, device, modelApplied: true as const };
        return { ok: true, outputPath, sampleRate, seconds, backend: 'rvc', metadata: applied };
      } catch (error) {
        // With force, it is no error when the worker hadn't written anything yet; the first
        // failure stays the one that is reported.
        await rm(outputPath, { force: true });
        throw error;
      }
    });
  }

  return Object.freeze({
    resolveRuntime,
    convert,
    inspect,
    availability: inspect,
    capabilities: CAPABILITIES,
  });
}

/** Where a file really lies. */
function fileOf(path: unknown, extensions: readonly string[]): string {
  // Extensions are compared in lower case, so "/a/Said.WAV" is taken. A relative path is refused,
  // as it would depend on the working directory.
  const isNamed =
    typeof path === 'string' && isAbsolute(path) && extensions.includes(extname(path).toLowerCase());
  const real = isNamed ? realpathSync.native(path) : undefined;
  if (!real || !statSync(real).isFile()) throw new Error('RVC_FILE_INVALID');
  return real;
}

/** A weight is a program as well: only those from the folders that the user has named are run. */
function registeredFile(
  path: unknown,
  extensions: readonly string[],
  { root, roots }: RvcRuntime & { roots: readonly string[] },
): string {
  const folders = [root, ...roots];
  // Tested before fileOf, which asks the file system about the path and would thereby reach for
  // the other machine.
  const file = isOnOtherServer(textOf(path), folders) ? '' : fileOf(path, extensions);
  // The file is the real one by now, so a link inside a named folder that leads out of it is
  // refused.
  if (!folders.some((folder) => isInside(folder, file))) {
    throw new Error('RVC_MODEL_OUTSIDE_CONFIGURED_ROOTS');
  }
  return file;
}

/** What was trained together with the weight; empty when there is none that may be used. */
function ownIndexOf(weight: string, runtime: Parameters<typeof registeredFile>[2]): string {
  // Nobody asked for this index, so a missing or refused one must not stop the conversion.
  try {
    return registeredFile(pairedVoiceIndex(weight), ['.index'], runtime);
  } catch {
    return '';
  }
}

/** The runtime brings its own tools along. */
function withFolderOnPath(env: NodeJS.ProcessEnv, folder: string): NodeJS.ProcessEnv {
  // A copied environment of Windows has it under whatever name it was given.
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH';
  // The variable keeps the name it has, for example "Path", as a second one differing only in case
  // would leave it open which counts. Without a search path, the folder stands alone, with no
  // delimiter after it.
  return { ...env, [name]: [folder, env[name]].filter(Boolean).join(delimiter) };
}
