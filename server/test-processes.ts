// Whether a process of a test still runs.
import { readFileSync } from 'node:fs';

/** One that has ended and was not yet taken notice of counts as gone. */
export function isProcessAlive(pid: number): boolean {
  try {
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}
