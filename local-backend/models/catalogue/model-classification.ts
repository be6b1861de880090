// What a file below a model folder is, told from its path, size and time alone: no model file is ever opened for it.
import { extname } from 'node:path';
import { listOf } from '../../../config/contracts/json-values.ts';
import { MODEL_EXTENSIONS } from '../../../config/contracts/models/adapter-package.ts';
import type {
  DiffusersPackageMatch,
  ModelCatalogEntry,
  ModelCategory,
} from '../../../config/contracts/models/catalog-entry.ts';
import { sha256 } from '../../files/catalog-files.ts';

export { MODEL_EXTENSIONS };

/** What a voice collection holds beside its models. */
export const VOICE_ASSET_EXTENSIONS: ReadonlySet<string> = new Set([
  '.pth',
  '.pt',
  '.bin',
  '.npy',
  '.npz',
  '.index',
  '.wav',
  '.flac',
]);

/** Stored with every index: one of another version is described anew. */
export const MODEL_CLASSIFICATION_VERSION = 10;

const MAX_FORMER_PATHS = 8;

/** The folders of a ComfyUI model tree, the first match counts. */
export const COMPONENT_CATEGORY_RULES: readonly (readonly [RegExp, ModelCategory])[] = [
  [segment('speech_tokenizer'), 'audio-tokenizer'],
  [segment('vae_approx'), 'preview-vae'],
  [segment('text_encoders?'), 'text-encoder'],
  [segment('clip(?:_vision)?'), 'text-encoder'],
  [segment('controlnet'), 'controlnet'],
  [segment('upscale_models'), 'upscale'],
  [segment('diffusion_models|unet'), 'diffusion'],
  [segment('adapters?|linear_branch'), 'adapter'],
];
const RUNTIME_DEPENDENCY = segment('site-packages|dist-packages|node_modules');

const VOICE_WORDS = 'voices?|speakers?|voice[-_]?packs?|音色';
const VOICE_COLLECTION = new RegExp(`(?:^|[/\\\\])(?:${VOICE_WORDS})(?=$|[/\\\\_-])`, 'i');
const VOICE_NAMED = new RegExp(`(?:^|[/\\\\_ -])(?:${VOICE_WORDS})(?=$|[/\\\\_ -])`, 'i');

const PRECISION =
  /(?:^|[._\-\s])(fp32|fp16|bf16|int8|int4|nf4|fp8(?:_e[45]m[23](?:fn)?)?|q[2-8](?:_k(?:_[sml])?|_[01])?)(?=$|[._\-\s])/gi;

export interface ModelFile {
  root: string;
  filePath: string;
  /** With "/" between its segments. */
  relativePath: string;
  name: string;
  size: number;
  mtimeMs: number;
  diffusersPackage?: DiffusersPackageMatch | undefined;
}

/** Null for a file that is no model. */
export function describeModelFile(file: ModelFile): ModelCatalogEntry | null {
  const { root, filePath, relativePath, name, size, diffusersPackage } = file;
  const extension = extname(name).toLowerCase();
  if (!MODEL_EXTENSIONS.has(extension)) return null;
  if (isVoiceAsset(root, relativePath, extension) || isRuntimeDependency(root, relativePath)) return null;
  // Any program calls its data ".bin": only a recognised package says that this one holds weights.
  if (extension === '.bin' && !diffusersPackage?.adapterIds.length) return null;
  const lastModified = Math.trunc(file.mtimeMs);
  const fingerprint = sha256(`${relativePath}\0${size}\0${lastModified}`);
  return {
    id: `local:${fingerprint.slice(0, 24)}`,
    name,
    category: diffusersPackage
      ? packageCategory(diffusersPackage)
      : modelCategory(relativePath, extension, root),
    ...(diffusersPackage && { diffusersPackage }),
    format: extension.slice(1),
    precisionHints: modelPrecisionHints(name),
    precisionHintsSource: 'filename',
    root,
    relativePath,
    filePath,
    fileSizeBytes: size,
    fileSizeMb: Math.round(size / 104857.6) / 10,
    lastModified,
    isLocal: true,
    integrity: { kind: 'metadata-sha256', sha256: fingerprint },
    runtimeVerified: false,
  };
}

