// Writes of whole canvas documents, and of patches to them.
import { projectLastingDocument } from '../../../config/canvas-model/document/canonical-document.ts';
import { patchWithoutValidation } from '../../../config/canvas-model/document/canonical-patch.ts';
import {
  type CanvasDelta,
  canvasChanges,
  isPresentationOnlyNodeUpdate,
  sameDocumentOutsideNodes,
  withoutSharedEnds,
} from '../../../config/canvas-model/document/canvas-delta.ts';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import { onlyNotesWork } from '../../../config/canvas-model/document/work-notes.ts';
import { keepIdentities } from '../../../config/canvas-model/merge/kept-identities.ts';
import {
  isGeneratedOutputAuditAction,
  PLUGIN_CARDS_UPDATED,
  TOOL_SETTINGS_KEPT,
} from '../../../config/contracts/audit-actions.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson, isObject, isSameText, isText, objectOf } from '../../../config/contracts/json-values.ts';
import type {
  CanonicalPatchAnswer,
  CanonicalPatchRequest,
  CanvasTransaction,
  ProjectSnapshot,
  RevisionConflict,
  StoreWriteResult,
} from '../../../config/contracts/project-answers.ts';
import { asWrittenBy } from '../agents/led-writes.ts';
import { referencedIn, withCurrentMedia } from '../assets/asset-recovery.ts';
import { readCanvasAssets } from '../assets/asset-views.ts';
import { noteArrival, recordCanvasHistory, recordEditSession } from '../canvases/canvas-history.ts';
import {
  canvasDocumentRevisionMatches,
  canvasRevision,
  currentCanvasId,
  readCanvasRow,
  scopedCanvasStore,
} from '../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import { lastingForm, requireCanonicalForm } from '../database/canonical-form.ts';
import { copyPluginStorageScope } from '../plugins/plugin-node-storage.ts';
import { isPluginEnabled } from '../plugins/plugin-states.ts';
import { backUpBeforePhone } from '../portable/project-backups.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  carryTextDocuments,
  keepTextsBeforeAgent,
  namespaceCanvasTextDocuments,
  writesForNewTexts,
} from '../texts/canvas-text-documents.ts';
import { type TextDocumentWrite, writeTextDocument } from '../texts/text-document-storage.ts';
import {
  auditAuthorization,
  CLIP_STATE_AUDIT_GUARD,
  pluginImportRevisionMatches,
} from './host-write-guards.ts';
import { syncReadModels } from './read-models.ts';
import { commitRevision, revisionConflict } from './revisioned-write.ts';

/**
 * The action alone doesn't make a navigation: canvasOpenSnapshot also wants the canvas revision in
 * the payload.
 */
const OPEN_ACTION = 'canvas.open';

/** The canvas that a navigation goes to. */
export type NavigationTarget = ProjectSnapshot & { canvasRevision: number };

/**
 * Whatever can be refused by looking is refused before the transaction starts: reserved actions, a
 * disabled plugin, a stale basis, a malformed document. Conflicts are answered, the rest is
 * thrown. Inside the transaction the order is history, read models, texts; the document itself is
 * stored by commitRevision once the callback has returned.
 */
