// Keeps the text documents of different canvases apart, also where their text nodes share ids.
import type { SQLInputValue } from 'node:sqlite';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { textDocumentId } from '../../../config/canvas-model/document/text-document-id.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { IDENTIFIER } from '../../../config/contracts/identifiers.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  pruneTextDocumentVersions,
  readTextDocument,
  removeTextDocumentVersion,
  type TextDocumentWrite,
  writeTextDocument,
} from './text-document-storage.ts';

/** A copy of the document in which it, and the text document behind each text node, belong to the canvas. */
export function namespaceCanvasTextDocuments(document: CanvasDocument, canvasId: string): CanvasDocument {
  const nodes = document.nodes.map((node) => {
    if (node.type !== 'text') return node;
    const backingDocumentId = `text-canvas:${sha256Hex(`${canvasId}:${node.id}`)}`;
    return { ...node, data: { ...node.data, backingDocumentId } };
  });
  return { ...document, canonicalCanvasId: canvasId, nodes };
}

/** A write says what is in a node from now on, its text included. */
export function writesForNewTexts(
  { image, projectId }: ProjectStore,
  before: CanvasDocument,
  after: CanvasDocument,
  updatedNodes: readonly CanvasNode[],
) {
  const canvasIdOf = ({ canonicalCanvasId }: CanvasDocument) => canonicalCanvasId ?? projectId;
  // It may also bring another canvas into the place of the open one.
  if (canvasIdOf(before) !== canvasIdOf(after)) return [];
  // The document of a card that comes back may hold newer words than the card.
  const isChanged = ({ id, data }: CanvasNode) => {
    const earlier = nodesById(before).get(id);
    return earlier !== undefined && data?.text !== earlier.data?.text;
  };
  return writesForChangedTexts(image.db, updatedNodes.filter(isChanged));
}

/**
 * What keeps the documents behind these nodes in step with them. Who opens a document goes on writing in its text, and
 * would lose what its node was given meanwhile.
 */
function writesForChangedTexts(db: ProjectDatabase, nodes: readonly CanvasNode[]): TextDocumentWrite[] {
  return nodes.flatMap((node) => {
    const { text } = node.data;
    const documentId = textDocumentId(node);
    if (node.type !== 'text' || typeof text !== 'string' || !IDENTIFIER.test(documentId)) return [];
    const stored = readTextDocument(db, documentId);
    return stored?.nodeId === node.id && stored.text !== text.toWellFormed()
      ? [{ documentId, nodeId: node.id, text }]
      : [];
  });
}

/** What an agent writes over stays among the versions of its card: its steps may push it out of what can be undone. */
export function keepTextsBeforeAgent(
  db: ProjectDatabase,
  before: CanvasDocument,
  after: CanvasDocument,
): void {
  const earlier = nodesById(before);
  for (const node of after.nodes) {
    const { text } = earlier.get(node.id)?.data ?? {};
    if (node.type !== 'text' || !isNonBlank(text) || text === node.data.text) continue;
    const place = { documentId: textDocumentId(node), nodeId: node.id };
    if (!IDENTIFIER.test(place.documentId) || readTextDocument(db, place.documentId)) continue;
    writeTextDocument(db, { ...place, text, origin: 'initial' });
    writeTextDocument(db, { ...place, text: node.data.text, origin: 'agent' });
  }
}

/**
 * Gives each text node that got another document name between two states of a canvas its text and versions under the
 * new name. The old document stays, for a canvas or an undo step that still names it. Runs in the caller's transaction.
 */
export function carryTextDocuments(db: ProjectDatabase, before: CanvasDocument, after: CanvasDocument): void {
  const earlier = new Map(before.nodes.map((node) => [node.id, node]));
  for (const node of after.nodes) {
    const source = earlier.get(node.id);
    if (node.type !== 'text' || source?.type !== 'text') continue;
    const [from, to] = [textDocumentId(source), textDocumentId(node)];
    if (from !== to) bringUpToDate(db, node.id, from, to);
  }
}

