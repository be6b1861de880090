/*
 * Inspects, creates and removes the canvases of a project other than its default one, and tells
 * whether agents or generations still work on a canvas. A caller first reads a basis or an
 * inspection, then sends back what it read; creation and removal compare that with the present
 * state and refuse if it has moved on. Both end in `writeCanvasSet`, which raises the revision by
 * one and ledgers the change. Removal deletes the canvas's row and leaves a marker in the meta
 * table, which creation clears again, so the marker decides whether a row counts as live.
 */
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import { savedWrite } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from '../writes/ledger.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { requireCanvasId } from './canvas-directory.ts';
import { ensureIndex, soundIndex } from './canvas-directory-repair.ts';
import {
  canvasLedgerRevision,
  canvasRevision,
  currentCanvasId,
  documentHash,
  scopedCanvasStore,
  writeCanvasRow,
} from './canvas-snapshots.ts';
import { requireSnapshot, writeSnapshot } from './snapshots.ts';
import { type StoredSnapshot, snapshotPayload } from './stored-snapshot.ts';

/**
 * Waiting for an approval or an answer counts as running too, as does an unknown outcome. The
 * status `status_unknown` is not among these; `assertNoRunIsSought` looks for it separately. The
 * set takes unknown values, so a raw JSON field can be looked up unchecked.
 */
const RUNNING_STATUSES: ReadonlySet<unknown> = new Set([
  'running',
  'queued',
  'pending',
  'executing',
  'streaming',
  'awaiting-approval',
  'waiting-approval',
  'waiting-question',
  'outcome-unknown',
  'generating',
]);

/** What a canvas id looked like to a caller that wants to create it. */
export interface CanvasTargetBasis {
  canvasRevision: number;
  /**
   * Null stands for a canvas without a row. A creation has to send that null back: a field left
   * out is undefined and does not match it.
   */
  snapshotHash: string | null;
}

/**
 * The expected values are optional in type, but a creation or removal that sends none of them ends
 * in `revision_conflict`, since undefined equals no revision.
 */
export type CanvasLifecycleRequest =
  | { action: 'target-basis'; canvasId: string }
  | { action: 'inspect'; canvasId: string; metadataFingerprint?: string }
  | {
      action: 'create';
      canvasId: string;
      document: CanvasDocument;
      expectedRevision?: number;
      expectedCanvasRevision?: number;
      expectedSnapshotHash?: string | null;
    }
  | {
      action: 'remove';
      canvasId: string;
      expectedRevision?: number;
      expectedCanvasRevision?: number;
      expectedDocumentHash?: string;
      metadataFingerprint?: string;
    };

export interface CanvasInspection {
  projectId: string;
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  canvasRevision: number;
  documentHash: string;
  metadataFingerprint: string;
}

export type CanvasTarget = CanvasTargetBasis & { projectId: string; revision: number };

/**
 * Ties each action to its answer, so that a caller who passes a literal action gets the matching
 * type without a cast of his own.
 */
interface CanvasLifecycleAnswers {
  'target-basis': CanvasTarget;
  inspect: CanvasInspection;
  create: StoreWriteResult;
  remove: StoreWriteResult;
}

/** The default canvas has no lifecycle: it lives as long as its project. */
export function canvasSnapshotLifecycle<Request extends CanvasLifecycleRequest>(
  store: ProjectStore,
  request: Request,
): CanvasLifecycleAnswers[Request['action']] {
  return runLifecycle(store, request) as CanvasLifecycleAnswers[Request['action']];
}

function runLifecycle(
  store: ProjectStore,
  request: CanvasLifecycleRequest,
): CanvasLifecycleAnswers[CanvasLifecycleRequest['action']] {
  const canvasId = requireCanvasId(request.canvasId);
  const current = requireSnapshot(store);
  // The default canvas has the project's own id, so this one comparison keeps all four actions
  // away from it.
  if (canvasId === store.projectId) throw new Error('canvas_default_lifecycle_unsupported');
  switch (request.action) {
    case 'target-basis': {
      const row = liveRow(store, canvasId);
      // A canvas that is neither listed nor holds anything is what an interrupted creation left: it may be finished.
      if (row && (isListed(store, canvasId) || holdsContent(store, row)))
        throw new Error('canvas_already_exists');
      assertCanvasIdle(store, canvasId, EMPTY);
      return {
        projectId: store.projectId,
        revision: current.revision,
        ...canvasTargetBasis(store, canvasId),
      };
    }
    case 'inspect':
      return inspectCanvas(store, canvasId, request.metadataFingerprint);
    case 'create':
      return createCanvas(store, canvasId, current, request);
    case 'remove':
      return removeCanvas(store, canvasId, current, request);
    default:
      throw new Error('canvas_lifecycle_action_invalid');
  }
}

