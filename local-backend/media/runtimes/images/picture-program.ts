// The program that changes pictures: it looks at one, or carries out one job.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isBoolean,
  isCount,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import type { PythonModule, PythonWish } from '../find-python.ts';
import { runWorker } from '../run-worker.ts';
import type { PictureSize } from './operation-adapter.ts';

export interface WorkerOptions {
  readonly env?: NodeJS.ProcessEnv;
  readonly signal?: AbortSignal;
}

export type ExecuteWorker = (
  command: string,
  args: readonly string[],
  options: WorkerOptions,
) => Promise<{ stdout: string }>;

export interface ImageSourceInspection extends PictureSize {
  /** The size is that after the picture was turned as it is shown. */
  readonly orientation: 'exif-transposed';
  /**
   * Must be there when a normalized copy was asked for; otherwise it may be absent.
   */
  readonly hasTransparency?: boolean;
}

const TIMEOUT_MS = 15 * 60_000;
const MAX_OUTPUT_BYTES = 1024 ** 2;
const MAX_REASON = 2000;
/**
 * Much lower than the limit for a run in general, as an inspection answers with a few fields only.
 */
const MAX_INSPECTION_BYTES = 4096;

export const executeWorker: ExecuteWorker = async (command, args, { env, signal }) => {
  const { stdout } = await runWorker({
    command,
    args,
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    ...(env && { env }),
    ...(signal && { signal }),
    // Keeps the end of a long text: of 5000 characters the last 2000 stay, while a shorter text
    // stays whole.
    failed: (words) => failure('image_tool_failed', {}, { cause: words.slice(-MAX_REASON) }),
  });
  return { stdout };
};

/**
 * Shared by the search for Python and by each run, so both ask for the same view of the installed
 * modules. The switch leaves out the user's own site-packages.
 */
const SWITCHES = ['-s'];

/** What the program loads, and the libraries of a model. */
export const picturePython = (...more: readonly PythonModule[]): PythonWish => ({
  variable: 'FABRIO_IMAGE_PYTHON',
  modules: [...more, 'PIL', 'numpy'],
  switches: SWITCHES,
});

export type PictureProgram = ReturnType<typeof pictureProgram>;

/**
 * Binds one interpreter, worker and set of options, so a signal given here holds for every later
 * call.
 */
export function pictureProgram(
  { python, worker }: { python: string; worker: string },
  execute: ExecuteWorker,
  options: WorkerOptions,
) {
  const { threads, maximumPixels } = IMAGE_PROCESSING;
  // The thread counts come last, so values of the same name in the caller's environment don't win.
  const env = {
    ...options.env,
    OMP_NUM_THREADS: String(threads),
    OPENBLAS_NUM_THREADS: '1',
  };
  // No bytecode is written beside the worker, and UTF-8 mode keeps paths and answers independent
  // of the system's encoding.
  const run = (...args: string[]) =>
    execute(python, [...SWITCHES, '-B', '-X', 'utf8', worker, ...args], { ...options, env });

  return {
    // The printed output is dropped; a failure shows only as a rejection.
    async carryOut(job: string): Promise<void> {
      await run('--job', job);
    },

    async inspect(
      file: string,
      { sha256, normalized }: { sha256?: string; normalized?: string } = {},
    ): Promise<ImageSourceInspection> {
      // Each optional flag is added together with its value or not at all, so the worker never
      // gets a flag alone.
      const { stdout } = await run(
        ...['--inspect-source', file, '--maximum-pixels', String(maximumPixels)],
        ...(sha256 === undefined ? [] : ['--expected-source-sha256', sha256]),
        ...(normalized === undefined ? [] : ['--export-normalized', normalized]),
      );
      // An answer over the limit counts as an empty object, and so fails the same check as a
      // malformed one. Bytes are counted, not characters.
      const told = Buffer.byteLength(stdout) <= MAX_INSPECTION_BYTES ? objectOf(parsedJson(stdout)) : {};
      if (!isInspection(told) || (normalized !== undefined && !isBoolean(told.hasTransparency))) {
        throw new Error('IMAGE_PROCESSING_SOURCE_METADATA_INVALID');
      }
      return told;
    },
  };
}

/**
 * Leaves hasTransparency unchecked, since whether it is needed depends on the call.
 */
const isInspection = (told: JsonObject): told is JsonObject & ImageSourceInspection =>
  told.orientation === 'exif-transposed' && isCount(told.width) && isCount(told.height);
