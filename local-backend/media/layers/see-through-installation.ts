// Where the runtime that takes a whole character picture apart into layers is installed, and whether it is whole. It is looked
// at before every use, so that a half-finished or damaged one never runs.
import { lstatSync, readFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { packageFolder } from '../../../config/contracts/models/source-names.ts';
import { comfyCore, embeddedPython } from '../../comfy/comfy-folders.ts';
import { isFile } from '../../files/path-facts.ts';
import type { LayerRecipe, PinnedPart } from '../../inference/reviewed-recipes.ts';
import { findWorker, type WorkerFolders } from '../runtimes/worker-folders.ts';

export interface SeeThroughRuntime {
  readonly source: string;
  /** Python packages of its own. */
  readonly packages: string;
  readonly python: string;
  readonly entry: string;
  /** A folder for each part of the recipe. */
  readonly models: readonly string[];
}

const WORKER = 'image-processing/see_through.py';

export const modelDirectory = (
  root: string,
  { repoId, revision }: LayerRecipe['packageParts'][number],
): string => join(root, ...packageFolder(repoId, revision));

export const runtimeDirectory = (managedRoot: string): string =>
  join(comfyCore(managedRoot), 'models', '.fabrio', 'see-through');

export const receiptFile = (folder: string): string => join(folder, 'installation.json');
export const sourceDirectory = (folder: string): string => join(folder, 'source');
export const packagesDirectory = (folder: string): string => join(folder, 'site-packages');

export const seeThroughWorker = (folders: WorkerFolders): string | undefined => findWorker(WORKER, folders);

/** Fails unless everything that the recipe names is there. Sizes are compared; nothing is hashed. */
export function resolveInstalled(
  managedRoot: string | undefined,
  recipe: LayerRecipe | undefined,
  folders: WorkerFolders,
): SeeThroughRuntime {
  if (!managedRoot || !recipe) throw failure('SEE_THROUGH_RUNTIME_REQUIRED');
  const folder = runtimeDirectory(managedRoot);
  const receipt = objectOf(JSON.parse(readFileSync(receiptFile(folder), 'utf8')));
  const python = embeddedPython(managedRoot);
  const entry = seeThroughWorker(folders);
  const source = sourceDirectory(folder);
  const models = listOf(receipt.paths).map(textOf);
  const isWhole =
    isFile(python) &&
    receipt.sourceRevision === recipe.sourceRevision &&
    receipt.runtimeVerified === true &&
    models.length === recipe.packageParts.length &&
    holds(source, recipe.runtime.sourceFiles) &&
    recipe.packageParts.every(
      ({ files }, index) => isAbsolute(models[index]!) && holds(models[index]!, files),
    );
  if (!entry || !isWhole) throw failure('SEE_THROUGH_INSTALLATION_INVALID');
  return { source, packages: packagesDirectory(folder), python, entry, models };
}

const holds = (folder: string, files: readonly Pick<PinnedPart, 'name' | 'bytes'>[]): boolean =>
  files.every(({ name, bytes }) => {
    const found = lstatSync(join(folder, name));
    return found.isFile() && found.size === bytes;
  });
