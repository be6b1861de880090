// Films whose frames a program draws one after another: their pixels go straight to ffmpeg, and never lie on the disk. Both
// programs end together.
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { isFiniteNumber, isObject } from '../../../../config/contracts/json-values.ts';
import { localInferenceActivity } from '../../../inference/local-inference.ts';
import { type ChildExit, type RunningChild, startChild } from '../../../processes/child-process.ts';

export interface FrameProgram {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
  /** What its failure is called. Its last words may be none. */
  failed(words: string, exit: ChildExit): string;
}

export interface FramePipe {
  /** Writes the pixels to its output. */
  readonly artist: FrameProgram;
  /** Reads them from its input. */
  readonly encoder: FrameProgram;
  /** What the artist reads; it is asked for the next line when there is room for it. */
  readonly lines?: Iterable<string>;
  readonly signal?: AbortSignal;
  readonly timeout: number;
  readonly timedOut: string;
  /** Is given the percentages that the artist reports beside its other words. */
  onProgress?(percent: number): void;
}

const WORDS_KEPT = 6000;
const LONGEST_LINE = 8000;
/** A bare name is looked up on the path only: Windows would first look among the files of the working folder. */
const WORKING_FOLDER = import.meta.dirname;

/** Fails with what went wrong first. */
export async function runFramePipe(pipe: FramePipe): Promise<void> {
  const { artist, encoder, lines, signal, timeout, timedOut, onProgress } = pipe;
  if (signal?.aborted) throw cancelled();
  const failures: string[] = [];
  /** A program that stands between the others fails with them: it is blamed when nobody else is. */
  let brokenPipe: Error | undefined;
  const children = new Map<FrameProgram, RunningChild>();
  const stopped = new Set<FrameProgram>();
  const stop = (...programs: readonly FrameProgram[]) => {
    for (const program of programs) {
      stopped.add(program);
      void children.get(program)?.stop();
    }
  };
  const fail = (message: string) => {
    failures.push(message);
    stop(artist, encoder);
  };

  async function run(program: FrameProgram): Promise<void> {
    const child = children.get(program)!;
    const closed = new Promise((resolve) => child.process.once('close', resolve));
    const heard = listenTo(program === artist ? onProgress : undefined);
    child.process.stderr?.setEncoding('utf8').on('data', heard.hear);
    const exit = await child.exited;
    if (!exit.error) await closed;
    if (exit.code !== 0 && !stopped.has(program)) fail(program.failed(heard.words(), exit));
  }
  const joined = (stream: Promise<void>) =>
    stream.catch((error: Error) => {
      brokenPipe ??= error;
      // The encoder has lost its input and ends by itself, with better words than ours.
      stop(artist);
    });

  const onAbort = () => stop(artist, encoder);
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => fail(timedOut), timeout);
  try {
    const started = (program: FrameProgram, input: 'pipe' | 'ignore', output: 'pipe' | 'ignore') => {
      const options = { cwd: WORKING_FOLDER, env: program.env, stdio: [input, output, 'pipe'] as const };
      const child = startChild(program.command, program.args, { ...options, stdio: [...options.stdio] });
      children.set(program, child);
      localInferenceActivity.bindProcess(child.process);
      return child.process;
    };
    const { stdin: pixels } = started(encoder, 'pipe', 'ignore');
    const { stdin, stdout } = started(artist, lines ? 'pipe' : 'ignore', 'pipe');
    await Promise.all([
      run(encoder),
      run(artist),
      joined(pipeline(stdout!, pixels!)),
      lines && joined(pipeline(Readable.from(lines, { objectMode: true }), stdin!)),
    ]);
  } catch (error) {
    // Some failures to start are thrown at once.
    fail((error as Error).message);
    await Promise.all([...children.values()].map((child) => child.stop()));
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
  if (signal?.aborted) throw cancelled();
  const [first = brokenPipe?.message] = failures;
  if (first !== undefined) throw new Error(first);
}

/** Keeps the last words of a program; its reports are none. */
function listenTo(onProgress?: (percent: number) => void) {
  let words = '';
  let rest = '';
  const keep = (text: string) => {
    words = (words + text).slice(-WORDS_KEPT);
  };
  const tell = (percent: number) => {
    try {
      onProgress?.(percent);
    } catch {
      // The film matters more than the news of it.
    }
  };
  return {
    hear(text: string): void {
      const lines = (rest + text).split('\n');
      rest = lines.pop()!.slice(-LONGEST_LINE);
      for (const line of lines) {
        const percent = onProgress && reportedBy(line);
        if (percent === undefined) keep(`${line}\n`);
        else tell(percent);
      }
    },
    words: () => (words + rest).slice(-WORDS_KEPT).trim(),
  };
}

function reportedBy(line: string): number | undefined {
  if (!line.startsWith('{')) return undefined;
  try {
    const report: unknown = JSON.parse(line);
    return isObject(report) && isFiniteNumber(report.progress) ? report.progress : undefined;
  } catch {
    return undefined;
  }
}

const cancelled = () => new Error('MEDIA_TRANSFORM_CANCELLED');
