// From one stored canvas to several: the step from schema 11 to 12.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { portableProjectDocument } from '../../config/contracts/canonical-document.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import {
  type CanvasDirectoryIndex,
  canvasesDirectory,
  readCanvasDocument,
  requireCanvasId,
  requireIndex,
} from './canvas-directory.ts';
import { readMeta, writeMeta } from './meta-table.ts';
import type { ProjectStore } from './project-store.ts';
import { keepMigrationCopy } from './schema-migrations.ts';
import { snapshotPayload } from './stored-snapshot.ts';

export function migrateCanvasSnapshots(store: ProjectStore, openingBytes: Uint8Array | undefined): void {
  const { projectId } = store;
  const { db } = store.image;
  if (readMeta(db, 'schema_version') !== '11') return;
  keepMigrationCopy(store, 'canvas-scopes-v12', openingBytes);
  db.transaction(() => {
    const row = db.get<{ document_json: string; updated_at: number }>(
      'SELECT document_json, updated_at FROM snapshots WHERE id = 1',
    );
    if (row) {
      const { document } = store.documents.read(row.document_json);
      const index = requireIndex(store.projectsRoot, projectId);
      const active = document.canonicalCanvasId ?? directoryCanvas(index, document) ?? projectId;
      if (requireCanvasId(active) !== active) throw new Error('canvas_id_invalid');
      const history = db.get<{ past: string; future: string }>(
        'SELECT past_json AS past, future_json AS future FROM canvas_history WHERE id = 1',
      );
      insertCanvas(store, active, row.document_json, document, row.updated_at, history);
      writeMeta(db, 'canonical_canvas_id', active);
      for (const canvasId of [projectId, ...index.canvases.map((entry) => entry.canvasId)]) {
        if (canvasId !== active) takeOverCanvasFile(store, canvasId, row.updated_at);
      }
    }
    writeMeta(db, 'schema_version', '12');
  });
}

/** Which canvas the directory takes for the stored one; a switch that never took effect does not count. */
function directoryCanvas(index: CanvasDirectoryIndex, document: CanvasDocument): string | undefined {
  const pending =
    Number.isInteger(index.transitionRevision) &&
    index.transitionIdentityRequired === true &&
    document.canonicalCanvasId !== index.currentCanvasId;
  return pending ? index.previousCanvasId : index.currentCanvasId;
}

/**
 * Gives a canvas that lived in its file alone a row of its own. Without one, the next edit of another canvas would
 * take its nodes for deleted ones and drop what plug-ins keep with them.
 */
function takeOverCanvasFile(store: ProjectStore, canvasId: string, now: number): void {
  const file = join(canvasesDirectory(store.projectsRoot, store.projectId), `${canvasId}.json`);
  if (!existsSync(file)) return;
  try {
    const document = {
      ...portableProjectDocument(readCanvasDocument(file, canvasId)),
      canonicalCanvasId: canvasId,
    };
    insertCanvas(store, canvasId, snapshotPayload(store, document), document, now);
  } catch {
    // A damaged file keeps its bytes and says what is wrong when that canvas is opened.
  }
}

function insertCanvas(
  store: ProjectStore,
  canvasId: string,
  reference: string,
  document: CanvasDocument,
  now: number,
  history = { past: '[]', future: '[]' },
): void {
  store.image.db.run(
    `INSERT OR REPLACE INTO canvas_snapshots
       (canvas_id, document_json, node_ids_json, past_json, future_json, updated_at) VALUES (?, ?, ?, ?, ?, ?)`,
    canvasId,
    reference,
    JSON.stringify(document.nodes.map(({ id }) => id)),
    history.past,
    history.future,
    now,
  );
}
