// The one way in which a project changes: check the basis, write in one transaction, append one ledger entry,
// save the image, and put everything back when any of it fails.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type {
  RecordedWrite,
  RevisionConflict,
  StoreWriteResult,
} from '../../../config/contracts/project-answers.ts';
import { requireSnapshot, writeSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import { savedWrite, Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from './ledger.ts';

export interface WriteMoment {
  /** The addressed canvas before the write. */
  current: StoredSnapshot;
  /** The revision that this write produces. */
  revision: number;
  now: number;
}

/** A change to record. The tables that it touches beside the canvas are written before it is answered. */
export interface RevisionedChange<Detail extends object = object> {
  ledger: { action: string; summary?: string; payload?: unknown };
  /** The canvas document to store; left out when the write leaves the canvas as it is. */
  document?: CanvasDocument;
  /** Members that this kind of write adds to its answer. */
  detail?: Detail;
}

/**
 * A write based on `expectedRevision`; a stale basis answers the conflict. `middle` runs inside the transaction and
 * may write any table.
 */
export function revisionedWrite<Detail extends object = object, Kept = never>(
  store: ProjectStore,
  expectedRevision: unknown,
  middle: (moment: WriteMoment) => RevisionedChange<Detail> | Unchanged<Kept>,
): (StoreWriteResult & Detail) | RevisionConflict | Kept {
  const current = requireSnapshot(store);
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  return commitRevision(store, current, middle);
}

/**
 * The same for a writer that has checked a basis of its own against `current`, or needs none. The document answered is
 * the store's own, as in change events: the way to any other thread copies it.
 */
export function commitRevision<Detail extends object = object, Kept = never>(
  store: ProjectStore,
  current: StoredSnapshot,
  middle: (moment: WriteMoment) => RevisionedChange<Detail> | Unchanged<Kept>,
): (StoreWriteResult & Detail) | Kept {
  const moment = momentAfter(current);
  return savedWrite<(StoreWriteResult & Detail) | Kept>(store, () => {
    const change = middle(moment);
    if (change instanceof Unchanged) return change;
    const written = writeRevision(store, moment, change);
    const { document } = requireSnapshot(store).stored;
    return { ...written, document, updatedAt: moment.now, ...(change.detail as Detail) };
  });
}

/** A write that leaves every canvas as it is, and so answers no copy of one. `middle` answers the ledger entry. */
export function recordedWrite(
  store: ProjectStore,
  expectedRevision: unknown,
  middle: (moment: WriteMoment) => RevisionedChange['ledger'],
  /** For what names its own ledger entry; within the same transaction. */
  end?: (written: RecordedWrite, moment: WriteMoment) => void,
): RecordedWrite | RevisionConflict {
  const current = requireSnapshot(store);
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const moment = momentAfter(current);
  return savedWrite<RecordedWrite>(store, () => {
    const written = writeRevision(store, moment, { ledger: middle(moment) });
    end?.(written, moment);
    return written;
  });
}

function momentAfter(current: StoredSnapshot): WriteMoment {
  return { current, revision: current.revision + 1, now: Date.now() };
}

function writeRevision(
  store: ProjectStore,
  { current, revision, now }: WriteMoment,
  { document, ledger: { action, summary, payload } }: RevisionedChange,
): RecordedWrite {
  if (document) writeSnapshot(store, revision, document, now, current);
  else store.image.db.run('UPDATE snapshots SET revision = ?, updated_at = ? WHERE id = 1', revision, now);
  const ledgerId = appendLedger(store, revision, action, summary, payload);
  return { ok: true, projectId: store.projectId, revision, ledgerId };
}

export function revisionConflict(store: ProjectStore, current: StoredSnapshot): RevisionConflict {
  return { ok: false, error: 'revision_conflict', current: { projectId: store.projectId, ...current } };
}
