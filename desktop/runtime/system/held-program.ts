// A program that keeps something for this one as long as its input stays open: it ends with the host, however the host
// ends.
import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';

export interface HeldProgram {
  isRunning(): boolean;
  release(): void;
}

/** Answers once the program has printed "held", and nothing when it ends before that. Later lines go to the listener. */
export function holdProgram(
  command: string,
  args: readonly string[],
  onLine: (line: string) => void = () => {},
): Promise<HeldProgram | null> {
  let child: ChildProcess;
  try {
    child = spawn(command, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  } catch {
    return Promise.resolve(null);
  }
  let runs = true;
  child.stdin?.on('error', () => {});
  return new Promise((resolve) => {
    const ended = () => {
      runs = false;
      resolve(null);
    };
    child.once('error', ended);
    child.once('exit', ended);
    createInterface(child.stdout!).on('line', (line) => {
      if (line.trim() !== 'held') return onLine(line.trim());
      resolve({
        isRunning: () => runs,
        release: () => child.stdin?.end(),
      });
    });
  });
}