export function transact(
  store: ProjectStore,
  transaction: CanvasTransaction,
): StoreWriteResult | RevisionConflict {
  const { action, payload, expectedRevision } = transaction;
  if (isGeneratedOutputAuditAction(action)) throw new Error('project_reserved_audit_action');
  const current = requireSnapshot(store);
  if (
    auditAuthorization(transaction) === CLIP_STATE_AUDIT_GUARD &&
    !isPluginEnabled(store, 'plugin:clip-studio')
  ) {
    throw new Error('plugin_disabled');
  }
  const target = canvasOpenSnapshot(store, transaction.document, action, payload);
  // The conflict carries the canvas that was to be opened, with its own revision, and not the
  // active one.
  if (target && isStaleTarget(target, expectedRevision, payload)) return targetConflict(target);
  if (!basisHolds(store, current, transaction)) return revisionConflict(store, current);

  // The document is checked against the canvas that it is going to replace, which is the opened
  // one in a navigation.
  let document = requireCanonicalForm(
    store,
    transaction.document,
    target?.document ?? current.stored.document,
  );
  const isActivation = target !== undefined && isMereActivation(transaction, document, target.document);
  // From here on the stored document is the one written, so that a different lastModified from the
  // sender doesn't get in.
  if (isActivation) document = target.document;
  // Both sides are compared as opening would leave them. If they are equal then, the sent document
  // differs from the stored one just by text names or by where media are now, and there is nothing
  // to undo. Unlike an activation, the document that was sent is still the one stored.
  const isAsOpened =
    target !== undefined &&
    !isActivation &&
    isMereActivation(transaction, asOpened(store, document), asOpened(store, target.document));

  const { actionId, fromPhone } = objectOf(payload);
  // Called ahead of commitRevision, when nothing of this write has been stored yet.
  if (fromPhone === true) backUpBeforePhone(store);
  if (!target) document = asWrittenBy(store, actionId, current.stored.document, document);

  return commitRevision(store, current, ({ now }) => {
    // The past is recorded before the document is stored. recordReplacedCanvas reads the old row
    // of another canvas, and that row would already hold the new document if this came later.
    if (isActivation || isAsOpened || transaction.transientPresentation) {
      // None of them changes what a person would want to undo.
    } else if (target) {
      recordCanvasHistory(scopedCanvasStore(store, target.document.canonicalCanvasId), target.document);
    } else {
      recordReplacedCanvas(store, current, document, transaction);
    }
    syncReadModels(store, document, now);
    // Opening may have given the texts new names, so their documents have to follow from the old
    // names to the new ones.
    if (target) carryTextDocuments(store.image.db, target.document, document);
    for (const { sourceNodeId, cloneNodeId, pluginId } of transaction.pluginStorageCopies ?? []) {
      copyPluginStorageScope(store.image.db, sourceNodeId, cloneNodeId, pluginId);
    }
    const isOfAgent = isText(actionId) || fromPhone === true;
    // Must come before the text writes below, which may replace the very texts that are to be
    // kept.
    if (isOfAgent && !target) keepTextsBeforeAgent(store.image.db, current.stored.document, document);
    for (const write of transaction.textDocumentWrites ?? []) {
      // The origin is a default: a write that names its own keeps it, because its members are
      // spread last.
      writeNodeText(store, document, { ...(isOfAgent && { origin: 'agent' }), ...write });
    }
    return {
      document,
      ledger: {
        action: isActivation ? 'canvas.activate' : action || 'canvas.transaction',
        summary: transaction.summary || '画布事务',
        payload,
      },
    };
  });
}

/**
 * Takes one of two roads, both of which end in transact: a patch that merely names a canvas to
 * open gets its document from the store, any other is applied to the current document.
 */
export function canonicalPatch(store: ProjectStore, request: CanonicalPatchRequest): CanonicalPatchAnswer {
  const { patch, action, payload, expectedRevision, expectedCanvasDocumentHash } = request;
  const write = {
    expectedRevision,
    expectedCanvasDocumentHash,
    action: action || 'project.patch',
    summary: request.summary || 'canonical patch',
    payload: { ...payload, patch },
  };
  const told = (answer: StoreWriteResult | RevisionConflict): CanonicalPatchAnswer =>
    answer.ok ? { ...answer, canonicalPatch: structuredClone(patch) } : answer;
  const opened = documentToOpen(store, request);
  if (opened) return told(transact(store, { ...write, document: opened }));

  const current = requireSnapshot(store);
  const before = current.stored.document;
  // Checked here although transact checks again, because a patch made for another state could fail
  // or land on the wrong node: "/nodes/0" may be a different card by now. There is no new document
  // yet, so the old one stands in for it.
  if (
    !basisHolds(store, current, { expectedRevision, expectedCanvasDocumentHash, document: before, action })
  ) {
    return revisionConflict(store, current);
  }

  // The patch is applied unchecked; the result gets its check in transact, through
  // requireCanonicalForm.
  const document = settledCanvas(patchWithoutValidation(before, patch), before);
  store.documents.keep(document, before);
  // Whether this is mere presentation is worked out from the two documents, never taken from the
  // request.
  return told(
    transact(store, {
      ...write,
      document,
      transientPresentation: changesPresentationOnly(before, document, canvasChanges(before, document)),
      textDocumentWrites: writesForNewTexts(store, before, document, changedNodes(before, document)),
    }),
  );
}

/**
 * Who opens a canvas names it, and sends nothing of what is on it: the store has that, and knows what opening makes of it.
 * Answers the very document that is stored when that is nothing new, and nothing for any other patch.
 */
export function documentToOpen(
  store: ProjectStore,
  { patch, action, payload }: Pick<CanonicalPatchRequest, 'patch' | 'action' | 'payload'>,
): CanvasDocument | undefined {
  // Exactly one operation, on exactly this path. A patch that names the canvas and also changes
  // something is an ordinary patch.
  const only = Array.isArray(patch) && patch.length === 1 ? patch[0] : undefined;
  if (only?.path !== '/canonicalCanvasId') return undefined;
  const target = canvasOpenSnapshot(store, { canonicalCanvasId: only.value }, action, payload);
  if (!target) return undefined;
  const stored = target.document;
  // Texts get their names when the canvas is really switched to. Opening the one that is already
  // active just brings its media up to date.
  const isSwitch = stored.canonicalCanvasId !== currentCanvasId(store);
  const opened = keepIdentities(isSwitch ? asOpened(store, stored) : withMediaNow(store, stored), [stored]);
  return isSameText(opened, stored) ? stored : lastingForm(store, opened, stored);
}

