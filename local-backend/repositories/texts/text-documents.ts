// The versioned texts of a project's text nodes, as the program reads and writes them. Their versions raise no
// revision and announce no change; only a node made from one changes a canvas.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { TEXT_BACKING_DOCUMENT_PREFIX } from '../../../config/canvas-model/document/text-document-id.ts';
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import { MAX_TEXT_LENGTH } from '../../../config/canvas-model/kinds/text.ts';
import { clone, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { RevisionConflict, StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import type { WrittenTextDocument } from '../../../config/contracts/text-answers.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { savedWrite, Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { revisionConflict } from '../writes/revisioned-write.ts';
import { transact } from '../writes/transact.ts';
import * as storage from './text-document-storage.ts';
import * as views from './text-version-views.ts';

/** How far a node made from a version lies from the node whose text it was. */
const MATERIALIZED_SHIFT = 48;

/** What a caller sends; the storage checks every member. */
export type TextDocumentPayload = storage.TextDocumentWrite &
  Partial<
    Record<
      | ('nodeData' | 'version' | 'fromVersion' | 'toVersion')
      | ('offset' | 'limit' | 'expectedRevision' | 'fromPhone'),
      unknown
    >
  >;

export interface MaterializedTextVersion extends StoreWriteResult {
  nodeId: string;
  documentId: string;
  sourceDocumentId: string;
  sourceVersion: number;
}

/** Also answers, with null, in a project that has no first document yet. */
export function readTextDocument(store: ProjectStore, { documentId }: TextDocumentPayload) {
  return inProject(store, storage.readTextDocument(store.image.db, documentId));
}

export function listTextDocumentVersions(store: ProjectStore, { documentId }: TextDocumentPayload) {
  const versions = storage.listTextDocumentVersions(bootstrappedDatabase(store), documentId);
  return { projectId: store.projectId, documentId: documentId as string, versions };
}

export function readTextDocumentVersion(store: ProjectStore, { documentId, version }: TextDocumentPayload) {
  const db = bootstrappedDatabase(store);
  return inProject(store, storage.readTextDocumentVersion(db, documentId, Number(version)));
}

export function readTextDocumentVersionContent(store: ProjectStore, payload: TextDocumentPayload) {
  const { documentId, version, offset, limit } = payload;
  const chunk = views.readTextDocumentVersionContent(
    bootstrappedDatabase(store),
    documentId,
    Number(version),
    Number(offset) || 0,
    limit === undefined ? undefined : Number(limit),
  );
  return inProject(store, chunk);
}

export function diffTextDocumentVersions(store: ProjectStore, payload: TextDocumentPayload) {
  const { documentId, fromVersion, toVersion } = payload;
  const diff = views.diffTextDocumentVersions(
    bootstrappedDatabase(store),
    documentId,
    Number(fromVersion),
    toVersion === undefined ? undefined : Number(toVersion),
  );
  return inProject(store, diff);
}

/**
 * The node must be a text node of the addressed canvas as it is stored. With `nodeData` it takes the text over in the
 * same write, so that no card ever shows another text than its newest version.
 */
export function writeTextDocument(store: ProjectStore, given: TextDocumentPayload): WrittenTextDocument {
  // Like an agent, who has found a phone may write as often as he likes: these versions make room first.
  const payload = given.fromPhone === true ? { ...given, origin: 'agent', pinned: false } : given;
  requireTextNode(store, payload.nodeId);
  const written = isObject(payload.nodeData) && writeTextWithNode(store, payload, payload.nodeData);
  if (written) return written;
  return savedWrite(store, () => {
    const document = storage.writeTextDocument(store.image.db, payload);
    const answer = { ok: true as const, projectId: store.projectId, ...document };
    return document.idempotent ? new Unchanged(answer) : answer;
  });
}

/** Nothing where the node has the text already. */
function writeTextWithNode(
  store: ProjectStore,
  payload: TextDocumentPayload,
  nodeData: JsonObject,
): WrittenTextDocument | undefined {
  const { revision, stored } = requireSnapshot(store);
  const { documentId, nodeId } = payload as { documentId: string; nodeId: string };
  const text = String(payload.text ?? '').toWellFormed();
  // A card holds less than a document may.
  if (text.length > MAX_TEXT_LENGTH) throw new Error('text_document_too_large');
  const patch = { ...nodeData, text, backingDocumentId: documentId };
  const document = withNodeData(stored.document, nodeId, patch);
  if (document === stored.document) return undefined;
  const answer = transact(store, {
    expectedRevision: revision,
    document,
    action: 'canvas.node.update',
    summary: '更新节点内容',
    payload: { nodeId, documentId, ...(payload.fromPhone === true && { fromPhone: true }) },
    textDocumentWrites: [payload],
  });
  if (!answer.ok) throw new Error(answer.error);
  const replacedText = dataOf(nodesById(stored.document).get(nodeId)).text ?? '';
  const written = storage.readTextDocument(store.image.db, documentId)!;
  return { ...answer, ...written, replacedText, idempotent: false };
}

export function updateTextDocumentVersion(store: ProjectStore, payload: TextDocumentPayload) {
  const { documentId, version } = payload;
  const db = bootstrappedDatabase(store);
  return savedWrite(store, () => {
    const updated = storage.updateTextDocumentVersion(db, documentId, Number(version), payload);
    return updated ? { ok: true, projectId: store.projectId, ...updated } : new Unchanged(null);
  });
}

export function removeTextDocumentVersion(store: ProjectStore, payload: TextDocumentPayload) {
  const { documentId } = payload;
  const version = Number(payload.version);
  const db = bootstrappedDatabase(store);
  return savedWrite(store, () => {
    const idempotent = !storage.removeTextDocumentVersion(db, documentId, version);
    const answer = { ok: true, idempotent, projectId: store.projectId, documentId, version };
    return idempotent ? new Unchanged(answer) : answer;
  });
}

/** Writes an older text as a new version. */
export function restoreTextDocumentVersion(store: ProjectStore, payload: TextDocumentPayload) {
  const { current, source } = requireVersion(store, payload);
  return writeTextDocument(store, {
    documentId: current.documentId,
    nodeId: current.nodeId,
    text: source.text,
    origin: 'restore',
    restoredFromVersion: source.version,
    nodeData: payload.nodeData,
    fromPhone: payload.fromPhone,
  });
}

/** Puts a new text node beside the document's own, with the text of one version in a document of its own. */
export function materializeTextDocumentVersion(
  store: ProjectStore,
  payload: TextDocumentPayload,
): MaterializedTextVersion | RevisionConflict {
  const snapshot = requireSnapshot(store);
  const { revision, document } = snapshot;
  if (payload.expectedRevision !== undefined && payload.expectedRevision !== revision) {
    return revisionConflict(store, snapshot);
  }
  const { current, source } = requireVersion(store, payload);
  const original = document.nodes.find(({ id, type }) => id === current.nodeId && type === 'text');
  if (!original) throw new Error('text_document_node_mismatch');

  const { documentId, version, text } = source;
  const nodeId = `text-version-${randomUUID().replaceAll('-', '').slice(0, 12)}`;
  const nextDocumentId = TEXT_BACKING_DOCUMENT_PREFIX + nodeId;
  const node = clone(original);
  node.id = nodeId;
  // A place kept for a layout goes before the node's own: unmoved, it would hide the original.
  for (const place of [node.position, ...Object.values(node.positionsByMode ?? {})]) {
    place.x += MATERIALIZED_SHIFT;
    place.y += MATERIALIZED_SHIFT;
  }
  node.data = { ...node.data, text, title: `版本 ${version}`, backingDocumentId: nextDocumentId };

  const answer = transact(store, {
    expectedRevision: revision,
    document: { ...document, nodes: [...document.nodes, node], lastModified: Date.now() },
    action: 'text.version.materialize',
    summary: `从 ${documentId} 版本 ${version} 创建文本节点`,
    payload: {
      ...{ documentId, version, nodeId, nextDocumentId },
      ...(payload.fromPhone === true && { fromPhone: true }),
    },
    textDocumentWrites: [{ documentId: nextDocumentId, nodeId, text, origin: 'manual' }],
  });
  if (!answer.ok) return answer;
  return {
    ...answer,
    nodeId,
    documentId: nextDocumentId,
    sourceDocumentId: documentId,
    sourceVersion: version,
  };
}

function inProject<Answer extends object>(store: ProjectStore, answer: Answer | null) {
  return answer && { projectId: store.projectId, ...answer };
}

function bootstrappedDatabase(store: ProjectStore): ProjectDatabase {
  requireSnapshot(store);
  return store.image.db;
}

function requireTextNode(store: ProjectStore, nodeId: unknown): void {
  const { nodes } = requireSnapshot(store).stored.document;
  if (!nodes.some(({ id, type }) => id === nodeId && type === 'text')) {
    throw new Error('text_document_node_mismatch');
  }
}

function requireVersion(store: ProjectStore, { documentId, version }: TextDocumentPayload) {
  const { db } = store.image;
  const current = storage.readTextDocument(db, documentId);
  if (!current) throw new Error('text_document_not_found');
  const source = storage.readTextDocumentVersion(db, documentId, Number(version));
  if (!source) throw new Error('text_document_version_not_found');
  return { current, source };
}
