// Short-lived children whose answer somebody waits for: settled once, and never left running.
import type { ChildProcess } from 'node:child_process';

export interface StopOptions {
  /** How long to wait for the child to close. */
  graceMs?: number;
  endInput?: boolean;
  waitForClose?: boolean;
}

export interface ProcessCompletion<Value> {
  finish(error: Error | null | undefined, value?: Value): void;
  settled(): boolean;
}

/** Calls `done` once, when the child has closed or the grace is over. */
export function stopSpawnedChild(
  child: ChildProcess | null | undefined,
  done: () => void,
  { graceMs = 2000, endInput = true, waitForClose = true }: StopOptions = {},
): void {
  if (!child || child.exitCode !== null) {
    done();
    return;
  }
  let isDone = false;
  let timer: NodeJS.Timeout | undefined;
  const complete = () => {
    if (isDone) return;
    isDone = true;
    clearTimeout(timer);
    child.off('close', complete);
    done();
  };
  if (waitForClose) {
    timer = setTimeout(complete, graceMs).unref();
    child.once('close', complete);
  }
  try {
    if (endInput) child.stdin?.end();
  } catch {}
  try {
    if (!child.killed && !child.kill()) complete();
  } catch {
    complete();
  }
  if (!waitForClose) complete();
}

/** The child has `timeoutMs` to finish; it is ended before the caller hears of the outcome. */
export function createProcessCompletion<Value>(
  child: ChildProcess,
  resolve: (value: Value) => void,
  reject: (error: Error) => void,
  timeoutMs: number,
  timeoutMessage: string,
  stopOptions?: StopOptions,
): ProcessCompletion<Value> {
  let isSettled = false;
  const finish = (error: Error | null | undefined, value?: Value) => {
    if (isSettled) return;
    isSettled = true;
    clearTimeout(timer);
    stopSpawnedChild(child, () => (error ? reject(error) : resolve(value as Value)), stopOptions);
  };
  const timer = setTimeout(() => finish(new Error(timeoutMessage)), timeoutMs);
  return Object.freeze({ finish, settled: () => isSettled });
}