/** A patch leaves the other nodes the same objects. */
function changedNodes(before: CanvasDocument, after: CanvasDocument): CanvasNode[] {
  // Compares by reference, not by content. With nodes a, b, c and a patch to b, the result is the
  // new b alone; nodes that only changed places are not in it.
  const [old, now] = withoutSharedEnds(before.nodes, after.nodes);
  const known = new Set(old);
  return now.filter((node) => !known.has(node));
}

/** The canvas that a write of action "canvas.open" goes to, with its own revision; nothing for any other write. */
export function canvasOpenSnapshot(
  store: ProjectStore,
  document: unknown,
  action: unknown,
  payload: unknown,
): NavigationTarget | undefined {
  // Without a whole number as canvas revision, even a write called "canvas.open" is handled like
  // any other, and a string such as "3" doesn't count.
  if (action !== OPEN_ACTION || !isObject(payload) || !Number.isSafeInteger(payload.expectedCanvasRevision)) {
    return undefined;
  }
  const canvasId = isObject(document) && document.canonicalCanvasId;
  if (typeof canvasId !== 'string' || canvasId === '') throw new Error('canvas_open_identity_required');
  // The revision in this snapshot is the one compared with expectedRevision; the canvas has a
  // second one of its own, added below. A canvas that doesn't exist makes this throw.
  const { revision, stored, updatedAt } = requireSnapshot(scopedCanvasStore(store, canvasId));
  return {
    projectId: store.projectId,
    revision,
    document: stored.document,
    updatedAt,
    canvasRevision: canvasRevision(store, canvasId),
  };
}

function isStaleTarget(target: NavigationTarget, expectedRevision: unknown, payload: unknown): boolean {
  // Both must match. The project's revision can be current while the canvas was written since the
  // caller last saw it. The cast holds because a target exists only when canvasOpenSnapshot has
  // checked that member.
  return (
    target.revision !== expectedRevision ||
    target.canvasRevision !== (payload as { expectedCanvasRevision: number }).expectedCanvasRevision
  );
}

function targetConflict(target: NavigationTarget): RevisionConflict {
  return { ok: false, error: 'revision_conflict', current: target };
}

/** A writer who names the hash of its canvas may be behind on other canvases; every other one must be up to date. */
export function basisHolds(
  store: ProjectStore,
  current: StoredSnapshot,
  transaction: CanvasTransaction,
): boolean {
  const { projectId, canvasScopeId: canvasId } = store;
  const { expectedRevision, expectedCanvasDocumentHash, expectedDocumentHash, document, action } =
    transaction;
  const authorization = auditAuthorization(transaction);
  const { revision, stored } = current;
  const snapshot = {
    revision,
    document: stored.document,
    // A function, so that the document is hashed only if the comparison gets as far as needing it.
    hash: () => store.documents.hashOf(stored.document, projectId),
  };
  // Without a canvas hash the project's revision decides, save for an authorized import, which may
  // be behind if its document hash still fits.
  if (expectedCanvasDocumentHash === undefined) {
    return pluginImportRevisionMatches(
      projectId,
      snapshot,
      expectedRevision,
      expectedDocumentHash,
      action,
      authorization,
    );
  }
  // A canvas hash needs a store scoped to a canvas, and can't be mixed with the other kind of hash
  // or with an authorization.
  if (canvasId === undefined || expectedDocumentHash !== undefined || authorization !== undefined)
    return false;
  return canvasDocumentRevisionMatches(
    { projectId, canvasId, canvasRevision: canvasRevision(store, canvasId) },
    snapshot,
    expectedRevision,
    expectedCanvasDocumentHash,
    document,
    action,
  );
}

