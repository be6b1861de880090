// Lists every model and metadata file below the model folders. Each folder is read once, also where roots overlap.

import type { Dirent, Stats } from 'node:fs';
import { lstatSync, readdirSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { isObject } from '../../../config/contracts/json-values.ts';
import { isInside } from '../../files/contained-path.ts';
import { errorCode, isAccessError } from '../../files/error-code.ts';
import { isRuntimeDependency, isVoiceAsset, MODEL_EXTENSIONS } from './model-classification.ts';

/** Size, and time of the last change in whole milliseconds. */
export type FileStamp = [size: number, modified: number];

export interface DirectoryInventory {
  files: Map<string, FileStamp>;
  /** Model files in the order in which they were met. */
  candidates: string[];
  /** The first root below which each was met. */
  scopes: Map<string, string>;
}

export interface WalkRules {
  /** Names in lower case. */
  metadataNames: ReadonlySet<string>;
  /** The committed index: a folder that holds some of it must not look empty because it can't be read. */
  known: readonly unknown[];
  /** Throws when nobody waits for the result any more. */
  checkpoint(): void;
}

const DEEPEST_LEVEL = 12;
/** The walk is synchronous for speed; after so many folders it lets others have their turn. */
const FOLDERS_IN_A_ROW = 64;

export async function readDirectoryIndex(
  roots: readonly string[],
  { metadataNames, known, checkpoint }: WalkRules,
): Promise<DirectoryInventory> {
  const inventory: DirectoryInventory = { files: new Map(), candidates: [], scopes: new Map() };
  const listings = new Map<string, Dirent[]>();

  function passOver(error: unknown, folder: string, isRoot: boolean): void {
    const holdsModels = () =>
      known.some(
        (model) => isObject(model) && typeof model.filePath === 'string' && isInside(folder, model.filePath),
      );
    const isClosed = !isRoot && isAccessError(error) && !holdsModels();
    if (errorCode(error) !== 'ENOENT' && !isClosed) throw error;
  }

  function list(folder: string, isRoot: boolean): Dirent[] {
    const listed = listings.get(folder);
    if (listed) return listed;
    let entries: Dirent[] = [];
    try {
      entries = readdirSync(folder, { withFileTypes: true });
    } catch (error) {
      passOver(error, folder, isRoot);
    }
    listings.set(folder, entries);
    return entries;
  }

  function meet(root: string, path: string, way: string, name: string): void {
    const extension = extname(name).toLowerCase();
    const isCandidate = MODEL_EXTENSIONS.has(extension) && !isVoiceAsset(root, way, extension);
    if (!isCandidate && !metadataNames.has(name.toLowerCase())) return;
    if (!inventory.files.has(path)) {
      let found: Stats | undefined;
      try {
        found = lstatSync(path, { throwIfNoEntry: false });
      } catch (error) {
        // A folder may tell the names in it and nothing more.
        passOver(error, dirname(path), way === name);
      }
      if (!found?.isFile()) return;
      inventory.files.set(path, [found.size, Math.trunc(found.mtimeMs)]);
    }
    if (!isCandidate || inventory.scopes.has(path)) return;
    inventory.candidates.push(path);
    inventory.scopes.set(path, root);
  }

  let folders = 0;
  async function walk(root: string, folder: string, above: string, level: number): Promise<void> {
    folders += 1;
    if (folders % FOLDERS_IN_A_ROW === 0) await new Promise(setImmediate);
    checkpoint();
    const entries = list(folder, level === 0);
    checkpoint();
    for (const entry of entries) {
      if (entry.isSymbolicLink() || entry.name.startsWith('.')) continue;
      const path = join(folder, entry.name);
      const way = above + entry.name;
      if (isRuntimeDependency('', entry.name)) continue;
      if (entry.isDirectory()) {
        if (level < DEEPEST_LEVEL) await walk(root, path, `${way}/`, level + 1);
      } else if (entry.isFile()) {
        meet(root, path, way, entry.name);
      }
    }
  }

  for (const root of roots) {
    if (!isRuntimeDependency(root, '')) await walk(root, root, '', 0);
  }
  return inventory;
}
