// The canvases of one project in its one database: a row with document and history for each, of which one is active.
// All share the project's revision; the ledger tells which revision belongs to which canvas.
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { authorityText } from '../../../config/canvas-model/document/authority-hash.ts';
import { generatedOutputAuditActions } from '../../../config/contracts/audit-actions.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import { errorCode, isAccessError } from '../../files/error-code.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import { noteOtherWriter } from '../projects/other-writers.ts';
import type { ProjectStore, StoreImage } from '../projects/project-store.ts';
import { canvasesDirectory, readCanvasDocument } from './canvas-directory.ts';
import { soundIndex } from './canvas-directory-repair.ts';
import type { StoredDocument } from './stored-documents.ts';
import { type StoredSnapshot, snapshotPayload, storedSnapshot } from './stored-snapshot.ts';

export const ACTIVE_CANVAS_KEY = 'canonical_canvas_id';

/** The row that holds the project's revision and the active canvas. */
export interface ActiveSnapshotRow {
  revision: number;
  document_json: string;
  updated_at: number;
}

export interface CanvasHistoryTexts {
  past: string;
  future: string;
}

// A view lives as long as the image that it shows.
const views = new WeakMap<StoreImage, Map<string, ProjectStore>>();

/** The same store bound to one canvas. */
export function scopedCanvasStore(store: ProjectStore, canvasId?: string): ProjectStore {
  if (canvasId === undefined || canvasId === store.canvasScopeId) return store;
  requireCanvasIdForm(canvasId);
  let ofImage = views.get(store.image);
  if (!ofImage) {
    ofImage = new Map();
    views.set(store.image, ofImage);
  }
  let view = ofImage.get(canvasId);
  if (!view) {
    view = Object.freeze({ ...store, canvasScopeId: canvasId });
    ofImage.set(canvasId, view);
  }
  return view;
}

/** The active canvas: the one that operations without a view address. */
export function currentCanvasId(store: ProjectStore): string {
  return readMeta(store.image.db, ACTIVE_CANVAS_KEY) ?? store.projectId;
}

/** Refuses a canvas that was removed, or that the project never had. */
export function assertCanvas(store: ProjectStore, canvasId: string): void {
  requireCanvasIdForm(canvasId);
  const isRemoved = readMeta(store.image.db, `deleted_canvas:${canvasId}`) !== undefined;
  const exists = () =>
    canvasId === store.projectId || soundIndex(store).canvases.some((entry) => entry.canvasId === canvasId);
  if (isRemoved || !exists()) throw new Error('canvas_not_found');
}

/** The database is sound, but the file of a canvas in it is lost or damaged. */
export class DamagedCanvas extends Error {
  /** What the database holds in place of the canvas. */
  readonly column: string;

  constructor(column: string, cause: unknown) {
    const isMissing = errorCode(cause) === 'ENOENT';
    super(isMissing ? 'project_payload_file_missing' : (cause as Error).message, { cause });
    this.column = column;
  }
}

function readStored(store: ProjectStore, column: string): StoredDocument {
  try {
    return store.documents.read(column);
  } catch (cause) {
    // What is only out of reach for a moment is no damage.
    if (isAccessError(cause)) throw cause;
    throw new DamagedCanvas(column, cause);
  }
}

/** Nothing when there is no row, since the project has no first document yet. */
export function readCanvasSnapshot(
  store: ProjectStore,
  active: ActiveSnapshotRow | undefined,
): StoredSnapshot | undefined {
  if (!active) return undefined;
  const { canvasScopeId } = store;
  if (canvasScopeId === undefined) {
    return storedSnapshot(active.revision, readStored(store, active.document_json), active.updated_at);
  }
  assertCanvas(store, canvasScopeId);
  const row = canvasScopeId === currentCanvasId(store) ? active : readCanvasRow(store, canvasScopeId);
  const stored = row ? readStored(store, row.document_json) : readCanvasFile(store, canvasScopeId);
  return storedSnapshot(
    active.revision,
    namedAfter(store, canvasScopeId, stored),
    row?.updated_at ?? active.updated_at,
  );
}

