// Canvas documents are large, and most records that carry one are only passed on. Such a record keeps its document as
// JSON text until somebody looks at it. Copying the record with "..." is a look: `Object.assign` adds members without.

import { isObject, type JsonObject } from '../json-values.ts';
import type { DocumentVersion } from './document-parcel.ts';

/** JSON as a text, or as its bytes in UTF-8, which is what files, sockets and other threads take. */
export type JsonText = string | Uint8Array;

const decoder = new TextDecoder();
export const textOfJson = (json: JsonText): string =>
  typeof json === 'string' ? json : decoder.decode(json);

const texts = new WeakMap<object, JsonText>();
const versions = new WeakMap<object, DocumentVersion>();

/** Gives a record the `document` that this text holds, and may say which one that is. */
export function withDocumentText<Given extends object>(
  record: Given,
  text: JsonText,
  version?: DocumentVersion,
): Given {
  let document: unknown;
  texts.set(record, text);
  if (version) versions.set(record, version);
  return Object.defineProperty(record, 'document', {
    enumerable: true,
    get() {
      // From now on its reader may change it.
      texts.delete(record);
      document ??= JSON.parse(textOfJson(text));
      return document;
    },
  });
}

/** Nothing when the document is not known by a version, or somebody looked at it and may have changed it. */
export function versionOfDocument(record: object): DocumentVersion | undefined {
  return texts.has(record) ? versions.get(record) : undefined;
}

/** Whether a record has a document, told without looking at it. */
export function hasDocument(record: object): boolean {
  return texts.has(record) || Boolean((record as JsonObject).document);
}

/** The members of a record beside its document, and the document as text. */
export function splitDocument(record: object): { members: JsonObject; documentText?: JsonText } {
  const names = Object.keys(record).filter((name) => name !== 'document');
  return {
    members: Object.fromEntries(names.map((name) => [name, (record as JsonObject)[name]])),
    documentText: texts.get(record) ?? JSON.stringify((record as JsonObject).document),
  };
}

/** The record's members, then its document. In parts to be written one after the other: joining them would copy it. */
export function joinDocument(members: JsonObject, documentText: JsonText): JsonText[] {
  const text = JSON.stringify(members).slice(0, -1);
  return [`${text}${text === '{' ? '' : ','}"document":`, documentText, '}'];
}

/** `JSON.stringify`, which here doesn't parse a document only to write it again. In parts, as above. */
export function jsonTextsOf(value: unknown): JsonText[] {
  if (!isObject(value) || !texts.has(value)) return [JSON.stringify(value) ?? ''];
  const { members, documentText } = splitDocument(value);
  return joinDocument(members, documentText!);
}
