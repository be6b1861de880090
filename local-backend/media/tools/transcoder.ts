// The one way in which ffmpeg is started: its time and output are bounded, it ends with the signal, and a program that
// can't be started makes room for the next one on the list.
import { errorCode } from '../../files/error-code.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { type MediaToolOptions, resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';
import { withSingleFiles } from '../../processes/single-file.ts';

export interface TranscoderOptions {
  signal?: AbortSignal;
  /** In milliseconds. */
  timeout?: number;
  /** From which files are named. */
  cwd?: string;
}

export interface TranscoderOutput {
  stdout: string;
  stderr: string;
}

/**
 * The shape of `run`, so that `runWithCandidates` can be given another way of starting a program.
 */
export type Execute = (
  command: string,
  args: readonly string[],
  options: TranscoderOptions,
) => Promise<TranscoderOutput>;

/**
 * `run` adds these fields to a plain Error. `runWithCandidates` goes on to the next program only
 * when `spawnFailed` is set.
 */
export interface TranscoderFailure extends Error {
  /** There is no such program, or it can't run here. */
  spawnFailed?: true;
  spawnCode?: string;
}

const USUAL_TIMEOUT_MS = 15 * 60_000;
const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
/**
 * Taken from the end of the text, where a program usually says why it gave up.
 */
const DETAIL_LENGTH = 2000;
/**
 * Compared in capitals. Any other code, or none, means that the next candidate is not tried.
 */
const START_FAILURES = new Set(['ENOENT', 'EACCES', 'EPERM', 'ENOEXEC', 'EISDIR', 'ENOTDIR', 'UNKNOWN']);

/**
 * Answers only for exit code 0 with no limit reached. Otherwise it throws, with the end of stderr
 * or, if that is empty, the reason.
 */
export async function run(
  command: string,
  args: readonly string[],
  { signal, timeout = USUAL_TIMEOUT_MS, cwd }: TranscoderOptions = {},
): Promise<TranscoderOutput> {
  const finished = await runCaptured(command, withSingleFiles(args), {
    signal,
    timeout,
    maxBytes: MAX_OUTPUT_BYTES,
    cwd,
  });
  const { stdout, stderr, exit, endedBy } = finished;
  // Asked before the exit code, so a cancelled run is reported as cancelled even if the program
  // finished or failed in the same moment.
  if (signal?.aborted) throw cancelled();
  if (exit.code === 0 && !endedBy) return { stdout: stdout.toString('utf8'), stderr };
  // The error of the process comes first, then the limit that ended it, its signal and its exit
  // code: "ffmpeg ended: 1" for a plain exit with 1.
  const reason = exit.error?.message ?? `${command} ended: ${endedBy ?? exit.signal ?? exit.code}`;
  const failed: TranscoderFailure = new Error(
    `media_transform_ffmpeg_failed:${(stderr || reason).slice(-DETAIL_LENGTH)}`,
  );
  const code = errorCode(exit.error);
  if (code !== undefined) failed.spawnCode = code;
  if (START_FAILURES.has(code?.toUpperCase() ?? '')) failed.spawnFailed = true;
  throw failed;
}

/**
 * Tries the programs in order and answers with the first that runs. A program that started and
 * then failed ends the search, since its failure is about the arguments or the media.
 */
export async function runWithCandidates(
  candidates: readonly string[],
  args: readonly string[],
  execute: Execute = run,
  options: TranscoderOptions = {},
): Promise<TranscoderOutput> {
  if (candidates.length === 0) throw new Error('media_transform_ffmpeg_unavailable');
  for (const command of candidates) {
    if (options.signal?.aborted) throw cancelled();
    try {
      return await execute(command, args, options);
    } catch (error) {
      // An aborted signal counts for more than whatever `execute` threw, so callers get one
      // message for cancelling.
      if (options.signal?.aborted) throw cancelled();
      if (!(error as TranscoderFailure).spawnFailed) throw error;
    }
  }
  throw new Error('MEDIA_TRANSFORM_FFMPEG_UNAVAILABLE');
}

/**
 * `resourcesRoot` serves only to find the candidates; the other options go to each run.
 */
export function executeMediaTransform(
  args: readonly string[],
  { resourcesRoot, ...options }: TranscoderOptions & Pick<MediaToolOptions, 'resourcesRoot'> = {},
): Promise<TranscoderOutput> {
  return runWithCandidates(resolveMediaBinaryCandidates('ffmpeg', { resourcesRoot }), args, run, options);
}

const cancelled = () => new Error('MEDIA_TRANSFORM_CANCELLED');
