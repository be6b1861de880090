// Brings a document into the form in which this store keeps it, old script nodes checked against their stored texts.
import {
  portableProjectDocumentWithReport,
  projectLastingDocument,
} from '../../../config/canvas-model/document/canonical-document.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import { handOver, isLasting } from '../canvases/stored-documents.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { legacyScriptConflictError, readLegacyScriptBackingText } from './legacy-script-migration.ts';

export function canonicalForm(store: ProjectStore, document: unknown, before?: CanvasDocument) {
  // A caller's own document is copied first; one that the store keeps is shared.
  const project = isLasting(document) ? projectLastingDocument : portableProjectDocumentWithReport;
  const projected = project(document, {
    readBackingText: (documentId, nodeId) => readLegacyScriptBackingText(store, documentId, nodeId),
  });
  return { ...projected, document: settledCanvas(projected.document, before) };
}

/**
 * The form in which a document is stored, in place of `before` if there is one; what can't be brought into it is refused.
 */
export function requireCanonicalForm(
  store: ProjectStore,
  given: unknown,
  before?: CanvasDocument,
): CanvasDocument {
  if (!isObject(given)) throw new Error('project_document_invalid');
  const { document, scriptMigration } = canonicalForm(store, given, before);
  if (scriptMigration.conflicts.length > 0) throw legacyScriptConflictError(scriptMigration.conflicts);
  store.documents.keep(document, before);
  return document;
}

/** The same for a document that the store itself has just made from `before`, and keeps no hold of. */
export function lastingForm(
  store: ProjectStore,
  document: CanvasDocument,
  before: CanvasDocument,
): CanvasDocument {
  handOver(document);
  return requireCanonicalForm(store, document, before);
}
