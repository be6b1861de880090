// The file beside a worker script of the application that says what an adapter may declare of it.

import { lstatSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { isObject } from '../../../config/contracts/json-values.ts';
import type {
  AdapterKind,
  AdapterRuntime,
  ConditioningCapability,
} from '../../../config/contracts/models/adapter-manifest.ts';
import type { GenerationOperation } from '../../../config/contracts/models/generation-operations.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import { isSamePath } from '../../files/contained-path.ts';

const MAX_CONTRACT_BYTES = 65536;

export interface WorkerContract {
  schemaVersion: 1;
  kind: AdapterKind;
  operations: GenerationOperation[];
  conditioning: ConditioningCapability[];
  capabilities: MediaControlCapabilities;
  /** How long the worker stays after a request, and whether it belongs to one batch of sounds. */
  session?: { keepAliveMs: number; explicitAudioBatch?: boolean };
}

/** Nothing for a runtime that uses no worker of the application, or one from before there were contracts. */
export function sharedWorkerContract(
  runtime: AdapterRuntime,
  workerRoot: string,
): WorkerContract | undefined {
  const files = contractFiles(runtime, workerRoot);
  if (files.length > 1) throw new Error('model_adapter_worker_contract_ambiguous');
  const [file] = files;
  if (file === undefined) return undefined;
  const contract = readContract(file);
  if (
    !isObject(contract) ||
    contract.schemaVersion !== 1 ||
    !contract.capabilities ||
    typeof contract.kind !== 'string'
  ) {
    throw new Error('model_adapter_worker_contract_invalid');
  }
  return contract as unknown as WorkerContract;
}

function contractFiles(runtime: AdapterRuntime, workerRoot: string): string[] {
  if (runtime.transport === 'shared-python') return [join(workerRoot, contractName(runtime.worker))];
  if (runtime.transport !== 'stdio-json') return [];
  return runtime.args
    .filter((path) => isAbsolute(path) && path.endsWith('.py') && isSamePath(dirname(path), workerRoot))
    .map(contractName)
    .filter((path) => lstatSync(path, { throwIfNoEntry: false }));
}

const contractName = (script: string) => script.replace(/\.py$/, '.contract.json');

function readContract(file: string): unknown {
  try {
    const found = lstatSync(file);
    if (!found.isFile() || found.size > MAX_CONTRACT_BYTES) throw new Error('not a small file');
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error('model_adapter_worker_contract_missing', { cause: error });
  }
}
