// Runs the program of a model that cuts pictures out or takes them apart, for one job.
import { runWorker } from '../run-worker.ts';
import type { WorkerOptions } from './picture-program.ts';

const TIMEOUT_MS = 15 * 60_000;
const MAX_OUTPUT_BYTES = 65_536;
const MAX_REASON = 1800;

export type ExecuteObjectMatte = typeof executeObjectMatte;

/** What it printed. A failure tells its last words as `detail`. */
export async function executeObjectMatte(
  command: string,
  args: readonly string[],
  { env, signal }: WorkerOptions = {},
): Promise<string> {
  const { stdout } = await runWorker({
    ...{ command, args, timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES },
    ...(env && { env }),
    ...(signal && { signal }),
    failed(words) {
      const detail = words.slice(-MAX_REASON);
      return Object.assign(new Error(`Command failed: ${detail}`), { detail });
    },
  });
  return stdout;
}
