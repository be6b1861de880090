// What has been decided about the place of a storage folder, and how far a move has come.
import { lstatSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isDigest, isObject, parsedJson } from '../../config/contracts/json-values.ts';
import {
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../../local-backend/files/atomic-file.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';

export interface StorageMigrationJournal {
  schemaVersion?: 1;
  operationId?: string;
  status: 'idle' | 'pending' | 'complete' | 'failed';
  source?: string;
  target?: string;
  files?: number;
  bytes?: number;
  createdAt?: number;
  /** Of the proven copy, while it is not in its place. */
  preparedManifestSha256?: string;
  projectPathsRebased?: boolean;
  /** The names of projects that came along as they were, since nobody can read them. */
  damagedProjects?: readonly string[];
  manifestSha256?: string;
  completedAt?: number;
  failedAt?: number;
  error?: string;
  relocationError?: string;
  recoveredAt?: number;
}

/** Lies in the copy, and with it in the target: it tells a published copy from any other folder. */
export interface StoragePublicationMarker {
  operationId: string;
  source: string;
  target: string;
  sourceDigest: string;
  preparedDigest: string;
  projectPathsRebased: boolean;
}

type Identity = Pick<StoragePublicationMarker, 'operationId' | 'source' | 'target'>;

const STATES: readonly unknown[] = ['idle', 'pending', 'complete', 'failed'];
const MAX_MARKER_BYTES = 128 * 1024;

/** A damaged journal stays on disk as it is. */
export function readStorageJournal(path: string): StorageMigrationJournal {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { status: 'idle' };
    text = '';
  }
  const journal = parsedJson(text);
  if (isObject(journal) && STATES.includes(journal.status)) {
    return journal as unknown as StorageMigrationJournal;
  }
  return { status: 'failed', error: 'STORAGE_JOURNAL_CORRUPT', recoveredAt: Date.now() };
}

export function writeStorageRecord(path: string, record: object): void {
  mkdirSync(dirname(path), { recursive: true });
  const temporary = `${path}.tmp`;
  rmSync(temporary, { force: true });
  writeFlushedFileSync(temporary, `${JSON.stringify(record, null, 2)}\n`, 'wx', 0o600);
  renameSyncWithSharingRetry(temporary, path);
  flushNames(dirname(path));
}

export const markerName = (operationId: string): string => `.fabrio-storage-published-${operationId}.json`;

/** Nothing where there is none; a marker of another move is never taken for this one's. */
export function readPublicationMarker(
  folder: string,
  { operationId, source, target }: Identity,
): StoragePublicationMarker | undefined {
  const path = join(folder, markerName(operationId));
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found) return undefined;
  const marker =
    found.isFile() && found.size <= MAX_MARKER_BYTES ? parsedJson(readFileSync(path, 'utf8')) : {};
  const isValid =
    isObject(marker) &&
    marker.operationId === operationId &&
    marker.source === source &&
    marker.target === target &&
    isDigest(marker.sourceDigest) &&
    isDigest(marker.preparedDigest) &&
    typeof marker.projectPathsRebased === 'boolean';
  if (!isValid) throw new Error('STORAGE_PUBLICATION_IDENTITY_INVALID');
  return marker as unknown as StoragePublicationMarker;
}

export function requireAbsoluteDirectory(value: unknown, code = 'STORAGE_TARGET_INVALID'): string {
  const path = typeof value === 'string' ? value.trim() : '';
  if (!path || !isAbsolute(path)) throw new Error(code);
  return resolve(path);
}
