// Canvas documents as the payload files hold them. Those files never change, so a text that was read, hashed and
// validated once stays good as long as the store is open. Without this, one edit validates the canvas ten times over.

import { authorityText } from '../../../config/canvas-model/document/authority-hash.ts';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { PayloadFileReference, PayloadFiles } from '../database/payload-files.ts';

/** A document that nobody changes any more, with its compact JSON text. Parse the text for a copy of one's own. */
export interface StoredDocument {
  readonly text: string;
  readonly document: CanvasDocument;
}

export interface StoredDocuments {
  /** Resolves the text of a database column: a reference to a payload file, or the document itself. Validated. */
  read(column: string): StoredDocument;
  /** Takes over a document that its maker never changes again, with the text that `requireDocument` gave for it. */
  keep(document: CanvasDocument, text: string): void;
  /** `documentHash` of a document that was read or kept here, worked out once. */
  hashOf(document: CanvasDocument, projectId: string): string;
  /** Validates a document, unless it came from here, writes its payload file and answers the reference to store. */
  write(document: CanvasDocument, folder: string, copiedFields?: Record<string, unknown>): string;
}

// Of documents that nobody changes any more: those with a text are validated.
const texts = new WeakMap<object, string>();
const handedOver = new WeakSet<object>();

/** The text of a document that a store keeps; nothing for one that its holder may still change. */
export function storedTextOf(document: unknown): string | undefined {
  return texts.get(document as object);
}

/** Takes a document, not validated yet, from a maker that keeps no hold of it, such as another thread. */
export function handOver(document: unknown): void {
  if (typeof document === 'object' && document !== null) handedOver.add(document);
}

export function isLasting(document: unknown): boolean {
  return texts.has(document as object) || handedOver.has(document as object);
}

// The current canvas, the one before it and a few of its neighbours in the history.
const MAX_ENTRIES = 6;
const MAX_TEXT_LENGTH = 32 * 1024 * 1024;

export function createStoredDocuments(payloadFiles: PayloadFiles): StoredDocuments {
  const byDigest = new Map<string, StoredDocument>();
  const hashes = new WeakMap<CanvasDocument, string>();
  const digests = new WeakMap<CanvasDocument, string>();

  function remember(digest: string, stored: StoredDocument): StoredDocument {
    byDigest.delete(digest);
    byDigest.set(digest, stored);
    let length = 0;
    for (const { text } of byDigest.values()) length += text.length;
    for (const [oldest, { text }] of byDigest) {
      if (oldest === digest || (byDigest.size <= MAX_ENTRIES && length <= MAX_TEXT_LENGTH)) break;
      byDigest.delete(oldest);
      length -= text.length;
    }
    return stored;
  }

  return Object.freeze({
    read(column: string) {
      const digest = digestOf(column);
      const known = digest && byDigest.get(digest);
      if (known) return remember(digest, known);
      const document = JSON.parse(payloadFiles.readText(column)) as CanvasDocument;
      const text = requireDocument(document);
      texts.set(document, text);
      return digest ? remember(digest, { text, document }) : { text, document };
    },

    keep(document: CanvasDocument, text: string) {
      texts.set(document, text);
    },

    hashOf(document: CanvasDocument, projectId: string) {
      const known = hashes.get(document);
      if (known) return known;
      const text = texts.get(document) ?? JSON.stringify(document);
      const hash = sha256(authorityText(text, projectId));
      hashes.set(document, hash);
      return hash;
    },

    write(document: CanvasDocument, folder: string, copiedFields?: Record<string, unknown>) {
      const known = texts.get(document);
      const stored = digests.get(document);
      // The canvas that an undo step keeps stands on disk already, as the one before this edit.
      const link = known && stored && payloadFiles.linkDocument(stored, folder, copiedFields);
      if (link) return link;
      const text = known ?? requireDocument(document);
      const reference = payloadFiles.putDocument(text, folder, copiedFields);
      const digest = digestOf(reference);
      if (known && digest) digests.set(document, digest);
      if (digest && !byDigest.has(digest))
        remember(digest, known ? { text, document } : parsedWhenAsked(text));
      return reference;
    },
  });
}

function digestOf(column: string): string | undefined {
  const { filePayload } = JSON.parse(column) as Partial<PayloadFileReference>;
  return filePayload?.sha256;
}

function parsedWhenAsked(text: string): StoredDocument {
  let parsed: CanvasDocument | undefined;
  return {
    text,
    get document() {
      if (!parsed) {
        parsed = JSON.parse(text) as CanvasDocument;
        texts.set(parsed, text);
      }
      return parsed;
    },
  };
}
