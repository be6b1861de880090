// Windows gives each console program a host process, and leaves it behind when the program was ended by force.
import { setTimeout as sleep } from 'node:timers/promises';
import { runCaptured } from './captured-run.ts';

const SETTLING_MS = 350;
const LIMITS = { timeout: 10_000, maxBytes: 1024 * 1024 };

/** Ends only those that belong to this process, and none while a program may still need its own. */
export async function reapIdleConsoleHosts(isIdle: () => boolean): Promise<void> {
  if (process.platform !== 'win32') return;
  await sleep(SETTLING_MS);
  if (!isIdle()) return;
  const own = `(ParentProcessId=${process.pid} and Name='conhost.exe')`;
  const query = ['process', 'where', own, 'get', 'ProcessId', '/value'];
  const { stdout } = await runCaptured('wmic.exe', query, LIMITS);
  for (const [, pid = ''] of stdout.toString('utf8').matchAll(/ProcessId=(\d+)/g)) {
    if (!isIdle()) return;
    await runCaptured('taskkill.exe', ['/PID', pid, '/T', '/F'], LIMITS);
  }
}