/** Without a view, a document that names another canvas makes that one active. */
export function writeCanvasSnapshot(
  store: ProjectStore,
  revision: number,
  document: CanvasDocument,
  now: number,
): void {
  const { canvasScopeId, projectId } = store;
  const { db } = store.image;
  const activeId = currentCanvasId(store);
  const named = document.canonicalCanvasId;
  const canvasId = canvasScopeId ?? named ?? activeId;
  if (canvasScopeId === undefined) requireCanvasIdForm(canvasId);
  else assertCanvas(store, canvasScopeId);
  if (named !== undefined && named !== canvasId) throw new Error('canvas_scope_mismatch');

  const isComplete = named !== undefined || canvasId === projectId;
  const reference = snapshotPayload(
    store,
    isComplete ? document : { ...document, canonicalCanvasId: canvasId },
  );
  writeCanvasRow(db, canvasId, reference, document, now);
  if (canvasScopeId !== undefined && canvasId !== activeId) {
    db.run('UPDATE snapshots SET revision = ?, updated_at = ? WHERE id = 1', revision, now);
    return;
  }
  db.run(
    'UPDATE snapshots SET revision = ?, document_json = ?, updated_at = ? WHERE id = 1',
    revision,
    reference,
    now,
  );
  writeMeta(db, ACTIVE_CANVAS_KEY, canvasId);
  mirrorActiveHistory(db, canvasId);
}

export function readCanvasHistoryRow(store: ProjectStore): CanvasHistoryTexts | undefined {
  return store.image.db.get<CanvasHistoryTexts>(
    'SELECT past_json AS past, future_json AS future FROM canvas_snapshots WHERE canvas_id = ?',
    store.canvasScopeId ?? currentCanvasId(store),
  );
}

/** Of the one canvas that projects had once. Its later copies are for earlier versions, and nobody has signed them. */
export const readFormerHistoryRow = (db: ProjectDatabase): CanvasHistoryTexts | undefined =>
  db.get('SELECT past_json AS past, future_json AS future FROM canvas_history WHERE id = 1');

/** A canvas without a row gets one first, of its present document. */
export function writeCanvasHistoryRow(store: ProjectStore, past: string, future: string): void {
  const { db } = store.image;
  const activeId = currentCanvasId(store);
  const canvasId = store.canvasScopeId ?? activeId;
  if (!db.get('SELECT 1 FROM canvas_snapshots WHERE canvas_id = ?', canvasId)) {
    const snapshot = readCanvasSnapshot(store, readActiveSnapshotRow(db));
    if (!snapshot) return;
    const { document } = snapshot.stored;
    writeCanvasRow(db, canvasId, snapshotPayload(store, document), document, snapshot.updatedAt);
  }
  db.run(
    'UPDATE canvas_snapshots SET past_json = ?, future_json = ? WHERE canvas_id = ?',
    past,
    future,
    canvasId,
  );
  if (canvasId === activeId) mirrorActiveHistory(db, canvasId);
}

// Most writes follow one of the same canvas, for which nothing changed on the others.
const nodesElsewhere = new WeakMap<StoreImage, { basis: string; nodeIds: ReadonlySet<string> }>();

/** The nodes of all other canvases, whose rows a write of this document must leave alone. */
export function otherCanvasNodeIds(store: ProjectStore, document: CanvasDocument): ReadonlySet<string> {
  const { db } = store.image;
  const canvasId = store.canvasScopeId ?? document.canonicalCanvasId ?? currentCanvasId(store);
  const others = db.all<{ reference: string }>(
    'SELECT document_json AS reference FROM canvas_snapshots WHERE canvas_id <> ?',
    canvasId,
  );
  // A reference holds the digest of the document, and with it of its nodes.
  const basis = others.map(({ reference }) => reference).join();
  const known = nodesElsewhere.get(store.image);
  if (known?.basis === basis) return known.nodeIds;
  const rows = db.all<{ ids: string }>(
    'SELECT node_ids_json AS ids FROM canvas_snapshots WHERE canvas_id <> ?',
    canvasId,
  );
  const nodeIds = new Set(rows.flatMap(({ ids }) => JSON.parse(ids) as string[]));
  nodesElsewhere.set(store.image, { basis, nodeIds });
  return nodeIds;
}

/** What the canvases' rows refer to; for code that looks after payload files. Nothing in databases without them. */
export function storedCanvasSnapshotRows(db: ProjectDatabase) {
  const exists = db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'canvas_snapshots'");
  if (!exists) return [];
  return db.all<{ canvasId: string; document: string; past: string; future: string }>(
    `SELECT canvas_id AS canvasId, document_json AS document, past_json AS past, future_json AS future
     FROM canvas_snapshots`,
  );
}

const AUDIT_ACTIONS = generatedOutputAuditActions.map((action) => `'${action}'`).join(', ');

/** The latest revision that changed what the canvas holds, or 0. */
export function canvasLedgerRevision(store: ProjectStore, canvasId: string): number {
  const latest = store.image.db.get<{ revision: number }>(
    `SELECT revision FROM canvas_ledger_scopes AS scope
     WHERE canvas_id = ? AND EXISTS (
       SELECT 1 FROM ledger WHERE ledger.revision = scope.revision AND action NOT IN (${AUDIT_ACTIONS}))
     ORDER BY revision DESC LIMIT 1`,
    canvasId,
  );
  return latest?.revision ?? 0;
}

