// Which kinds of models lie in which folders, in ComfyUI's own words.
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isNonEmptyText } from '../../config/contracts/json-values.ts';
import { isInside, passesLink } from '../files/contained-path.ts';

/** A model file of the catalogue. */
export interface IndexedModel {
  filePath?: unknown;
}

/** A model product's part, with the categories under which ComfyUI must see its files besides. */
export interface ModelArtifact {
  files?: readonly { runtimeCategories?: readonly string[] }[];
}

/** What the catalogue of model products knows of the files. */
export interface ModelKnowledge {
  modelArtifacts: readonly ModelArtifact[];
  /** The files that a declared one may be. */
  matchArtifactFile(declared: object, models: readonly IndexedModel[]): readonly IndexedModel[];
  identifyBuiltinFamily(model: IndexedModel): { id: string; kind?: string } | undefined;
}

export const CATEGORIES: readonly string[] = [
  'checkpoints',
  'configs',
  'loras',
  'pdd_acc',
  'vae',
  'vae_approx',
  'text_encoders',
  'clip',
  'clip_vision',
  'diffusion_models',
  'unet',
  'controlnet',
  'embeddings',
  'upscale_models',
  'style_models',
  'gligen',
  'hypernetworks',
  'photomaker',
  'ipadapter',
  'pulid',
  'diffusers',
  'audio_encoders',
  'model_patches',
  'hunyuan3d-paint',
  'TTS',
];
/** Its loader wants the folder above the package. */
const SPEECH = 'TTS';
const SPEECH_FAMILIES = ['qwen3-tts-base', 'qwen3-tts-custom-voice', 'qwen3-tts-voice-design'];
const WEIGHTS = ['.safetensors', '.ckpt', '.gguf', '.pth', '.onnx', '.bin'];

/**
 * A folder for each category, or one that holds weights itself. One that holds neither is searched for nothing: each
 * loader would walk through it whenever the nodes are listed.
 */
export function rootCategories(
  root: string,
  models: readonly IndexedModel[],
): { category: string; path: string }[] {
  const present = CATEGORIES.filter((category) => existsSync(join(root, category)));
  if (present.length > 0) return present.map((category) => ({ category, path: category }));
  const isFlat =
    models.some(({ filePath }) => isNonEmptyText(filePath) && dirname(filePath) === root) ||
    holdsWeights(root);
  const all = isFlat ? CATEGORIES.filter((category) => category !== SPEECH) : [];
  return all.map((category) => ({ category, path: '.' }));
}

function holdsWeights(folder: string): boolean {
  try {
    return readdirSync(folder, { withFileTypes: true }).some(
      (entry) => entry.isFile() && WEIGHTS.includes(extname(entry.name).toLowerCase()),
    );
  } catch {
    return false;
  }
}

/** Folders below the roots that ComfyUI doesn't find by itself. */
export function indexedFolders(
  roots: readonly string[],
  models: readonly IndexedModel[],
  knowledge: Partial<ModelKnowledge>,
): { folder: string; categories: string[] }[] {
  const found = new Map<string, Set<string>>();
  const aliases = declaredCategories(models, knowledge);
  const isSpeechPackage = (model: IndexedModel) => {
    const family = knowledge.identifyBuiltinFamily?.(model);
    return family?.kind === 'audio' && SPEECH_FAMILIES.includes(family.id);
  };
  const add = (folder: string, categories: readonly string[]) => {
    const known = found.get(folder) ?? new Set();
    found.set(folder, known);
    for (const category of categories) known.add(category);
  };
  // A folder may hold thousands of weights.
  const placed = new Map<string, string[] | undefined>();

  for (const model of models) {
    const { filePath } = model;
    if (!isNonEmptyText(filePath) || !isAbsolute(filePath)) continue;
    const folder = dirname(filePath);
    if (!placed.has(folder)) placed.set(folder, ownCategories(folder, roots));
    const own = placed.get(folder);
    const declared = (aliases.get(filePath) ?? []).filter((category) => CATEGORIES.includes(category));
    const categories = [...(own ?? []), ...declared];
    if (own && categories.length > 0 && isPlainFile(filePath)) add(folder, categories);
    const isListed = roots.some((root) => isInside(root, folder));
    if (isListed && isSpeechPackage(model) && existsSync(join(folder, 'config.json'))) {
      add(dirname(folder), [SPEECH]);
    }
  }
  const names = new Intl.Collator('en');
  return [...found]
    .map(([folder, categories]) => ({ folder, categories: [...categories].sort() }))
    .sort((one, other) => names.compare(one.folder, other.folder));
}

/** By path. A declared file that could be several is none of them. */
function declaredCategories(
  models: readonly IndexedModel[],
  { modelArtifacts = [], matchArtifactFile = () => [] }: Partial<ModelKnowledge>,
): Map<unknown, string[]> {
  const aliases = new Map<unknown, string[]>();
  for (const file of modelArtifacts.flatMap(({ files = [] }) => files)) {
    const { runtimeCategories = [] } = file;
    if (runtimeCategories.length === 0) continue;
    const [path, ...others] = new Set(matchArtifactFile(file, models).map(({ filePath }) => filePath));
    if (path === undefined || others.length > 0) continue;
    aliases.set(path, [...(aliases.get(path) ?? []), ...runtimeCategories]);
  }
  return aliases;
}

/** By the names of the folders around it; nothing for one outside all roots, or behind a link. */
function ownCategories(folder: string, roots: readonly string[]): string[] | undefined {
  const scopes = roots.filter((root) => {
    const base = resolve(root);
    return folder !== base && isInside(base, folder) && !passesLink(base, folder);
  });
  if (scopes.length === 0) return undefined;
  const scope = scopes.reduce((best, root) => (root.length < best.length ? root : best));
  const names = [basename(scope), ...relative(scope, folder).split(sep)];
  const category = names.findLast((name) => CATEGORIES.includes(name));
  const isMapped = roots.some(
    (root) => resolve(root) === folder || (category !== undefined && join(root, category) === folder),
  );
  const isWrongLevel = category === SPEECH && basename(folder) !== SPEECH;
  return category === undefined || isMapped || isWrongLevel ? [] : [category];
}

function isPlainFile(path: string): boolean {
  try {
    return lstatSync(path).isFile();
  } catch {
    return false;
  }
}
