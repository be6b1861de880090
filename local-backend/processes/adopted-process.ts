// A process that an earlier run of this application has started and left behind, handled like a child of this one.
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { isProcessAlive } from './process-alive.ts';

const LOOK_MS = 500;

/** Its identity is the caller's to check. What it prints goes nowhere, and nobody is told with which code it ends. */
export function adoptedProcess(pid: number): ChildProcess {
  const adopted = Object.assign(new EventEmitter(), {
    pid,
    stderr: null,
    exitCode: null as number | null,
    signalCode: null,
    kill: (signal?: NodeJS.Signals) => process.kill(pid, signal),
  });
  const timer = setInterval(() => {
    if (isProcessAlive(pid)) return;
    clearInterval(timer);
    adopted.exitCode = 0;
    adopted.emit('exit', 0, null);
  }, LOOK_MS).unref();
  return adopted as unknown as ChildProcess;
}
