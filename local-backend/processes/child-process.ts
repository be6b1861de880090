// Starts child processes and ends them together with everything that they started.
import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { isProcessAlive } from './process-alive.ts';
import { type Afterwards, holdGroup, leaveNothing, releaseGroup } from './process-guard.ts';
import { programToStart } from './search-path.ts';

export interface ChildExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why the process never started. */
  error?: Error;
}

export interface RunningChild {
  /** For its streams and messages; it is ended by `stop`. */
  readonly process: ChildProcess;
  /** Settles once, and never fails. Output may still arrive after it. */
  readonly exited: Promise<ChildExit>;
  /** Ends the process and its descendants: asks, waits for the grace, then forces. Every call shares one ending. */
  stop(graceMs?: number): Promise<ChildExit>;
}

interface ChildOptions extends Omit<SpawnOptions, 'detached' | 'windowsHide' | 'shell'>, Partial<Afterwards> {
  /** Without one, it starts where nobody puts anything: Python, among others, loads code that lies in its working folder. */
  cwd?: string | undefined;
}

const ON_WINDOWS = process.platform === 'win32';
const WORKING_FOLDER = import.meta.dirname;
const DEFAULT_GRACE_MS = 2000;
const POLL_MS = 20;

// Windows ends children with their parent, but not what these have started: their trees are found while they live.
const running = new Set<number>();
process.on('exit', () => {
  leaveNothing();
  if (running.size > 0) spawnSync(...treeKiller([...running]));
});

/** The arguments reach the program as they are: no shell reads them. */
export function startChild(
  command: string,
  args: readonly string[],
  { cwd = WORKING_FOLDER, graceMs = DEFAULT_GRACE_MS, heir, ...others }: ChildOptions = {},
): RunningChild {
  const options = { ...others, cwd };
  // A group of its own makes the child and its descendants reachable by one signal.
  // Windows starts no scripts; those of Node run in the Node that runs this.
  const isScript = ON_WINDOWS && /\.[cm]?js$/i.test(command);
  const [program, given] = isScript
    ? [process.execPath, [command, ...args]]
    : [programToStart(command, options), args];
  const child = spawn(program, given, { ...options, detached: !ON_WINDOWS, windowsHide: true });
  const { pid } = child;
  if (pid !== undefined) {
    if (ON_WINDOWS) running.add(pid);
    else holdGroup(pid, { graceMs, heir });
  }
  const exited = new Promise<ChildExit>((resolve) => {
    child.once('exit', (code, signal) => {
      if (ON_WINDOWS) running.delete(pid as number);
      else releaseGroup(pid as number);
      resolve({ code, signal });
    });
    child.on('error', (error) => {
      if (child.pid === undefined) resolve({ code: null, signal: null, error });
    });
  });
  let stopping: Promise<ChildExit> | undefined;

  async function end(graceMs: number): Promise<ChildExit> {
    await endProcessTree(child, graceMs);
    return exited;
  }

  return Object.freeze({
    process: child,
    exited,
    stop(graceMs = DEFAULT_GRACE_MS) {
      stopping ??= end(graceMs);
      return stopping;
    },
  });
}

/** Ends a child that `startChild` has started, with all its descendants. */
export async function endProcessTree(child: ChildProcess, graceMs = DEFAULT_GRACE_MS): Promise<void> {
  if (child.pid === undefined) return;
  if (ON_WINDOWS) await endTree(child);
  else if (!isForgotten(child)) await endGroup(child.pid, graceMs);
}

/**
 * Its number is kept for it until the last of its descendants has ended. Whoever has the number after that is a stranger,
 * who may lead a group of the same number.
 */
const isForgotten = (child: ChildProcess): boolean => hasEnded(child) && isProcessAlive(child.pid as number);

const hasEnded = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;

/** The same for one that another process of ours had started and left behind. Its identity is the caller's to check. */
export async function endForsakenTree(pid: number, graceMs = DEFAULT_GRACE_MS): Promise<void> {
  if (ON_WINDOWS) await killTree(pid);
  else await endGroup(pid, graceMs);
}

async function endGroup(leader: number, graceMs: number): Promise<void> {
  const deadline = performance.now() + graceMs;
  let isAlive = signalGroup(leader, 'SIGTERM');
  if (!isAlive) return;
  // The leader may be gone before the others, and this process before the grace is over.
  holdGroup(leader, { graceMs });
  while (isAlive && performance.now() < deadline) {
    await sleep(POLL_MS);
    isAlive = signalGroup(leader, 0);
  }
  if (isAlive) signalGroup(leader, 'SIGKILL');
  releaseGroup(leader);
}

/** Whether anybody was there to receive it. */
function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

/** Without a console there is nothing to ask politely; the tree can only be found while its root lives. */
async function endTree(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return;
  await killTree(child.pid as number).catch(() => child.kill());
}

async function killTree(pid: number): Promise<void> {
  await once(spawn(...treeKiller([pid])), 'exit');
}

const treeKiller = (pids: readonly number[]) =>
  [
    programToStart('taskkill', {}),
    [...pids.flatMap((pid) => ['/PID', String(pid)]), '/T', '/F'],
    { stdio: 'ignore', windowsHide: true },
  ] as const;
