// Films whose frames a program draws one after another: their pixels go straight to ffmpeg, and never lie on the disk. Both
// programs end together.
import type { ChildProcess } from 'node:child_process';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { failure } from '../../../../config/contracts/failure.ts';
import { isFiniteNumber, isObject } from '../../../../config/contracts/json-values.ts';
import { localInferenceActivity } from '../../../inference/local-inference.ts';
import { type ChildExit, type RunningChild, startChild } from '../../../processes/child-process.ts';

export interface FrameProgram {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
  /** Its last words may be none. */
  failed(words: string, exit: ChildExit): Error;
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
  /** The code of the failure. */
  readonly timedOut: string;
  /** Is given the percentages that the artist reports beside its other words. */
  onProgress?(percent: number): void;
}

const WORDS_KEPT = 6000;
const LONGEST_LINE = 8000;
/**
 * A minute of film is gigabytes of pixels: they go from program to program, and this process has time for others. Windows
 * has no pipe that serves both its ends so.
 */
const PASSES_PIPES_ON = process.platform !== 'win32';

type ChildInput = 'pipe' | 'ignore' | Readable;

/** Fails with what went wrong first. */
export async function runFramePipe(pipe: FramePipe): Promise<void> {
  const { artist, encoder, lines, signal, timeout, timedOut, onProgress } = pipe;
  if (signal?.aborted) throw cancelled();
  const failures = new Map<FrameProgram | undefined, Error>();
  let brokenPipe: Error | undefined;
  /** Whether the artist failed because nobody took its pixels any more. */
  let isVictim = false;
  const children = new Map<FrameProgram, RunningChild>();
  const stopped = new Set<FrameProgram>();
  const stop = (...programs: readonly FrameProgram[]) => {
    for (const program of programs) {
      stopped.add(program);
      void children.get(program)?.stop();
    }
  };

  function start(program: FrameProgram, input: ChildInput, output: 'pipe' | 'ignore'): ChildProcess {
    const { command, args, env } = program;
    const child = startChild(command, args, { env, stdio: [input, output, 'pipe'] });
    children.set(program, child);
    localInferenceActivity.bindProcess(child.process);
    return child.process;
  }

  async function finish(program: FrameProgram): Promise<void> {
    const child = children.get(program)!;
    const closed = new Promise((resolve) => child.process.once('close', resolve));
    const heard = listenTo(program === artist ? onProgress : undefined);
    child.process.stderr?.setEncoding('utf8').on('data', heard.hear);
    const exit = await child.exited;
    if (!exit.error) await closed;
    // One that had failed by itself already is still to blame, however late that is heard.
    if (exit.code === 0 || (stopped.has(program) && exit.signal !== null)) return;
    const words = heard.words();
    failures.set(program, program.failed(words, exit));
    if (program === artist)
      isVictim = exit.signal === 'SIGPIPE' || /broken ?pipe|connection ?reset/i.test(words);
    // Without an artist the encoder has no more input, and ends by itself.
    if (program === encoder) stop(artist);
  }

  const joined = (stream: Promise<void>) =>
    stream.catch((error: Error) => {
      brokenPipe ??= error;
    });

  const onAbort = () => stop(artist, encoder);
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => {
    failures.set(undefined, failure(timedOut));
    stop(artist, encoder);
  }, timeout);
  try {
    const drawing = start(artist, lines ? 'pipe' : 'ignore', 'pipe');
    const work = [finish(artist)];
    if (lines) work.push(joined(pipeline(Readable.from(lines, { objectMode: true }), drawing.stdin!)));
    if (drawing.pid !== undefined) {
      const pixels = drawing.stdout!;
      const encoding = start(encoder, PASSES_PIPES_ON ? pixels : 'pipe', 'ignore');
      work.push(finish(encoder));
      // Nobody but the encoder may hold its end: an artist whose pixels nobody takes has to learn of it.
      if (PASSES_PIPES_ON) pixels.destroy();
      else work.push(joined(pipeline(pixels, encoding.stdin!)));
    }
    await Promise.all(work);
  } catch (error) {
    // Some failures to start are thrown at once.
    failures.set(undefined, error as Error);
    await Promise.all([...children.values()].map((child) => child.stop()));
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
  if (signal?.aborted) throw cancelled();
  const blamed = [undefined, ...(isVictim ? [encoder, artist] : [artist, encoder])];
  const failed = blamed.map((program) => failures.get(program)).find((error) => error !== undefined);
  if (failed ?? brokenPipe) throw failed ?? brokenPipe;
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
