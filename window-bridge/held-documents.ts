// The canvas documents that this window was sent last, to which the host only tells the changes.
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { applyDocumentDelta } from '../config/contracts/document-delta.ts';
import type { DocumentParcel } from '../config/contracts/document-parcel.ts';
import { isObject } from '../config/contracts/json-values.ts';
import { withDocumentText } from '../config/contracts/lazy-document.ts';

/** Answers the function that gives a record of the host its `document`, to be called for each in the order of arrival. */
export function createHeldDocuments(): <Given>(record: Given) => Given {
  const held = new Map<string, CanvasDocument>();

  function documentOf({ canvas, text, delta, released }: DocumentParcel): CanvasDocument {
    const before = held.get(canvas)!;
    const document =
      text !== undefined ? JSON.parse(text) : delta ? applyDocumentDelta(before, delta) : before;
    held.set(canvas, document);
    if (released !== undefined) held.delete(released);
    return document;
  }

  return (record) => {
    if (!isObject(record) || !isObject(record.documentParcel)) return record;
    const parcel = record.documentParcel as unknown as DocumentParcel;
    delete record.documentParcel;
    if (parcel.isHeld) return Object.assign(record, { document: documentOf(parcel) });
    return withDocumentText(record, parcel.text!);
  };
}
