// The stored state of one canvas: read as its caller's own copy, written as a payload file and a row.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { reloadIfStale } from '../database/database-image.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedSourceChanges } from '../writes/generated-output-epochs.ts';
import { restoreCanvas } from './canvas-restore.ts';
import {
  DamagedCanvas,
  readActiveSnapshotRow,
  readCanvasSnapshot,
  writeCanvasSnapshot,
} from './canvas-snapshots.ts';
import type { StoredSnapshot } from './stored-snapshot.ts';

/** Brings the image up to date with the file first, and puts a damaged canvas right. Nothing when the project has no first document yet. */
export function readSnapshot(store: ProjectStore): StoredSnapshot | undefined {
  // A reload would pull the database out from under an open transaction.
  if (!store.image.db.inTransaction) reloadIfStale(store);
  const row = readActiveSnapshotRow(store.image.db);
  try {
    return readCanvasSnapshot(store, row);
  } catch (error) {
    if (!row || store.image.db.inTransaction || !(error instanceof DamagedCanvas)) throw error;
    restoreCanvas(store, row, error);
    return readCanvasSnapshot(store, readActiveSnapshotRow(store.image.db));
  }
}

export function requireSnapshot(store: ProjectStore): StoredSnapshot {
  const snapshot = readSnapshot(store);
  if (!snapshot) throw new Error('project_not_bootstrapped');
  return snapshot;
}

/** Stores a canvas document at a revision. Only inside a write's transaction. */
export function writeSnapshot(
  store: ProjectStore,
  revision: number,
  document: CanvasDocument,
  now: number,
  before?: StoredSnapshot,
): void {
  trackGeneratedSourceChanges(store, before, document, readSnapshot);
  writeCanvasSnapshot(store, revision, document, now);
}
