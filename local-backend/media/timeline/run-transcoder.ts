// Runs ffmpeg for an export, with the first program that manages it.
import { realpathSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import { longMediaTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { isFile } from '../../files/path-facts.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';
import { type Execute, run, type TranscoderFailure, type TranscoderOptions } from '../tools/transcoder.ts';

const FAILED = 'clip_export_ffmpeg_failed:';
/** Older programs know only the first name of this option, newer ones only the second. */
const GRAPH_FILE = ['-filter_complex_script', '-/filter_complex'] as const;

export const execute: Execute = async (command, args, options) => {
  const { signal } = options;
  signal?.throwIfAborted();
  try {
    return await run(command, args, options);
  } catch (error) {
    signal?.throwIfAborted();
    const detail = (error as Error).message.replace(/^media_transform_ffmpeg_failed:/, '');
    const { spawnFailed } = error as TranscoderFailure;
    throw Object.assign(new Error(FAILED + withoutPrivateText(detail)), {
      ...(spawnFailed && { spawnFailed }),
    });
  }
};

/**
 * A program that ran tells more of what is wrong than one that can't start: its failure is the one that counts. A long film
 * takes as long as any other long work on media may.
 */
export async function runFirstAble(
  candidates: readonly string[],
  args: readonly string[],
  executeOne: Execute,
  given: TranscoderOptions,
): Promise<void> {
  const { signal } = given;
  const options = { timeout: longMediaTimeoutMs(process.env), ...given };
  const programs = programsOf(candidates);
  let failure: TranscoderFailure | undefined =
    candidates.length > 0 && programs.length === 0 ? new Error(`${FAILED}ffmpeg was not found`) : undefined;
  for (const program of programs) {
    signal?.throwIfAborted();
    try {
      await withKnownOptions(args, (known) => executeOne(program, known, options));
      return;
    } catch (error) {
      signal?.throwIfAborted();
      const failed = error as TranscoderFailure;
      if (!failure || !failed.spawnFailed) failure = failed;
    }
  }
  signal?.throwIfAborted();
  if (failure) throw failure;
}

/** Names a file with filters in the way that the program knows. */
export async function withKnownOptions(
  args: readonly string[],
  runWith: (args: readonly string[]) => Promise<unknown>,
): Promise<void> {
  await runWith(args).catch((error: Error) => {
    const isUnknown = args.includes(GRAPH_FILE[0]) && error.message.includes(GRAPH_FILE[0].slice(1));
    if (!isUnknown) throw error;
    return runWith(args.map((argument) => (argument === GRAPH_FILE[0] ? GRAPH_FILE[1] : argument)));
  });
}

/**
 * The programs that the candidates mean, each once. They are named by their place: Windows would look for a bare name in the
 * folder of the run first, among the files of a project.
 */
function programsOf(candidates: readonly string[]): string[] {
  const programs = new Map<string, string>();
  for (const candidate of candidates) {
    const path = isAbsolute(candidate) ? candidate : onPath(candidate);
    if (path === undefined || !isFile(path)) continue;
    const real = realpathSync(path);
    if (!programs.has(real)) programs.set(real, path);
  }
  return [...programs.values()];
}

function onPath(name: string): string | undefined {
  return (process.env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => isAbsolute(folder))
    .map((folder) => join(folder, name))
    .find(isFile);
}
