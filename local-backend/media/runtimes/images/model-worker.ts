// Runs the program of a model that cuts pictures out or takes them apart, for one job.
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { withoutPrivateText } from '../../../processes/private-text.ts';
import { type FindPython, type PythonModule, packageNames } from '../find-python.ts';
import { runWorker } from '../run-worker.ts';
import type { WorkerFolders } from '../worker-folders.ts';
import type { AdapterContext, AdapterState } from './operation-adapter.ts';
import type { WorkerOptions } from './picture-program.ts';

/** For programs whose models are products of the registry. */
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
    try {
      await plan(context);
      return { available: true, runtimeVerified: false };
    } catch (error) {
      return { available: false, runtimeVerified: false, problem: failureOf(error) };
    }
  };

const TIMEOUT_MS = 15 * 60_000;
const MAX_OUTPUT_BYTES = 65_536;
const MAX_REASON = 1800;
const SWITCHES = ['-s'];

export const OBJECT_MATTE_MODULES: readonly PythonModule[] = [
  'transformers.models.sam2',
  'torch',
  'PIL',
  'numpy',
];
export const ELEMENT_LAYER_MODULES: readonly PythonModule[] = [
  'transformers.models.qwen3_vl',
  'torchvision',
  ...OBJECT_MATTE_MODULES,
];

/** The files of a model, whose offer brings a Python as well where none fits, and the Python that runs it. */
export async function withModelPython<Files>(
  findPython: FindPython,
  { modules, code }: { modules: readonly PythonModule[]; code: string },
  readFiles: () => Files,
): Promise<{ python: string; products: Files }> {
  const products = readFiles();
  const python = await findPython({ modules, switches: SWITCHES });
  if (!python) throw failure(code, { packages: packageNames(modules) });
  return { python, products };
}

/** As people are told it. */
function problemIn(words: string): string {
  if (/\bPICTURE_MODEL_INCOMPLETE\b/.test(words)) return 'picture_model_incomplete';
  return /MemoryError|not enough memory|can't allocate memory/i.test(words)
    ? 'picture_model_out_of_memory'
    : 'picture_model_failed';
}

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
      const text = `Command failed: ${withoutPrivateText(detail)}`;
      return Object.assign(failure(problemIn(words), { text }), { detail });
    },
  });
  return stdout;
}
