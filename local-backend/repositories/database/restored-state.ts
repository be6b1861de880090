// What came back as an older state is marked as such, until somebody works on it: whoever opens it is told from when it is.
import type { RestoredState } from '../../../config/contracts/project-answers.ts';
import { canvasLedgerRevision, readActiveSnapshotRow } from '../canvases/canvas-snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from '../writes/ledger.ts';
import { readMeta, writeMeta } from './meta-table.ts';

interface Restoration extends RestoredState {
  /** Left out for the whole project. */
  canvasId?: string;
  /** That of the write which put the older state in place. */
  revision: number;
  reason: string;
}

const KEY = 'restored_state:';

/** Only inside a write that stores it. */
export function noteRestored(
  store: ProjectStore,
  { canvasId = '', revision, from, reason }: Restoration,
): void {
  writeMeta(store.image.db, KEY + canvasId, JSON.stringify({ revision, from }));
  const time = from === null ? 'nothing readable' : new Date(from).toISOString();
  console.error('PROJECT_OLDER_STATE_RESTORED', store.projectId, canvasId, time, reason);
}

/** Nothing when the canvas is as it was left, or was changed since. */
export function restoredState(store: ProjectStore, canvasId: string): RestoredState | undefined {
  const lastChange = canvasLedgerRevision(store, canvasId);
  for (const key of [KEY + canvasId, KEY]) {
    const text = readMeta(store.image.db, key);
    const { revision = -1, from = null }: Partial<Restoration> = text === undefined ? {} : JSON.parse(text);
    if (revision >= lastChange) return { from };
  }
  return undefined;
}

/**
 * A copy took the place of the database. Unless it is as new as the last save, its state gets a revision that nobody has
 * seen yet: a window that knows later ones must not take it for its own.
 */
export function continueFromCopy(
  store: ProjectStore,
  lastRevision: number | undefined,
  reason: string,
): void {
  const { db } = store.image;
  const active = readActiveSnapshotRow(db);
  if (!active) return;
  const from = active.updated_at;
  if (lastRevision !== undefined && lastRevision <= active.revision) {
    console.error('PROJECT_DATABASE_RESTORED', store.projectId, new Date(from).toISOString(), reason);
    return;
  }
  const revision = Math.max(active.revision, lastRevision ?? 0) + 1;
  db.transaction(() => {
    db.run('UPDATE snapshots SET revision = ? WHERE id = 1', revision);
    appendLedger(store, revision, 'project.restore', '从恢复副本恢复项目', { from, reason });
    noteRestored(store, { revision, from, reason });
  });
}
