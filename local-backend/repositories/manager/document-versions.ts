// Names the documents that the store's thread hands out, and says how each came from the one before. Nearly all of both
// are the same objects, so this costs little here and saves every window from reading the whole canvas anew.
import { randomUUID } from 'node:crypto';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { documentDelta } from '../../../config/contracts/transfer/document-delta.ts';
import type { DocumentVersion } from '../../../config/contracts/transfer/document-parcel.ts';
import { storedBytesOf } from '../canvases/stored-documents.ts';

export function createDocumentVersions(): (projectId: string, document: CanvasDocument) => DocumentVersion {
  // The store decides how long a document stays in memory.
  const newest = new Map<string, { id: string; document: WeakRef<CanvasDocument> }>();

  return (projectId, document) => {
    const canvas = `${projectId}/${document.canonicalCanvasId ?? projectId}`;
    const last = newest.get(canvas);
    const before = last?.document.deref();
    const isSame = before !== undefined && hasSameBytes(before, document);
    const id = isSame ? last!.id : randomUUID();
    newest.set(canvas, { id, document: new WeakRef(document) });
    if (isSame || !last || !before) return { canvas, id };
    return { canvas, id, since: { id: last.id, delta: documentDelta(before, document) } };
  };
}

function hasSameBytes(one: CanvasDocument, other: CanvasDocument): boolean {
  if (one === other) return true;
  const [bytes, others] = [storedBytesOf(one), storedBytesOf(other)];
  return bytes !== undefined && others !== undefined && Buffer.compare(bytes, others) === 0;
}
