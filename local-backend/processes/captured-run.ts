// Runs a program to its end and keeps what it printed. Time, output and a signal bound it; it never leaves a process.
import type { ChildProcess } from 'node:child_process';
import { type ChildExit, type RunningChild, startChild } from './child-process.ts';

export interface CaptureOptions {
  signal?: AbortSignal;
  /** In milliseconds; without it the program may run for as long as it likes. */
  timeout?: number;
  /** For each of the two streams. */
  maxBytes: number | Readonly<Record<'stdout' | 'stderr', number>>;
  /** Keeps the end of what is longer, in place of ending the program. */
  keepsEnd?: boolean;
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** What it is told; otherwise it hears nothing. */
  input?: string;
  /** Is given the process, for the task that it works for. */
  onStart?(process: ChildProcess): void;
}

export interface CapturedRun {
  stdout: Buffer;
  stderr: string;
  exit: ChildExit;
  /** Why it was ended before its time. */
  endedBy?: 'signal' | 'timeout' | 'output';
  /** The stream that was longer than it may be. */
  overflow?: 'stdout' | 'stderr';
}

/** Never fails: a program that could not be started has its error in `exit`. */
export async function runCaptured(
  command: string,
  args: readonly string[],
  { signal, timeout, maxBytes, keepsEnd, cwd, env, input, onStart }: CaptureOptions,
): Promise<CapturedRun> {
  const output: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] };
  const finished = (exit: ChildExit, endedBy?: CapturedRun['endedBy']): CapturedRun => ({
    stdout: Buffer.concat(output.stdout),
    stderr: Buffer.concat(output.stderr).toString('utf8'),
    exit,
    ...(endedBy && { endedBy }),
  });
  const notStarted = { code: null, signal: null };
  if (signal?.aborted) return finished(notStarted, 'signal');
  let child: RunningChild;
  try {
    child = startChild(command, args, {
      cwd,
      env,
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    });
  } catch (error) {
    // Some failures to start are thrown at once, others told later.
    return finished({ ...notStarted, error: error as Error });
  }
  try {
    onStart?.(child.process);
  } catch (error) {
    await child.stop();
    return finished({ ...notStarted, error: error as Error });
  }

  let endedBy: CapturedRun['endedBy'];
  let overflow: CapturedRun['overflow'];
  const end = (reason: CapturedRun['endedBy']) => {
    endedBy ??= reason;
    void child.stop();
  };
  const onAbort = () => end('signal');
  const timer = timeout === undefined ? undefined : setTimeout(() => end('timeout'), timeout);
  signal?.addEventListener('abort', onAbort, { once: true });
  // The last lines, which say what went wrong, may arrive after the exit.
  const closed = new Promise((resolve) => child.process.once('close', resolve));
  for (const stream of ['stdout', 'stderr'] as const) {
    const most = typeof maxBytes === 'number' ? maxBytes : maxBytes[stream];
    let size = 0;
    child.process[stream]?.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > most && !keepsEnd) {
        overflow ??= stream;
        return end('output');
      }
      output[stream].push(chunk);
      while (size - output[stream][0]!.length >= most) size -= output[stream].shift()!.length;
    });
  }
  // One that has heard enough may end before the end.
  child.process.stdin?.on('error', () => {}).end(input);
  const exit = await child.exited;
  if (!exit.error) await closed;
  clearTimeout(timer);
  signal?.removeEventListener('abort', onAbort);
  if (endedBy) await child.stop();
  return { ...finished(exit, endedBy), ...(endedBy === 'output' && overflow && { overflow }) };
}