/** Without a view, a document that names another canvas than the active one replaces that other one. */
function recordReplacedCanvas(
  store: ProjectStore,
  current: StoredSnapshot,
  document: CanvasDocument,
  { action, payload }: CanvasTransaction,
): void {
  const canvasId = document.canonicalCanvasId;
  const isOther = canvasId !== undefined && !store.canvasScopeId && canvasId !== currentCanvasId(store);
  // A canvas that is named but has no row yet has nothing to be replaced, so the current document
  // and the given store are used then.
  const other = isOther && readCanvasRow(store, canvasId);
  const owner = other ? scopedCanvasStore(store, canvasId) : store;
  const replaced = other ? store.documents.read(other.document_json).document : current.stored.document;
  const { editSession, actionId, fromPhone } = objectOf(payload);
  // The name of the action or an edit session is not enough: the documents must also show that
  // nothing but plugin cards changed.
  const isOfPlugins =
    (action === PLUGIN_CARDS_UPDATED || isText(editSession)) && changesPluginCardsOnly(replaced, document);
  const isOfTool = action === TOOL_SETTINGS_KEPT && replaced.nodes.length === document.nodes.length;
  // Whoever has the phone may call his edits anything.
  if (fromPhone === true) recordCanvasHistory(owner, replaced, [], 'byPhone');
  else if (!isOfPlugins && !isOfTool)
    recordCanvasHistory(owner, replaced, [], isText(actionId) ? 'byAgent' : undefined);
  else if (isText(editSession)) recordEditSession(owner, replaced, editSession);
  else noteArrival(owner, replaced);
}

function changesPluginCardsOnly(before: CanvasDocument, after: CanvasDocument): boolean {
  const known = nodesById(before);
  // Equal counts, and every new node known by its id: together they rule out added and removed
  // nodes. Three nodes of which one was exchanged for a new id still count three, but the lookup
  // finds no old one.
  return (
    before.nodes.length === after.nodes.length &&
    after.nodes.every((node) => {
      const old = known.get(node.id);
      return old !== undefined && (isText(node.data?.pluginId) || equalJson(old, node));
    })
  );
}

/** Opening a canvas sends its document along; one that says nothing new must not overwrite the stored one. */
function isMereActivation(
  transaction: CanvasTransaction,
  document: CanvasDocument,
  stored: CanvasDocument,
): boolean {
  // Texts or plugin storage sent along are work to be done, even when the document itself says
  // nothing new.
  if (transaction.textDocumentWrites?.length || transaction.pluginStorageCopies?.length) return false;
  const content = ({ lastModified: _, ...rest }: CanvasDocument) => rest;
  // The sent document has been through requireCanonicalForm by now, so the stored one is brought
  // to its lasting form too before the texts are compared.
  return isSameText(content(document), content(projectLastingDocument(stored).document));
}

/**
 * A canvas for who opens it, to make it the current one or only to look at it. The very document that is stored when opening
 * makes nothing new of it.
 */
export function canvasForOpening(
  store: ProjectStore,
  stored: CanvasDocument,
  activate: boolean,
): CanvasDocument {
  // Merely looking at a canvas gives its texts no new names.
  const isSwitch = activate && stored.canonicalCanvasId !== currentCanvasId(store);
  const opened = isSwitch ? asOpened(store, stored) : withMediaNow(store, stored);
  const kept = keepIdentities(opened, [stored]);
  // Callers can compare by reference: getting the stored object back means that there is nothing
  // to write.
  return isSameText(kept, stored) ? stored : store.documents.keep(kept, stored).document;
}

/** What opening makes of a canvas: its texts get names of their own, and its media show where they are now. */
function asOpened(store: ProjectStore, document: CanvasDocument): CanvasDocument {
  return namespaceCanvasTextDocuments(withMediaNow(store, document), document.canonicalCanvasId!);
}

const withMediaNow = (store: ProjectStore, document: CanvasDocument): CanvasDocument =>
  withCurrentMedia(document, readCanvasAssets(store, referencedIn(document)));

/**
 * Whether a write only notes what cards have measured or made, or opens, closes or switches the tool panel of one node. Judged
 * by the two documents alone: what a write says of itself proves nothing.
 */
export function changesPresentationOnly(
  before: CanvasDocument,
  after: CanvasDocument,
  delta: CanvasDelta,
): boolean {
  // Two separate grounds: the write notes work on any number of cards, or it touches the tool
  // panel of a single node while everything outside the nodes stays the same. A new title in the
  // same patch rules out the second.
  if (onlyNotesWork(before, after, delta)) return true;
  const id = delta.updatedNodes[0]?.id ?? '';
  const [old, now] = [before, after].map((document) => nodesById(document).get(id));
  return isPresentationOnlyNodeUpdate(delta, old, now) && sameDocumentOutsideNodes(before, after);
}

function writeNodeText(store: ProjectStore, document: CanvasDocument, write: TextDocumentWrite): void {
  // Looks in the document being written, so a text can go to a card that the same write adds. A
  // mismatch throws inside the transaction and takes the whole write back.
  const isTextNode = document.nodes.some(({ id, type }) => id === write.nodeId && type === 'text');
  if (!isTextNode) throw new Error('text_document_node_mismatch');
  writeTextDocument(store.image.db, write);
}