/**
 * Reads the row even where a deletion marker hides it, so the hash describes what is stored and
 * not whether the canvas is live.
 */
export function canvasTargetBasis(store: ProjectStore, canvasId: string): CanvasTargetBasis {
  const row = snapshotRow(store, canvasId);
  return {
    canvasRevision: canvasLedgerRevision(store, canvasId),
    snapshotHash: row ? documentHash(row.document_json) : null,
  };
}

/** Refuses to take a canvas away while an agent or a generation works on it. */
export function assertCanvasIdle(
  store: ProjectStore,
  canvasId: string,
  document: Pick<CanvasDocument, 'nodes'>,
): void {
  const { db } = store.image;
  // A conversation that names no canvas belongs to the default one. With project `p`, a
  // conversation without `canvasId` counts for canvas `p` and for no other.
  const conversations = new Set(
    db
      .all<{ id: string; canvasId: string | null }>(
        `SELECT conversation_id AS id, conversation_json ->> 'canvasId' AS canvasId FROM agent_conversations`,
      )
      .filter((conversation) => (conversation.canvasId ?? store.projectId) === canvasId)
      .map(({ id }) => id),
  );
  const runs = db.all<{ json: string }>('SELECT run_json AS json FROM agent_runs').map(parseRow);
  const isBusy =
    runs.some((run) => {
      // A run may name its canvas and thread itself or inside `identity`; its own fields win.
      // Either link is enough: a running run that names another canvas still blocks this one if
      // its conversation belongs here.
      const identity = objectOf(run.identity);
      const thread = run.threadKey ?? identity.threadKey;
      return (
        isRunning(run) &&
        ((run.canvasId ?? identity.canvasId) === canvasId || conversations.has(String(thread)))
      );
    }) || tasksOnCanvas(store, canvasId, document).some(isRunning);
  if (isBusy) throw failure('canvas_has_active_tasks');
}

/** A run of which nothing is known may still end well. It would look for its clip where it began. */
export function assertNoRunIsSought(
  store: ProjectStore,
  canvasId: string,
  document: Pick<CanvasDocument, 'nodes'>,
): void {
  // `assertCanvasIdle` lets a task with this status pass, so a caller who must not lose such a run
  // needs this check as well.
  const isSought = ({ lifecycle, status }: JsonObject) =>
    lifecycle === 'independent' && status === 'status_unknown';
  if (tasksOnCanvas(store, canvasId, document).some(isSought)) throw failure('canvas_has_active_tasks');
}

function tasksOnCanvas(
  store: ProjectStore,
  canvasId: string,
  { nodes }: Pick<CanvasDocument, 'nodes'>,
): JsonObject[] {
  // A placeholder shows that something is to come, also when nobody makes it; a generation has a row of its own.
  const working = nodes.filter(({ type }) => type !== 'placeholder');
  const nodeIds = new Set<unknown>(nodes.map(({ id }) => id));
  const workingIds = new Set<unknown>(working.map(({ id }) => id));
  // A task that names a canvas is judged by that alone. Otherwise its source node decides, or its
  // node if it has no source. For a placeholder `n1`, a `projection` task on `n1` does not count,
  // while a task of another lifecycle on `n1` does.
  return generationTasks(store).filter((task) =>
    task.canvasId
      ? task.canvasId === canvasId
      : (task.lifecycle === 'projection' ? workingIds : nodeIds).has(task.sourceNodeId ?? task.nodeId),
  );
}

/** The result of a generation would look for its project under the id that it began with. */
export function assertNothingGenerated(store: ProjectStore): void {
  // Looks at the whole project, whatever canvas a task belongs to, and ignores tasks that are not
  // `independent`.
  const isBusy = generationTasks(store).some((task) => task.lifecycle === 'independent' && isRunning(task));
  if (isBusy) throw failure('project_has_active_tasks');
}

