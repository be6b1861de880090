// Walks through a folder without holding up the thread, depth first, each folder in the order of its names.
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isAccessError } from './error-code.ts';
import { hashInBlocks } from './metered-copy.ts';

export interface TreeEntry {
  path: string;
  /** From the folder on, with "/" between the names. */
  relative: string;
  name: string;
  kind: 'file' | 'folder' | 'link' | 'other';
  /** 0 directly in the folder. */
  depth: number;
}

export interface TreeWalk {
  /** Whether to go on inside a folder; by default always. Links are never followed. */
  enters?(folder: TreeEntry): boolean;
  /** Folders that can't be read are passed over. */
  skipsUnreadable?: boolean;
}

const names = new Intl.Collator('en');

export async function* walkTree(
  folder: string,
  { enters = () => true, skipsUnreadable = false }: TreeWalk = {},
  above = '',
  depth = 0,
): AsyncGenerator<TreeEntry> {
  const found = await readdir(folder, { withFileTypes: true }).catch((error) => {
    if (skipsUnreadable) return [];
    throw error;
  });
  for (const each of found.sort((one, other) => names.compare(one.name, other.name))) {
    const { name } = each;
    const kind = each.isSymbolicLink()
      ? 'link'
      : each.isDirectory()
        ? 'folder'
        : each.isFile()
          ? 'file'
          : 'other';
    const entry: TreeEntry = { path: join(folder, name), relative: above + name, name, kind, depth };
    yield entry;
    if (kind === 'folder' && enters(entry)) {
      yield* walkTree(entry.path, { enters, skipsUnreadable }, `${entry.relative}/`, depth + 1);
    }
  }
}

/** Before a folder gets the name under which it counts: its content has to outlast a power cut that its name outlasts. */
export async function flushTree(folder: string): Promise<void> {
  for await (const { path, kind } of walkTree(folder)) {
    if (kind !== 'file') continue;
    const file = await open(path, 'r+').catch((error) => {
      // One that nobody may write to is left to the system.
      if (!isAccessError(error)) throw error;
    });
    try {
      await file?.sync();
    } finally {
      await file?.close();
    }
  }
}

/** The digest of a file of any size. */
export async function treeFileDigest({ path }: TreeEntry): Promise<string> {
  return (await hashInBlocks(path)).sha256;
}