export function modelCategory(relativePath: string, extension: string, root = ''): ModelCategory {
  const location = `${root}/${relativePath}`;
  const component = COMPONENT_CATEGORY_RULES.find(([folder]) => folder.test(location));
  if (component) return component[1];
  // Of the root only its own name counts: the folders above it say nothing about its models.
  const rootName = root
    .replace(/[/\\]+$/, '')
    .split(/[/\\]/)
    .at(-1);
  const place = `${rootName}/${relativePath}`.toLowerCase();
  if (place.includes('lora')) return 'lora';
  if (place.includes('vae')) return 'vae';
  if (['tts', 'voice', 'speaker', 'acestep'].some((word) => place.includes(word))) return 'tts';
  return extension === '.gguf' ? 'llm' : 'checkpoint';
}

export function modelPrecisionHints(name: string): string[] {
  const stem = name.slice(0, name.length - extname(name).length);
  return [...new Set([...stem.matchAll(PRECISION)].map((match) => match[1]!.toUpperCase()))];
}

/** Whether a file belongs to a voice collection, and so to the voice library. */
export function isVoiceAsset(root: string, relativePath: string, extension: string): boolean {
  const location = `${root}/${relativePath}`;
  return (
    (VOICE_ASSET_EXTENSIONS.has(extension) && VOICE_NAMED.test(location)) ||
    (MODEL_EXTENSIONS.has(extension) && VOICE_COLLECTION.test(location))
  );
}

/** Whether a path lies inside installed software: its files are never offered as models. */
export function isRuntimeDependency(root: string, relativePath: string): boolean {
  return RUNTIME_DEPENDENCY.test(`${root}/${relativePath}`);
}

/** A file keeps its id, however it was found, and when it was only moved. Changes the current records in place. */
export function retainModelIdentities(
  previous: readonly unknown[],
  current: ModelCatalogEntry[],
): ModelCatalogEntry[] {
  const earlier = byContentKey(previous);
  retainAtTheirPlace(earlier, current);
  for (const [key, [model, ...others]] of byContentKey(current)) {
    const [before, ...rest] = earlier.get(key) ?? [];
    // Two files that can't be told apart: neither is known to be the moved one.
    if (!model || !before || others.length || rest.length || before.filePath === model.filePath) continue;
    const formerPaths = listOf(before.formerPaths);
    model.id = before.id;
    model.formerPaths = [
      ...new Set([before.filePath, ...formerPaths.filter((path) => typeof path === 'string')]),
    ].slice(0, MAX_FORMER_PATHS);
  }
  return current;
}

/** The id of a new record comes from its path below the folder that was searched, and the user may choose another one. */
function retainAtTheirPlace(
  earlier: ReadonlyMap<string, ModelCatalogEntry[]>,
  current: readonly ModelCatalogEntry[],
): void {
  const taken = new Set(current.map(({ id }) => id));
  for (const [key, models] of byContentKey(current)) {
    const before = new Map(earlier.get(key)?.map((model) => [model.filePath, model]));
    for (const model of models) {
      const { id, formerPaths } = before.get(model.filePath) ?? model;
      if (id !== model.id && taken.has(id)) continue;
      model.id = id;
      if (Array.isArray(formerPaths)) model.formerPaths = formerPaths;
    }
  }
}

function byContentKey(models: readonly unknown[]): Map<string, ModelCatalogEntry[]> {
  const groups = new Map<string, ModelCatalogEntry[]>();
  for (const value of models) {
    const model = (value ?? {}) as ModelCatalogEntry;
    const { id, name, format, filePath, fileSizeBytes, lastModified } = model;
    if (![id, name, format, filePath].every((text) => typeof text === 'string')) continue;
    if (!Number.isFinite(fileSizeBytes) || !Number.isFinite(lastModified)) continue;
    const key = JSON.stringify([name, format, fileSizeBytes, lastModified]);
    groups.set(key, [...(groups.get(key) ?? []), model]);
  }
  return groups;
}

function packageCategory({ role }: DiffusersPackageMatch): ModelCategory {
  return role === 'model' ? 'checkpoint' : role;
}

function segment(names: string): RegExp {
  return new RegExp(`(?:^|[/\\\\])(?:${names})(?=$|[/\\\\])`, 'i');
}
