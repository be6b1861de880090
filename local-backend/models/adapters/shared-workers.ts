// Binds an adapter that names one of the application's own workers to the interpreter of the managed ComfyUI.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type {
  AdapterDeclarations,
  AdapterManifest,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { readAdapterDeclarations } from './adapter-manifest.ts';
import type { AdapterFolders } from './adapter-resources.ts';
import { INTERPRETER_FLAGS } from './qwen/runtime-configuration.ts';

/** Where the managed ComfyUI's Python lies; nothing when there is none. May throw for a broken installation. */
export type FindManagedPython = () => string | undefined;

export function resolveSharedPythonWorker(
  worker: string,
  { workerRoot }: Pick<AdapterFolders, 'workerRoot'>,
): string {
  return join(workerRoot, worker);
}

/** The adapter as it was, while there is nothing to run it on. */
export function resolveSharedPythonAdapter(
  adapter: AdapterManifest,
  folders: Pick<AdapterFolders, 'workerRoot'>,
  findManagedPython: FindManagedPython,
): AdapterManifest {
  if (adapter.runtime.transport !== 'shared-python') return adapter;
  const worker = resolveSharedPythonWorker(adapter.runtime.worker, folders);
  if (!existsSync(worker)) return adapter;
  const command = findManagedPython();
  if (command === undefined) return adapter;
  const args = [...INTERPRETER_FLAGS, worker];
  return Object.freeze({
    ...adapter,
    runtime: Object.freeze({ transport: 'stdio-json', engine: 'independent', command, args }),
  });
}

/** The adapters that come with the application. */
export function bundledModelAdapters(
  folders: AdapterFolders,
  findManagedPython: FindManagedPython,
): AdapterDeclarations {
  const { accepted, rejected } = readAdapterDeclarations(folders.modelAdapterRoot, folders.workerRoot);
  return {
    accepted: accepted.map((adapter) => resolveSharedPythonAdapter(adapter, folders, findManagedPython)),
    rejected,
  };
}
