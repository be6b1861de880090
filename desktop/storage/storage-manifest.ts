// Every file of a folder with its size and digest: the proof that a copy is whole. Runs on a thread of its own.
import { createHash } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, openSync, readdirSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '../../local-backend/files/error-code.ts';

export interface StorageManifestEntry {
  /** From the root on, with "/" between the names. */
  path: string;
  size: number;
  sha256: string;
}

const BLOCK = 1024 * 1024;
const names = new Intl.Collator('en');

/** Depth first, each folder in the order of its names. Links and special files are no storage. */
export function* storageFiles(root: string, above = ''): Generator<{ file: string; path: string }> {
  const entries = readdirSync(root, { withFileTypes: true });
  for (const entry of entries.sort((one, other) => names.compare(one.name, other.name))) {
    const file = join(root, entry.name);
    const path = above + entry.name;
    if (entry.isSymbolicLink()) throw new Error('STORAGE_SOURCE_SYMLINK_UNSUPPORTED');
    if (entry.isDirectory()) yield* storageFiles(file, `${path}/`);
    else if (entry.isFile()) yield { file, path };
    else throw new Error('STORAGE_SOURCE_ENTRY_UNSUPPORTED');
  }
}

/** A root that isn't there is empty. */
export function storageManifest(root: string, leftOut?: string): StorageManifestEntry[] {
  const block = Buffer.allocUnsafe(BLOCK);
  try {
    return Array.from(storageFiles(root), ({ file, path }) => ({ file, path }))
      .filter(({ path }) => path !== leftOut)
      .map(({ file, path }) => ({ path, ...digestOf(file, block) }));
  } catch (error) {
    if (errorCode(error) === 'ENOENT' && (error as { path?: string }).path === root) return [];
    throw error;
  }
}

export const manifestDigest = (manifest: readonly StorageManifestEntry[]): string =>
  createHash('sha256')
    .update(JSON.stringify(manifest.map(({ path, size, sha256 }) => ({ path, size, sha256 }))))
    .digest('hex');

const changes = ({ size, mtimeNs, ctimeNs }: BigIntStats) => `${size}:${mtimeNs}:${ctimeNs}`;

function digestOf(path: string, block: Buffer): { size: number; sha256: string } {
  const file = openSync(path, 'r');
  try {
    const before = fstatSync(file, { bigint: true });
    const hash = createHash('sha256');
    let size = 0;
    for (let count = readSync(file, block); count > 0; count = readSync(file, block)) {
      hash.update(block.subarray(0, count));
      size += count;
    }
    const isSame = changes(before) === changes(fstatSync(file, { bigint: true }));
    if (!isSame || BigInt(size) !== before.size) throw new Error('STORAGE_SOURCE_CHANGED');
    return { size, sha256: hash.digest('hex') };
  } finally {
    closeSync(file);
  }
}