export function canvasRevision(store: ProjectStore, canvasId: string): number {
  assertCanvas(store, canvasId);
  return canvasLedgerRevision(store, canvasId);
}

/** The page hashes what it was sent in the same way, so members keep the order in which they came. */
export function documentHash(document: unknown, projectId?: string): string {
  return hash('sha256', authorityText(JSON.stringify(document), projectId || undefined));
}

export interface CanvasWriteScope {
  projectId: string;
  canvasId?: string;
  canvasRevision: number;
}

/** Whether a write may proceed although other canvases moved the project's revision on since its basis. */
export function canvasDocumentRevisionMatches(
  scope: CanvasWriteScope,
  stored: { revision: number; document: CanvasDocument; hash?: () => string },
  expectedRevision: unknown,
  expectedHash: unknown,
  document: unknown,
  action?: unknown,
): boolean {
  const { projectId, canvasId, canvasRevision } = scope;
  return (
    Number.isInteger(expectedRevision) &&
    (expectedRevision as number) >= 0 &&
    (expectedRevision as number) <= stored.revision &&
    typeof expectedHash === 'string' &&
    /^[a-f0-9]{64}$/.test(expectedHash) &&
    Boolean(canvasId) &&
    stored.document.canonicalCanvasId === canvasId &&
    isObject(document) &&
    document.canonicalCanvasId === canvasId &&
    !ACTIONS_WITH_OTHER_CHECKS.has(action) &&
    Number.isSafeInteger(canvasRevision) &&
    // An edit that was undone to the same bytes still moved the canvas on.
    canvasRevision <= (expectedRevision as number) &&
    (stored.hash?.() ?? documentHash(stored.document, projectId)) === expectedHash
  );
}

const ACTIONS_WITH_OTHER_CHECKS: ReadonlySet<unknown> = new Set([
  'canvas.open',
  'plugin.clip-studio.attach-media',
  'plugin.clip-studio.state.commit',
]);

export function readActiveSnapshotRow(db: ProjectDatabase): ActiveSnapshotRow | undefined {
  return db.get<ActiveSnapshotRow>('SELECT revision, document_json, updated_at FROM snapshots WHERE id = 1');
}

/** As it comes, without trimming: ids in the database are never typed by hand. */
export function requireCanvasIdForm(canvasId: unknown): string {
  if (typeof canvasId !== 'string' || !PROJECT_ID.test(canvasId)) throw new Error('canvas_id_invalid');
  return canvasId;
}

/** Stores a canvas's document and keeps its history. */
export function writeCanvasRow(
  db: ProjectDatabase,
  canvasId: string,
  reference: string,
  document: Pick<CanvasDocument, 'nodes'>,
  updatedAt: number,
): void {
  db.run(
    `INSERT INTO canvas_snapshots (canvas_id, document_json, node_ids_json, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (canvas_id) DO UPDATE SET document_json = excluded.document_json,
       node_ids_json = excluded.node_ids_json, updated_at = excluded.updated_at`,
    canvasId,
    reference,
    JSON.stringify(document.nodes.map(({ id }) => id)),
    updatedAt,
  );
}

function mirrorActiveHistory(db: ProjectDatabase, canvasId: string): void {
  db.run(
    `INSERT OR REPLACE INTO canvas_history (id, past_json, future_json)
     SELECT 1, past_json, future_json FROM canvas_snapshots WHERE canvas_id = ?`,
    canvasId,
  );
}

/** What the canvas's own row holds; nothing for one that was never written since the database keeps them. */
export function readCanvasRow(store: ProjectStore, canvasId: string) {
  return store.image.db.get<{ document_json: string; updated_at: number }>(
    'SELECT document_json, updated_at FROM canvas_snapshots WHERE canvas_id = ?',
    canvasId,
  );
}

/** The database keeps all canvases: of one that has only its file nobody knows who has laid it there. */
export function readCanvasFile(store: ProjectStore, canvasId: string): StoredDocument {
  const path = join(canvasesDirectory(store.projectsRoot, store.projectId), `${canvasId}.json`);
  if (!existsSync(path)) throw new Error('canvas_default_snapshot_missing');
  noteOtherWriter(store);
  return store.documents.read(JSON.stringify(readCanvasDocument(path, canvasId)));
}

/** What a view hands out names its canvas, and so does what is written back. */
function namedAfter(store: ProjectStore, canvasId: string, stored: StoredDocument): StoredDocument {
  if (stored.document.canonicalCanvasId === canvasId) return stored;
  return store.documents.keep({ ...stored.document, canonicalCanvasId: canvasId }, stored.document);
}
