// An adapter names the exact weights of its model. When the user moves or renames the model's folder, it follows there, as
// long as there is no doubt which folder that is.
import { realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { AdapterManifest, StdioRuntime } from '../../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogEntry } from '../../../../config/contracts/models/catalog-entry.ts';
import { modelCatalogRootsFor } from '../../../../config/contracts/models/catalog-roots.ts';
import { isSamePath } from '../../../files/contained-path.ts';
import { adapterMatchesModel } from '../model-families.ts';
import { taskOfFamily } from './clone-contract.ts';
import { inspectQwenTtsModel, type QwenTtsModelInspection } from './model-package.ts';
import { type QwenResources, qwenTtsRuntimeConfiguration } from './runtime-configuration.ts';

/** The adapter itself, or a copy bound to the folder that now holds its model. */
export function migrateQwenModelBinding(
  resources: QwenResources,
  adapter: AdapterManifest,
  models: readonly ModelCatalogEntry[],
): AdapterManifest {
  const configuration = qwenTtsRuntimeConfiguration(resources, adapter);
  const { match } = adapter;
  const runtime = adapter.runtime as StdioRuntime;
  // Only an adapter bound purely by path patterns can follow its folder.
  if (!configuration || !runtime.cwd || match.filePatterns.length || match.package) return adapter;
  // As long as the adapter still matches something in the catalogue, there is nothing to follow.
  if (models.some((model) => adapterMatchesModel(adapter, model))) return adapter;
  const earlierRoots = [configuration.modelRoot, runtime.cwd];
  // Exact means an absolute path without wildcards, directly in the earlier model root or working
  // folder. One pattern of another form leaves the adapter as it is.
  const isExact = (path: string) =>
    isAbsolute(path) && !/[*?]/.test(path) && earlierRoots.some((root) => isSamePath(dirname(path), root));
  // The length is tested as well because every() is true for an empty list.
  if (!match.pathPatterns.length || !match.pathPatterns.every(isExact)) return adapter;

  const { contract } = resources;
  const task = taskOfFamily(contract, adapter.family)!;
  // The size is read from the label: if a size's text is "1.7B", the label must start with
  // "Qwen3-TTS 1.7B ". A label that fits no size leaves this empty, and then no folder is
  // accepted.
  const sizes = contract.tasks[task].modelSizes.filter((size) =>
    adapter.label.startsWith(`Qwen3-TTS ${contract.supportedModelSizes[size]} `),
  );
  // Keyed by the real root, so several shards of one folder, or links to it, count as one find.
  const found = new Map<string, { folder: string; model: QwenTtsModelInspection }>();
  for (const { filePath } of models.filter((model) => mayBeMoved(model, match.pathPatterns, earlierRoots))) {
    const folder = dirname(filePath);
    try {
      const model = inspectQwenTtsModel(contract, folder, task);
      // modelFiles holds real paths, so the catalogued path is resolved before the comparison. A
      // weight of the tokenizer doesn't count.
      const isWanted =
        sizes.includes(String(model.identity.tts_model_size)) &&
        model.modelFiles.includes(realpathSync.native(filePath));
      if (isWanted && !found.has(model.root)) found.set(model.root, { folder, model });
    } catch {
      // Not this package.
    }
  }
  const [moved, ...others] = found.values();
  // With no find, or with two different folders, the adapter stays unchanged.
  if (!moved || others.length) return adapter;
  return boundTo(adapter, runtime, moved.folder, moved.model);
}

/** The catalogue saw the file move here, or it lies in a folder of the same name. */
function mayBeMoved(
  model: ModelCatalogEntry,
  patterns: readonly string[],
  earlierRoots: readonly string[],
): boolean {
  const { format, filePath, formerPaths = [], name } = model;
  if (format !== 'safetensors' || !isAbsolute(filePath) || !modelCatalogRootsFor(model)?.length) return false;
  const isNamed = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  // A file name alone says little, as "model.safetensors" is the usual name in such packages. So
  // without a former path the folder's name must agree too: "/old/Voice/model.safetensors" may now
  // be "/new/voice/model.safetensors".
  return (
    patterns.some((pattern) => formerPaths.some((path) => isSamePath(path, pattern))) ||
    (patterns.some((pattern) => isNamed(basename(pattern), name)) &&
      earlierRoots.some((root) => isNamed(basename(root), basename(dirname(filePath)))))
  );
}

function boundTo(
  adapter: AdapterManifest,
  runtime: StdioRuntime,
  folder: string,
  { root, modelFiles }: QwenTtsModelInspection,
): AdapterManifest {
  const args = [...runtime.args];
  // Replaces the value after the flag. The flag must be present: indexOf would otherwise give -1
  // and the write would land on the first argument.
  args[args.indexOf('--model-root') + 1] = folder;
  // Each weight is listed by its real path and by its path under the catalogued folder, so either
  // spelling matches. Without links the two are equal, and the Set below drops one.
  const pathPatterns = modelFiles.flatMap((file) => [file, join(folder, file.slice(root.length))]);
  return Object.freeze({
    ...adapter,
    match: { ...adapter.match, pathPatterns: [...new Set(pathPatterns)] },
    runtime: { ...runtime, args, cwd: folder },
  });
}