const generationTasks = ({ image }: ProjectStore): JsonObject[] =>
  image.db.all<{ json: string }>('SELECT state_json AS json FROM generation_tasks').map(parseRow);

/**
 * With no nodes, only tasks that name the canvas by id can match. Creation uses this, as its
 * canvas has no nodes yet that a task could point to.
 */
const EMPTY: Pick<CanvasDocument, 'nodes'> = Object.freeze({ nodes: [] });

function inspectCanvas(store: ProjectStore, canvasId: string, fingerprint?: string): CanvasInspection {
  const view = scopedCanvasStore(store, canvasId);
  const { revision, document, updatedAt } = requireSnapshot(view);
  const metadataFingerprint = canvasFingerprint(store, canvasId);
  // Without a fingerprint the directory entry is not compared at all. With one, a changed entry is
  // reported before any running work is.
  if (fingerprint !== undefined && fingerprint !== metadataFingerprint)
    throw new Error('canvas_directory_conflict');
  assertCanvasIdle(store, canvasId, document);
  return {
    projectId: store.projectId,
    revision,
    document,
    updatedAt,
    canvasRevision: canvasRevision(store, canvasId),
    documentHash: documentHash(document),
    metadataFingerprint,
  };
}

function removeCanvas(
  store: ProjectStore,
  canvasId: string,
  current: StoredSnapshot,
  request: Extract<CanvasLifecycleRequest, { action: 'remove' }>,
): StoreWriteResult {
  const inspection = inspectCanvas(store, canvasId, request.metadataFingerprint);
  // Either proof is enough. If the caller expects revision 7 and it is now 9, the removal still
  // goes through when both the canvas revision and the document hash match, so changes elsewhere
  // need not stop it.
  const isCurrent =
    request.expectedRevision === inspection.revision ||
    (request.expectedCanvasRevision === inspection.canvasRevision &&
      request.expectedDocumentHash === inspection.documentHash);
  if (!isCurrent) throw new Error('revision_conflict');
  const row = snapshotRow(store, canvasId);
  // The row is deleted in the write below, so its three raw columns, undo and redo lists included,
  // go into the ledger entry.
  const retiredSnapshot = row && [row.document_json, row.past_json, row.future_json];
  // Without the active canvas, the default one takes its place.
  const document =
    canvasId === currentCanvasId(store)
      ? {
          ...requireSnapshot(scopedCanvasStore(store, store.projectId)).document,
          canonicalCanvasId: store.projectId,
        }
      : current.document;
  const ledger = { action: 'canvas.remove', summary: '删除画布', payload: { canvasId, retiredSnapshot } };
  return writeCanvasSet(store, canvasId, current, ledger, (revision, now) => {
    const { db } = store.image;
    // `isRemoved` asks only whether the key exists; the time is its value.
    writeMeta(db, deletionMarker(canvasId), String(now));
    // Needed also when another canvas is active: its document stays the same, but the snapshot has
    // to carry the new revision.
    writeSnapshot(store, revision, document, now, current);
    syncReadModels(store, document, now);
  });
}