/** The name of a document while it is on its way into another project. */
const ARRIVING = 'text-arriving';

/**
 * Brings a text node's document with all its versions from another project's database. Where this one knows the document
 * from earlier, the versions that it lacks follow its own. Runs in the caller's transaction.
 */
export function takeOverTextDocument(db: ProjectDatabase, source: ProjectDatabase, node: CanvasNode): void {
  const documentId = textDocumentId(node);
  const rowsOf = (table: string, key: string, value: SQLInputValue) =>
    source.all<Record<string, SQLInputValue>>(`SELECT * FROM ${table} WHERE ${key} = ?`, value);
  const insert = (table: string, row: Record<string, SQLInputValue>) => {
    const names = Object.keys(row);
    const places = names.map(() => '?').join();
    db.run(`INSERT OR IGNORE INTO ${table} (${names.join()}) VALUES (${places})`, ...Object.values(row));
  };
  const [document] = rowsOf('text_documents', 'document_id', documentId);
  if (!document) return;
  const versions = rowsOf('text_document_versions', 'document_id', documentId);
  insert('text_documents', { ...document, document_id: ARRIVING });
  for (const { id: _, ...version } of versions) {
    const [body] = rowsOf('text_content_objects', 'content_hash', version.object_hash ?? null);
    if (body) insert('text_content_objects', body);
    insert('text_document_versions', { ...version, document_id: ARRIVING });
  }
  bringUpToDate(db, node.id, ARRIVING, documentId);
  for (const { version } of versions) removeTextDocumentVersion(db, ARRIVING, version);
  db.run('DELETE FROM text_documents WHERE document_id = ?', ARRIVING);
}

interface DocumentState {
  nodeId: string;
  version: number;
  updatedAt: number;
}

/** An undone switch leaves a document under each name; the versions that one lacks then follow its own. */
function bringUpToDate(db: ProjectDatabase, nodeId: string, from: string, to: string): void {
  const stateOf = (documentId: string) =>
    db.get<DocumentState>(
      `SELECT node_id AS nodeId, current_version AS version, updated_at AS updatedAt
       FROM text_documents WHERE document_id = ?`,
      documentId,
    );
  const [source, target] = [stateOf(from), stateOf(to)];
  const since = target?.updatedAt ?? -1;
  if (source?.nodeId !== nodeId || (target && target.nodeId !== nodeId) || source.updatedAt <= since) return;
  const first = db.get<{ version: number | null }>(
    'SELECT MIN(version) AS version FROM text_document_versions WHERE document_id = ? AND created_at > ?',
    from,
    since,
  )?.version;
  const offset = target ? target.version + 1 - (first ?? source.version) : 0;
  db.run(
    `INSERT INTO text_documents (document_id, node_id, current_version, content_hash, text_content, updated_at)
     SELECT ?, node_id, current_version + ?, content_hash, text_content, updated_at
     FROM text_documents WHERE document_id = ?
     ON CONFLICT (document_id) DO UPDATE SET current_version = excluded.current_version,
       content_hash = excluded.content_hash, text_content = excluded.text_content, updated_at = excluded.updated_at`,
    to,
    offset,
    from,
  );
  db.run(
    `INSERT INTO text_document_versions (document_id, version, content_hash, text_content, created_at, object_hash,
       title, note, note_source, pinned, origin, restored_from_version)
     SELECT ?1, version + ?2, content_hash, text_content, created_at, object_hash, title, note, note_source, pinned,
       iif(origin = 'initial' AND ?5 >= 0, 'manual', origin),
       restored_from_version + iif(restored_from_version < ?3, 0, ?2)
     FROM text_document_versions WHERE document_id = ?4 AND created_at > ?5`,
    to,
    offset,
    first ?? 0,
    from,
    since,
  );
  pruneTextDocumentVersions(db, to);
}
