// Keeps the text documents of different canvases apart, also where their text nodes share ids.
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { sha256Hex } from '../../config/contracts/sha256.ts';
import type { ProjectDatabase } from './engine.ts';

/** A copy of the document in which it, and the text document behind each text node, belong to the canvas. */
export function namespaceCanvasTextDocuments(document: CanvasDocument, canvasId: string): CanvasDocument {
  const nodes = document.nodes.map((node) => {
    if (node.type !== 'text') return node;
    const backingDocumentId = `text-canvas:${sha256Hex(`${canvasId}:${node.id}`)}`;
    return { ...node, data: { ...node.data, backingDocumentId } };
  });
  return { ...document, canonicalCanvasId: canvasId, nodes };
}

/** The name of the document that holds a text node's versions. */
export function textDocumentId(node: CanvasNode): string {
  const { backingDocumentId } = node.data;
  return typeof backingDocumentId === 'string' && backingDocumentId !== ''
    ? backingDocumentId
    : `text-document:${node.id}`;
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
    if (from !== to) copyTextDocument(db, node.id, from, to);
  }
}

function copyTextDocument(db: ProjectDatabase, nodeId: string, from: string, to: string): void {
  const { changes } = db.run(
    `INSERT OR IGNORE INTO text_documents
       (document_id, node_id, current_version, content_hash, text_content, updated_at)
     SELECT ?, node_id, current_version, content_hash, text_content, updated_at
     FROM text_documents WHERE document_id = ? AND node_id = ?`,
    to,
    from,
    nodeId,
  );
  // A document that is there already has versions of its own.
  if (changes === 0) return;
  db.run(
    `INSERT INTO text_document_versions (document_id, version, content_hash, text_content, created_at, object_hash,
       title, note, note_source, pinned, origin, restored_from_version)
     SELECT ?, version, content_hash, text_content, created_at, object_hash,
       title, note, note_source, pinned, origin, restored_from_version
     FROM text_document_versions WHERE document_id = ?`,
    to,
    from,
  );
}
