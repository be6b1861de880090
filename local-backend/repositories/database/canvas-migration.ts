// From one stored canvas to several: the step from schema 11 to 12.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { withCurrentIdentities } from '../../../config/canvas-model/document/node-identity.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { type CanvasDirectoryIndex, canvasesDirectory, requireIndex } from '../canvases/canvas-directory.ts';
import {
  ACTIVE_CANVAS_KEY,
  readActiveSnapshotRow,
  readFormerHistoryRow,
  requireCanvasIdForm,
  writeCanvasHistoryRow,
  writeCanvasRow,
} from '../canvases/canvas-snapshots.ts';
import { snapshotPayload } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { requireCanonicalForm } from './canonical-form.ts';
import { readMeta, writeMeta } from './meta-table.ts';
import { keepMigrationCopy, withPluginNodeNames } from './schema-migrations.ts';

export function migrateCanvasSnapshots(store: ProjectStore, openingBytes: Uint8Array | undefined): void {
  const { projectId, projectsRoot } = store;
  const { db } = store.image;
  if (readMeta(db, 'schema_version') !== '11') return;
  keepMigrationCopy(store, 'canvas-scopes-v12', openingBytes);
  db.transaction(() => {
    const row = readActiveSnapshotRow(db);
    if (row) {
      const { document } = store.documents.read(row.document_json);
      const index = requireIndex(projectsRoot, projectId);
      const active = requireCanvasIdForm(
        document.canonicalCanvasId ?? directoryCanvas(index, document) ?? projectId,
      );
      const history = readFormerHistoryRow(db);
      writeMeta(db, ACTIVE_CANVAS_KEY, active);
      writeCanvasRow(db, active, row.document_json, document, row.updated_at);
      if (history) writeCanvasHistoryRow(store, history.past, history.future);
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
  const text = readFileSync(file, 'utf8');
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    // It keeps its bytes, and says what is wrong when that canvas is opened.
  }
  if (!isObject(stored)) return;
  const document = canonicalCanvas(store, { ...withPluginNodeNames(stored), canonicalCanvasId: canvasId });
  if (document) {
    writeCanvasRow(store.image.db, canvasId, snapshotPayload(store, document), document, now);
  } else {
    // Opening that canvas will fail, but its nodes are known.
    const nodes = listOf(stored.nodes).filter(isObject) as unknown as CanvasDocument['nodes'];
    writeCanvasRow(store.image.db, canvasId, text, { nodes }, now);
  }
}

function canonicalCanvas(store: ProjectStore, stored: JsonObject): CanvasDocument | undefined {
  try {
    return requireCanonicalForm(store, withCurrentIdentities(stored));
  } catch {
    return undefined;
  }
}
