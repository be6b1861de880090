// The file that holds the user's model folders and the index of what was found in them. A broken one never stops the
// catalogue: the last good state serves on, or the file is put aside and the catalogue begins anew.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isObject } from '../../../config/contracts/json-values.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { atomicJson, replaceFileSync } from '../../files/atomic-file.ts';
import { parseCatalogJson, sha256 } from '../../files/catalog-files.ts';
import { errorCode } from '../../files/error-code.ts';
import type { FileStamp } from './model-walk.ts';

const MAX_ROOTS = 16;

/** Members that nobody here knows survive every write. */
export interface ModelCatalogState {
  /** Null or absent: the folders are found automatically. */
  configuredRoots?: string[] | null;
  /** Older names of the same. */
  roots?: string[];
  manualRoots?: string[];
  updatedAt?: number;
  scannedAt?: number;
  /** Of everything that the index was made from; "" when it has to be made anew. */
  signature?: string;
  indexedRoots?: string[];
  fileMetadata?: [string, FileStamp][];
  indexDeclarationsKey?: string;
  indexConfigurationKey?: string;
  classificationVersion?: number;
  indexIdentityVersion?: number;
  models?: ModelCatalogEntry[];
}

class InvalidRoots extends Error {}

/** Absolute paths, each once, in the order given. */
export function normalizeModelRoots(roots: unknown): string[] {
  if (!Array.isArray(roots) || roots.length < 1 || roots.length > MAX_ROOTS) {
    throw new InvalidRoots('invalid_model_roots');
  }
  if (!roots.every((root) => typeof root === 'string' && isAbsolute(root))) {
    throw new InvalidRoots('model_root_must_be_absolute');
  }
  return [...new Set(roots.map((root: string) => resolve(root)))];
}

/** Null when the user configured none. */
export function configuredRootsOf(state: ModelCatalogState): string[] | null {
  if (Object.hasOwn(state, 'configuredRoots')) {
    return state.configuredRoots === null ? null : normalizeModelRoots(state.configuredRoots);
  }
  const older = state.roots?.length ? state.roots : state.manualRoots;
  return Array.isArray(older) && older.length ? normalizeModelRoots(older) : null;
}

export function createCatalogStateFile(file: string) {
  let lastValid: ModelCatalogState | undefined;
  /** Of the file that the last valid state was read from. */
  let lastStamp: string | undefined;

  /** Another writer may have left only part of a new file: who can live with that gets the last good state. */
  function read(allowLastValid: boolean): ModelCatalogState {
    let bytes: Buffer;
    let stamp: string;
    try {
      stamp = stampOf(file);
      if (lastValid && stamp === lastStamp) return lastValid;
      bytes = readFileSync(file);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return {};
      throw error;
    }
    try {
      const state = parseCatalogJson(bytes);
      if (!isObject(state)) throw new SyntaxError('model_catalog_state_not_object');
      configuredRootsOf(state);
      lastValid = state;
      lastStamp = stamp;
      return state;
    } catch (error) {
      if (!(error instanceof SyntaxError) && !(error instanceof InvalidRoots)) throw error;
      if (lastValid && allowLastValid) return lastValid;
      if (lastValid) throw error;
      putAside(file, bytes);
      return {};
    }
  }

  async function write(state: ModelCatalogState): Promise<void> {
    await atomicJson(file, state);
    lastValid = state;
    lastStamp = undefined;
  }

  return Object.freeze({ read, write });
}

function stampOf(file: string): string {
  const { ino, size, mtimeNs, ctimeNs } = statSync(file, { bigint: true });
  return [ino, size, mtimeNs, ctimeNs].join(':');
}

function putAside(file: string, bytes: Buffer): void {
  const backup = join(dirname(file), `models.corrupt-${sha256(bytes)}.json`);
  if (!existsSync(backup) || !readFileSync(backup).equals(bytes)) replaceFileSync(backup, bytes);
}