function createCanvas(
  store: ProjectStore,
  canvasId: string,
  current: StoredSnapshot,
  request: Extract<CanvasLifecycleRequest, { action: 'create' }>,
): StoreWriteResult {
  requireDocument(request.document);
  // Content can't come in with the creation; it has to follow as changes of the canvas.
  if (request.document.nodes.length > 0 || request.document.edges.length > 0) {
    throw new Error('canvas_create_requires_empty_document');
  }
  const basis = canvasTargetBasis(store, canvasId);
  const isCurrent =
    request.expectedRevision === current.revision ||
    (request.expectedCanvasRevision === basis.canvasRevision &&
      request.expectedSnapshotHash === basis.snapshotHash);
  if (!isCurrent) throw new Error('revision_conflict');
  // A row behind a deletion marker does not count here, so the id of a removed canvas can be used
  // again. An empty live row is replaced.
  const row = liveRow(store, canvasId);
  if (row && holdsContent(store, row)) throw new Error('canvas_already_exists');
  assertCanvasIdle(store, canvasId, EMPTY);
  // The id of the request wins over whatever `canonicalCanvasId` the document brought along.
  const document = { ...request.document, canonicalCanvasId: canvasId };
  ensureIndex(store);
  const ledger = { action: 'canvas.create', summary: '创建画布', payload: { canvasId } };
  return writeCanvasSet(store, canvasId, current, ledger, (revision, now) => {
    const { db } = store.image;
    db.run('DELETE FROM meta WHERE key = ?', deletionMarker(canvasId));
    writeCanvasRow(db, canvasId, snapshotPayload(store, document), document, now);
    // The snapshot holds the active canvas. If that is another one, its document must stay, and
    // only the revision and the time move on.
    if (canvasId === currentCanvasId(store)) writeSnapshot(store, revision, document, now, current);
    else db.run('UPDATE snapshots SET revision = ?, updated_at = ? WHERE id = 1', revision, now);
  });
}

/** One write that takes the canvas's old row away, lets `change` set up the new state, and is ledgered to it. */
function writeCanvasSet(
  store: ProjectStore,
  canvasId: string,
  current: StoredSnapshot,
  ledger: { action: string; summary: string; payload: unknown },
  change: (revision: number, now: number) => void,
): StoreWriteResult {
  const revision = current.revision + 1;
  const now = Date.now();
  // The deletion comes first, or it would take away the row that `change` has just written for a
  // creation. The ledger entry is scoped to the canvas concerned, not to the active one.
  const ledgerId = savedWrite(store, () => {
    store.image.db.run('DELETE FROM canvas_snapshots WHERE canvas_id = ?', canvasId);
    change(revision, now);
    return appendLedger(
      scopedCanvasStore(store, canvasId),
      revision,
      ledger.action,
      ledger.summary,
      ledger.payload,
    );
  });
  // Read again after the write: the answer carries the document of the active canvas, which after
  // creating an inactive one is not the new document.
  const { document } = requireSnapshot(store);
  return { ok: true, projectId: store.projectId, revision, document, updatedAt: now, ledgerId };
}

interface SnapshotRow {
  document_json: string;
  past_json: string;
  future_json: string;
}

function snapshotRow(store: ProjectStore, canvasId: string): SnapshotRow | undefined {
  return store.image.db.get<SnapshotRow>(
    'SELECT document_json, past_json, future_json FROM canvas_snapshots WHERE canvas_id = ?',
    canvasId,
  );
}

/**
 * The marker outranks the row: while it exists, the canvas counts as gone even if a row is still
 * stored.
 */
function liveRow(store: ProjectStore, canvasId: string): SnapshotRow | undefined {
  return isRemoved(store, canvasId) ? undefined : snapshotRow(store, canvasId);
}

function holdsContent(store: ProjectStore, row: SnapshotRow): boolean {
  const { document } = store.documents.read(row.document_json);
  return document.nodes.length > 0 || document.edges.length > 0;
}

function deletionMarker(canvasId: string): string {
  return `deleted_canvas:${canvasId}`;
}

/** Whether the database has let go of the canvas. */
export function isRemoved(store: ProjectStore, canvasId: string): boolean {
  return readMeta(store.image.db, deletionMarker(canvasId)) !== undefined;
}

/** The fingerprint of a canvas that the directory does not list. */
export const ABSENT = 'null';

/** The directory's entry as text: equal texts prove that nobody changed the entry in between. */
export function canvasFingerprint(store: ProjectStore, canvasId: string): string {
  // A missing entry becomes the text `null`, the same as `ABSENT`, so a caller can also prove that
  // a canvas is still unlisted.
  const { canvases } = soundIndex(store);
  return JSON.stringify(canvases.find((entry) => entry.canvasId === canvasId) ?? null);
}

function isListed(store: ProjectStore, canvasId: string): boolean {
  return canvasFingerprint(store, canvasId) !== ABSENT;
}

/**
 * A record without a status counts as not running.
 */
function isRunning(record: JsonObject): boolean {
  return RUNNING_STATUSES.has(record.status);
}

function parseRow({ json }: { json: string }): JsonObject {
  return JSON.parse(json) as JsonObject;
}
