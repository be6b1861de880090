// Canvas documents as the payload files hold them. Those files never change, so a document that was read, hashed and
// validated once stays good as long as the store is open. Without this, one edit validates the canvas ten times over.

import { createHash } from 'node:crypto';
import { authorityStart } from '../../../config/canvas-model/document/authority-hash.ts';
import { keepNodesById } from '../../../config/canvas-model/document/document-index.ts';
import { requireSoundDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { textOfJson } from '../../../config/contracts/transfer/lazy-document.ts';
import type { PayloadFileReference, PayloadFiles } from '../database/payload-files.ts';
import { type DocumentBytes, documentBytes, documentNear } from './document-bytes.ts';
import { createSharedMemoryNotice } from './shared-memory.ts';

/** A document that nobody changes any more, with the bytes of its compact JSON. Parse them for a copy of one's own. */
export interface StoredDocument {
  readonly bytes: Uint8Array;
  readonly document: CanvasDocument;
}

export const documentIn = (bytes: Uint8Array): CanvasDocument => JSON.parse(textOfJson(bytes));

export interface StoredDocuments {
  /** Resolves the text of a database column: a reference to a payload file, or the document itself. Validated. */
  read(column: string): StoredDocument;
  /** As it was stored, not validated. What it has in common with `near` is shared with that, if that was read or kept here. */
  readNear(column: string, near: CanvasDocument): CanvasDocument;
  /**
   * Validates a document that its maker never changes again, and takes it over. Writing it out costs little when the one
   * that it was made from is given, and was kept too.
   */
  keep(document: CanvasDocument, before?: CanvasDocument): StoredDocument;
  /** `documentHash` of a document that was read or kept here, worked out once. */
  hashOf(document: CanvasDocument, projectId: string): string;
  /** Validates a document, unless it came from here, writes its payload file and answers the reference to store. */
  write(document: CanvasDocument, folder: string, copiedFields?: Record<string, unknown>): string;
}

// Of documents that nobody changes any more: those with bytes are validated.
const encoded = new WeakMap<object, DocumentBytes>();
const handedOver = new WeakSet<object>();
const noteSharedMemory = createSharedMemoryNotice();

/** The JSON of a document that a store keeps; nothing for one that its holder may still change. */
export function storedBytesOf(document: unknown): Uint8Array | undefined {
  return encoded.get(document as object)?.bytes;
}

/** Takes a document, not validated yet, from a maker that keeps no hold of it, such as another thread. */
export function handOver(document: unknown): void {
  if (typeof document === 'object' && document !== null) handedOver.add(document);
}

export function isLasting(document: unknown): boolean {
  return encoded.has(document as object) || handedOver.has(document as object);
}

// The current canvas, the one before it and a few of its neighbours in the history.
const MAX_ENTRIES = 6;
const MAX_BYTES = 32 * 1024 * 1024;

export function createStoredDocuments(payloadFiles: PayloadFiles): StoredDocuments {
  const byDigest = new Map<string, StoredDocument>();
  const hashes = new WeakMap<CanvasDocument, string>();
  const digests = new WeakMap<CanvasDocument, string>();

  function remember(digest: string, stored: StoredDocument): StoredDocument {
    byDigest.delete(digest);
    byDigest.set(digest, stored);
    let length = 0;
    for (const { bytes } of byDigest.values()) length += bytes.length;
    for (const [oldest, { bytes }] of byDigest) {
      if (oldest === digest || (byDigest.size <= MAX_ENTRIES && length <= MAX_BYTES)) break;
      byDigest.delete(oldest);
      length -= bytes.length;
    }
    return stored;
  }

  function keep(document: CanvasDocument, before?: CanvasDocument): StoredDocument {
    let known = encoded.get(document);
    if (!known) {
      keepNodesById(document, requireSoundDocument(document));
      known = documentBytes(document, before && encoded.get(before));
      encoded.set(document, known);
      noteSharedMemory(known.bytes.length);
    }
    return { bytes: known.bytes, document };
  }

  return Object.freeze({
    read(column: string) {
      const digest = digestOf(column);
      const known = digest && byDigest.get(digest);
      if (known) return remember(digest, known);
      const stored = keep(JSON.parse(payloadFiles.readText(column)));
      return digest ? remember(digest, stored) : stored;
    },

    readNear(column: string, near: CanvasDocument) {
      const places = encoded.get(near);
      const bytes = places?.nodes && payloadFiles.readBytes(column);
      const document = bytes ? documentNear(bytes, places) : (payloadFiles.read(column) as CanvasDocument);
      handOver(document);
      return document;
    },

    keep,

    hashOf(document: CanvasDocument, projectId: string) {
      const known = hashes.get(document);
      if (known) return known;
      const json = storedBytesOf(document) ?? JSON.stringify(document);
      const hash = createHash('sha256')
        .update(authorityStart(projectId))
        .update(json)
        .update(']')
        .digest('hex');
      hashes.set(document, hash);
      return hash;
    },

    write(document: CanvasDocument, folder: string, copiedFields?: Record<string, unknown>) {
      const known = storedBytesOf(document);
      const stored = digests.get(document);
      // The canvas that an undo step keeps stands on disk already, as the one before this edit.
      const link = known && stored && payloadFiles.linkDocument(stored, folder, copiedFields);
      if (link) return link;
      const bytes = known ?? soundBytesOf(document);
      const reference = payloadFiles.putDocument(bytes, folder, copiedFields);
      const digest = digestOf(reference);
      if (known && digest) digests.set(document, digest);
      if (digest && !byDigest.has(digest))
        remember(digest, known ? { bytes, document } : parsedWhenAsked(bytes));
      return reference;
    },
  });
}

/** Of a document that its holder may change again. */
function soundBytesOf(document: CanvasDocument): Uint8Array {
  requireSoundDocument(document);
  return documentBytes(document).bytes;
}

function digestOf(column: string): string | undefined {
  const { filePayload } = JSON.parse(column) as Partial<PayloadFileReference>;
  return filePayload?.sha256;
}

function parsedWhenAsked(bytes: Uint8Array): StoredDocument {
  let parsed: CanvasDocument | undefined;
  return {
    bytes,
    get document() {
      if (!parsed) {
        parsed = documentIn(bytes);
        encoded.set(parsed, { bytes });
      }
      return parsed;
    },
  };
}
