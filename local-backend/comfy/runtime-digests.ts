// The two digests that pin a reviewed ComfyUI: of a whole folder, and of the user's custom nodes in it.
import { lstatSync, statSync } from 'node:fs';
import { isDigest, isObject, isWholeNumber, textOf } from '../../config/contracts/json-values.ts';
import { sha256 } from '../files/catalog-files.ts';
import { type TreeEntry, treeFileDigest, walkTree } from '../files/tree-files.ts';

export interface ExtensionAsset {
  relative: string;
  size: number;
  sha256: string;
}

/**
 * `files` is sorted by path, and `sha256` is taken over its lines of path and digest, so sizes and
 * excluded names don't enter it.
 */
export interface CustomNodeInventory {
  files: ExtensionAsset[];
  bytes: number;
  /** What was left out. */
  excluded: string[];
  sha256: string;
}

const MIB = 1024 * 1024;
/**
 * Counts whatever the walk meets, excluded entries and folders too; the next limit counts only the
 * files taken in.
 */
const MAX_ENTRIES = 50_000;
const MAX_FILES = 20_000;
const MAX_FILE_BYTES = 128 * MIB;
const MAX_BYTES = 512 * MIB;
const MAX_ASSETS = 2;
const MAX_ASSET_BYTES = 8 * MIB;

/** What ComfyUI and the user write into the core. */
const NOT_OF_CORE = ['input', 'output', 'temp', 'user', 'models', '.git', 'extra_model_paths.yaml'];
/**
 * These are left out at any depth, while the folder below is left out only at exactly that path.
 */
const EXCLUDED_NAMES = ['.git', '.cache', '__pycache__', '.venv', 'venv', 'node_modules'];
const EXCLUDED_FOLDER = 'TTS-Audio-Suite/runtimes';
const WEIGHTS = /\.(safetensors|ckpt|pt|pth|bin|gguf|onnx|npy|npz|pyc|t7)$/i;
/**
 * Needs at least one folder and allows no dots before the ending, so neither `tiny.safetensors`
 * nor a path with `..` can be pinned.
 */
const ASSET_PATH = /^(?:[A-Za-z0-9_-]+\/)+[A-Za-z0-9_-]+\.safetensors$/;

export async function treeHash(directory: string, { core = false } = {}): Promise<string> {
  // The names of the core count only at its top: `models` is skipped, `comfy/models` is hashed.
  const isSkipped = ({ name, depth }: TreeEntry) =>
    name === '__pycache__' || name.endsWith('.pyc') || (core && depth === 0 && NOT_OF_CORE.includes(name));
  const lines: string[] = [];
  for await (const entry of walkTree(directory, { enters: (folder) => !isSkipped(folder) })) {
    // `enters` only keeps the walk out of a skipped folder; the folder itself still arrives as an
    // entry. As this comes before the check for links, a skipped name such as `models` may be a
    // link.
    if (isSkipped(entry) || entry.kind === 'folder') continue;
    if (entry.kind === 'link') throw new Error('COMFY_RUNTIME_SOURCE_LINK_FORBIDDEN');
    if (entry.kind === 'other') throw new Error('COMFY_RUNTIME_SOURCE_ENTRY_INVALID');
    lines.push(`${entry.relative}:${await treeFileDigest(entry)}\n`);
  }
  // Sorted, so that the order in which the disk lists its entries doesn't matter.
  return sha256(lines.sort().join(''));
}

