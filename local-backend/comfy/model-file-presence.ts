// Whether a model file that a workflow names is there, told without starting ComfyUI.
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isNonBlank, isNonEmptyText, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { walkTree } from '../files/tree-files.ts';
import { comfyCore } from './comfy-folders.ts';

const MAX_ENTRIES = 50_000;
/** Of folders below the one of all models. */
const MAX_LEVELS = 4;

/** What a run was compiled to: its parts, each with its files. */
export interface ExecutionFiles {
  artifacts?: unknown;
  loras?: unknown;
}

/** Never fails. */
export async function staticModelPresent(
  managedRoot: unknown,
  name: unknown,
  execution?: ExecutionFiles,
): Promise<boolean> {
  if (!isNonBlank(managedRoot) || !isNonBlank(name)) return false;
  // A name can belong to several files of the run, so all entries with exactly this name are
  // gathered.
  const indexed = [...listOf(execution?.artifacts), ...listOf(execution?.loras)]
    .flatMap((part) => listOf(objectOf(part).files))
    .map(objectOf)
    .filter(({ runtimeName }) => runtimeName === name);
  const isPlaced = ({ filePath }: { filePath?: unknown }) => isNonEmptyText(filePath) && isAbsolute(filePath);
  // The recorded places decide only if every entry has an absolute one, and then all must hold.
  // Otherwise the models folder is searched by name.
  if (indexed.length > 0 && indexed.every(isPlaced)) {
    return (await Promise.all(indexed.map(isUnchanged))).every(Boolean);
  }
  return isAmongModels(join(comfyCore(managedRoot.trim()), 'models'), name);
}

async function isUnchanged({
  filePath,
  realPath,
}: {
  filePath?: unknown;
  realPath?: unknown;
}): Promise<boolean> {
  try {
    // Throws for a missing file, which the catch turns into false. Where a real path was recorded,
    // both must lead to the same target, so a link that now points elsewhere fails; an empty file
    // counts as absent.
    const found = await realpath(String(filePath));
    const comparable = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path);
    const isSame = !isNonEmptyText(realPath) || comparable(await realpath(realPath)) === comparable(found);
    const file = await stat(found);
    return isSame && file.isFile() && file.size > 0;
  } catch {
    return false;
  }
}

async function isAmongModels(folder: string, name: string): Promise<boolean> {
  // Only the last part of the name is compared, without regard to case: "styles\Ink.safetensors"
  // finds "ink.safetensors" in whichever folder the walk reaches.
  const wanted = name.replaceAll('\\', '/').split('/').at(-1)?.toLowerCase();
  let seen = 0;
  const entries = walkTree(folder, { skipsUnreadable: true, enters: ({ depth }) => depth < MAX_LEVELS });
  for await (const entry of entries) {
    seen += 1;
    // Folders and links count too. Past the limit the answer is false, even if the file lies
    // further on.
    if (seen > MAX_ENTRIES) return false;
    if (entry.kind !== 'folder' && entry.name.toLowerCase() === wanted) return true;
  }
  return false;
}
