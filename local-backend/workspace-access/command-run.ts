// Runs one command to its end, and tells what it said last. What it left running is known to `left`.
import { failure } from '../../config/contracts/failure.ts';
import { runCaptured } from '../processes/captured-run.ts';
import type { LeftProcesses } from './left-processes.ts';

export interface CommandRun {
  program: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  input?: string;
  timeoutMs: number;
  /** The code of the refusal when it takes longer. */
  timeoutCode: 'WORKSPACE_SHELL_TIMEOUT' | 'WORKSPACE_COMMAND_TIMEOUT';
  /** In characters, of each of its outputs. */
  maxOutput: number;
  signal: AbortSignal | undefined;
}

export async function runCommand(run: CommandRun, left: LeftProcesses) {
  const { cwd, env, input, timeoutMs, maxOutput, signal } = run;
  const started = performance.now();
  let pid: number | undefined;
  const { stdout, stderr, exit, endedBy } = await runCaptured(run.program, run.args, {
    cwd,
    env,
    ...(input !== undefined && { input }),
    timeout: timeoutMs,
    // A character takes four bytes at the most.
    maxBytes: 4 * maxOutput,
    keepsEnd: true,
    ...(signal && { signal }),
    onStart(child) {
      pid = child.pid;
      left.add(pid);
    },
  }).finally(() => left.remove(pid));
  if (exit.error) throw exit.error;
  if (endedBy === 'signal') throw failure('WORKSPACE_COMMAND_STOPPED');
  if (endedBy === 'timeout') throw failure(run.timeoutCode, { timeoutMs });
  return {
    exitCode: exit.code,
    signal: exit.signal,
    stdout: stdout.toString('utf8').slice(-maxOutput),
    stderr: stderr.slice(-maxOutput),
    durationMs: Math.round(performance.now() - started),
  };
}