/** The few weights that are pinned belong to it, all others don't. */
export async function inspectPreservedCustomNodes(
  directory: string,
  extensionAssets: unknown = [],
): Promise<CustomNodeInventory> {
  // Checked before the disk is looked at, so a wrong declaration fails even when the folder
  // doesn't exist.
  const pinned = pinnedAssets(extensionAssets);
  const root = lstatSync(directory, { throwIfNoEntry: false });
  if (pinned.size > 0 && root?.isSymbolicLink()) throw new Error('COMFY_RUNTIME_SOURCE_LINK_FORBIDDEN');
  const inventory: Omit<CustomNodeInventory, 'sha256'> = { files: [], bytes: 0, excluded: [] };
  // The names at the top of the folder, excluded ones too. The check for missing assets needs
  // them.
  const modules = new Set<string>();
  const isExcluded = ({ name, relative, kind }: TreeEntry) =>
    EXCLUDED_NAMES.includes(name) ||
    relative === EXCLUDED_FOLDER ||
    (WEIGHTS.test(name) && !pinned.has(relative)) ||
    kind === 'link';
  const tooLarge = () => new Error('COMFY_RUNTIME_EXTENSION_SNAPSHOT_TOO_LARGE');
  let seen = 0;

  const entries = root ? walkTree(directory, { enters: (folder) => !isExcluded(folder) }) : [];
  for await (const entry of entries) {
    const { relative, kind, depth, name } = entry;
    seen += 1;
    if (seen > MAX_ENTRIES) throw tooLarge();
    if (depth === 0) modules.add(name);
    const asset = pinned.get(relative);
    const invalid = () => new Error(`COMFY_RUNTIME_EXTENSION_ASSET_INVALID:${relative}`);
    // Must come before the exclusion, which would otherwise list a pinned path that has become a
    // link as merely left out.
    if (asset && kind !== 'file') throw invalid();
    if (isExcluded(entry)) {
      inventory.excluded.push(relative);
      continue;
    }
    if (kind !== 'file') continue;
    // The size is compared before the content is read, so a file that's too large is never hashed.
    const { size } = statSync(entry.path);
    if (size > MAX_FILE_BYTES) throw new Error(`COMFY_RUNTIME_EXTENSION_FILE_TOO_LARGE:${relative}`);
    if (asset && asset.size !== size) throw invalid();
    inventory.bytes += size;
    // The count is taken before the file is added: the 20,000th still fits, the next one fails.
    if (inventory.files.length >= MAX_FILES || inventory.bytes > MAX_BYTES) throw tooLarge();
    const digest = await treeFileDigest(entry);
    if (asset && asset.sha256 !== digest) throw invalid();
    inventory.files.push({ relative, size, sha256: digest });
  }

  const listed = new Set(inventory.files.map(({ relative }) => relative));
  // A pin is required only when its module is there. With `mine` present, `mine/gone.safetensors`
  // is missing; without a folder `absent`, `absent/tiny.safetensors` is no error.
  for (const relative of pinned.keys()) {
    if (modules.has(relative.split('/')[0]!) && !listed.has(relative)) {
      throw new Error(`COMFY_RUNTIME_EXTENSION_ASSET_MISSING:${relative}`);
    }
  }
  // Sorts by path, not by whole line as `treeHash` does: `a` comes before `a-b` here, but `a:`
  // comes after `a-b:` there. The same files can therefore give two different digests, and neither
  // order can change without breaking digests already recorded.
  inventory.files.sort((one, other) => (one.relative < other.relative ? -1 : 1));
  const lines = inventory.files.map((file) => `${file.relative}:${file.sha256}\n`);
  return { ...inventory, sha256: sha256(lines.join('')) };
}

function pinnedAssets(value: unknown): Map<string, ExtensionAsset> {
  const isAsset = (asset: unknown): asset is ExtensionAsset =>
    isObject(asset) &&
    ASSET_PATH.test(textOf(asset.relative)) &&
    isWholeNumber(asset.size) &&
    asset.size >= 1 &&
    asset.size <= MAX_ASSET_BYTES &&
    isDigest(asset.sha256);
  if (Array.isArray(value) && value.length <= MAX_ASSETS && value.every(isAsset)) {
    // The map keeps one entry for each path, so a path declared twice makes it smaller than the
    // list and fails.
    const assets = new Map(value.map((asset) => [asset.relative, asset]));
    if (assets.size === value.length) return assets;
  }
  throw new Error('COMFY_RUNTIME_EXTENSION_ASSET_DECLARATION_INVALID');
}
