// The append-only record of a project's writes.
import { currentCanvasId } from '../canvases/canvas-snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';

const OPERATIONS_FOLDER = 'sessions/project/operations/objects';
const MAX_ACTION_LENGTH = 120;
const MAX_SUMMARY_LENGTH = 1000;

/** Called after the canvas snapshot is written, so that the entry belongs to the canvas just written. */
export function appendLedger(
  store: ProjectStore,
  revision: number,
  action: string,
  summary?: string,
  payload: unknown = {},
): number {
  const { db } = store.image;
  const { lastInsertRowid } = db.run(
    'INSERT INTO ledger (revision, action, summary, payload_json, created_at) VALUES (?, ?, ?, ?, ?)',
    revision,
    String(action).slice(0, MAX_ACTION_LENGTH),
    String(summary ?? '').slice(0, MAX_SUMMARY_LENGTH),
    store.payloadFiles.put(payload, OPERATIONS_FOLDER),
    Date.now(),
  );
  // A later entry at an existing revision, as a clean-up makes one, must not take the revision from its canvas.
  db.run(
    'INSERT OR IGNORE INTO canvas_ledger_scopes (revision, canvas_id) VALUES (?, ?)',
    revision,
    store.canvasScopeId ?? currentCanvasId(store),
  );
  return lastInsertRowid;
}
