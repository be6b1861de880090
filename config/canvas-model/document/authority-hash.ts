// The digest by which page and store prove to each other that they mean the same canvas.

import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { sha256BytesHex, sha256BytesHexNow } from '../../contracts/values/sha256.ts';
import { remembered } from './document-index.ts';

/** Members count in the order that each object has them: hash a document as it was received. */
export const computeCanvasAuthorityHash = (value: unknown, salt?: unknown): Promise<string> =>
  sha256BytesHex(new TextEncoder().encode(authorityText(JSON.stringify(value), salt)));

/** What is digested: the text of the canvas as its receiver has it, and what it belongs to. */
export const authorityText = (text: string, salt?: unknown): string =>
  salt === undefined ? text : `${authorityStart(salt)}${text}]`;

/** What stands before the canvas in that text; a bracket ends it. */
export const authorityStart = (salt: unknown): string => `[${JSON.stringify(salt)},`;

// Nodes and edges are immutable, and between two writes nearly all of them stay the same objects in the same order.
// So their texts are kept for some in a row, under the first of them.
const ROW = 64;
const rows = new WeakMap<object, { entries: readonly object[]; bytes: Uint8Array }>();
const encoder = new TextEncoder();

/** The same digest for a canvas of a project, without serialising again what is known from the last time. */
export function storedCanvasHash(projectId: string, document: CanvasDocument): Promise<string> {
  return remembered(hashes, document, () => sha256BytesHex(storedBytes(projectId, document)));
}
const hashes = new WeakMap<CanvasDocument, Promise<string>>();

/** Does a part of that work ahead, as long as there is time. Answers whether all of it is done. */
export function prepareStoredHash({ nodes, edges }: CanvasDocument, hasTime: () => boolean): boolean {
  for (const entries of [nodes, edges]) {
    for (let start = 0; start < entries.length; start += ROW) {
      if (!hasTime()) return false;
      rowBytes(entries, start);
    }
  }
  return true;
}

/** For who can't wait: a large canvas holds up this thread. */
export const storedCanvasHashNow = (projectId: string, document: CanvasDocument): string =>
  sha256BytesHexNow(storedBytes(projectId, document));

function storedBytes(projectId: string, document: CanvasDocument): Uint8Array<ArrayBuffer> {
  const parts = [encoder.encode(`[${JSON.stringify(projectId)},{`)];
  let separator = '';
  for (const [name, value] of Object.entries(document)) {
    if (value === undefined) continue;
    parts.push(encoder.encode(`${separator}${JSON.stringify(name)}:`));
    separator = ',';
    if (name === 'nodes' || name === 'edges') pushList(parts, value as object[]);
    else parts.push(encoder.encode(JSON.stringify(value)));
  }
  parts.push(encoder.encode('}]'));
  return joined(parts);
}

function pushList(parts: Uint8Array[], entries: readonly object[]): void {
  for (let start = 0; start < entries.length; start += ROW) {
    parts.push(encoder.encode(start === 0 ? '[' : ','), rowBytes(entries, start));
  }
  parts.push(encoder.encode(entries.length === 0 ? '[]' : ']'));
}

function rowBytes(entries: readonly object[], start: number): Uint8Array {
  const first = entries[start]!;
  const known = rows.get(first);
  const length = Math.min(ROW, entries.length - start);
  if (known?.entries.length === length && known.entries.every((entry, at) => entry === entries[start + at])) {
    return known.bytes;
  }
  const row = entries.slice(start, start + length);
  const bytes = encoder.encode(JSON.stringify(row).slice(1, -1));
  rows.set(first, { entries: row, bytes });
  return bytes;
}

/** In one piece, which holds until the next call: to a page, fresh memory costs far more than the copying. */
function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const length = parts.reduce((sum, part) => sum + part.length, 0);
  if (piece.length < length) piece = new Uint8Array(Math.ceil(length * 1.25));
  let offset = 0;
  for (const part of parts) {
    piece.set(part, offset);
    offset += part.length;
  }
  return piece.subarray(0, length);
}
let piece = new Uint8Array();
