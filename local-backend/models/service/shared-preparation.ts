// Families of speech models that the application can make ready by itself: it has their worker, and looks for an installed
// Python that has their packages.
import { readFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ModelFamilyFacts } from '../../../config/contracts/models/adapter-compatibility.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { isSamePath } from '../../files/contained-path.ts';
import type { AdapterFolders } from '../adapters/adapter-resources.ts';
import { resolveSharedPythonWorker } from '../adapters/shared-workers.ts';

export type RuntimePreparation = NonNullable<ModelFamilyFacts['runtimePreparation']>;

/** By the family's id. */
export function runtimePreparations({ configRoot }: Pick<AdapterFolders, 'configRoot'>) {
  const speech = objectOf(parseCatalogJson(readFileSync(join(configRoot, 'model-audio-speech.json'))));
  const prepared = listOf(speech.modelFamilies)
    .map((family) => family as ModelFamilyFacts)
    .filter(({ runtimePreparation }) => runtimePreparation !== undefined);
  return new Map<string, RuntimePreparation>(
    prepared.map(({ id, runtimePreparation }) => [id, runtimePreparation!]),
  );
}

/** Whether the adapter runs the worker of its family. */
export function preparesThrough(
  folders: AdapterFolders,
  { family, kind, runtime }: AdapterManifest,
): boolean {
  if (kind !== 'audio' || runtime.transport !== 'stdio-json') return false;
  const preparation = runtimePreparations(folders).get(family);
  if (!preparation) return false;
  const worker = resolveSharedPythonWorker(preparation.worker, folders);
  return runtime.args.some((argument) => isAbsolute(argument) && isSamePath(argument, worker));
}
