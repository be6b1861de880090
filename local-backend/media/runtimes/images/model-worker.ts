// Runs the program of a model that cuts pictures out or takes them apart, for one job.
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { runWorker } from '../run-worker.ts';
import type { WorkerFolders } from '../worker-folders.ts';
import type { AdapterContext, AdapterState } from './operation-adapter.ts';
import type { WorkerOptions } from './picture-program.ts';

/** For programs whose models are products that the user has declared. */
export interface ProductModelOptions extends WorkerFolders {
  getModelProductConfiguration?(): Promise<{
    readonly status: string;
    readonly configuration?: ModelProductConfiguration;
  }>;
  readonly run?: ExecuteObjectMatte;
}

/** Usable is what could be started; `plan` throws otherwise. */
export const describedBy =
  (plan: (context: AdapterContext) => Promise<unknown>) =>
  async (context: AdapterContext): Promise<AdapterState> => {
    const available = await plan(context).then(
      () => true,
      () => false,
    );
    return { available, runtimeVerified: false };
  };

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
    command,
    args,
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    ...(env && { env }),
    ...(signal && { signal }),
    failed(words) {
      const detail = words.slice(-MAX_REASON);
      return Object.assign(new Error(`Command failed: ${detail}`), { detail });
    },
  });
  return stdout;
}
