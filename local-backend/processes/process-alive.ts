import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { errorCode } from '../files/error-code.ts';

/** Whether a process still runs; one that this user may not signal does. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
  return !isZombie(pid);
}

/**
 * Tells a process from every other one that ever had its id, on this boot or an earlier one. Nothing where the system
 * doesn't say.
 */
export function processIdentity(pid: number): string | undefined {
  const ticks = startTicks(pid);
  const system = ticks === undefined ? '' : systemStart();
  return system === '' ? undefined : `${system}:${ticks}`;
}

/** Another one after every start of the system, which nobody elsewhere knows; Windows tells none. */
export function systemStart(): string {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim();
  } catch {
    return '';
  }
}

/** When a process started, in milliseconds of the clock as it goes now. Nothing where the system doesn't say. */
export function processStartedAt(pid: number): number | undefined {
  if (pid === process.pid) return Date.now() - process.uptime() * 1000;
  const ticks = startTicks(pid);
  if (ticks === undefined) return undefined;
  const age = uptime() - ticks / TICKS_PER_SECOND;
  return Date.now() - age * 1000;
}

const TICKS_PER_SECOND = 100;

/** What Linux tells of one behind its name, which may itself hold brackets. Fails where there is none. */
export function processFields(pid: number): { state: string; startTicks: number } {
  const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return { state: fields[0]!, startTicks: Number(fields[19]) };
}

function startTicks(pid: number): number | undefined {
  if (process.platform !== 'linux') return undefined;
  try {
    // Some containers show the processes of the machine, whose ids are others.
    if (Number.parseInt(readFileSync('/proc/self/stat', 'latin1'), 10) !== process.pid) return undefined;
    return processFields(pid).startTicks;
  } catch {
    return undefined;
  }
}

/** A dead process whose parent never asked for its end still answers a probe, in a container possibly for ever. */
function isZombie(pid: number): boolean {
  if (process.platform !== 'linux') return false;
  try {
    return processFields(pid).state === 'Z';
  } catch {
    return false;
  }
}
