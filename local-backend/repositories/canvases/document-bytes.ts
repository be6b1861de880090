// The JSON of a canvas as bytes that threads share, for file, digest and answer alike. An edit changes a few of thousands of nodes: the bytes of
// the others are copied from the canvas before it.
import { MAX_JSON_BYTES } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';

/** Exactly the bytes of `JSON.stringify(document)`, and if known, where its nodes and edges stand in them. */
export interface DocumentBytes {
  readonly bytes: Uint8Array;
  readonly nodes?: ListPlaces;
  readonly edges?: ListPlaces;
}

const [QUOTE, COMMA, BACKSLASH] = [0x22, 0x2c, 0x5c];
const [OPENING_BRACE, CLOSING_BRACE, OPENING_BRACKET, CLOSING_BRACKET] = [0x7b, 0x7d, 0x5b, 0x5d];

interface ListPlaces {
  readonly entries: readonly { id: string }[];
  /** Where each entry begins. One more stands for the end: it lies behind the closing bracket as others do behind a comma. */
  readonly starts: Uint32Array;
}

/** For a valid document. What it shares with the one before it must not have changed since. */
export function documentBytes(document: CanvasDocument, before?: DocumentBytes): DocumentBytes {
  const pieces = collectPieces();
  const lists: { nodes?: ListPlaces; edges?: ListPlaces } = {};
  let separator = '{';
  for (const [name, value] of Object.entries(document)) {
    const isList = name === 'nodes' || name === 'edges';
    const json = isList ? '[' : JSON.stringify(value);
    if (json === undefined) continue;
    pieces.addText(`${separator}${JSON.stringify(name)}:${json}`);
    separator = ',';
    if (isList) lists[name] = addList(pieces, value as ListPlaces['entries'], before?.[name], before?.bytes);
  }
  pieces.addText('}');
  return { bytes: pieces.join(), ...lists };
}

/**
 * The document that these bytes hold. Two versions of a canvas differ in a few of thousands of nodes: what `near` holds as well is the
 * same object, and isn't parsed again.
 */
export function documentNear(bytes: Uint8Array, near: DocumentBytes): CanvasDocument {
  const json = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const lists: { nodes?: unknown[]; edges?: unknown[] } = {};
  let outside = '';
  let [read, at] = [0, 1];
  while (json[at] === QUOTE) {
    const colon = endOfText(json, at);
    const name = json.toString('utf8', at + 1, colon - 1);
    at = colon + 1;
    if ((name === 'nodes' || name === 'edges') && json[at] === OPENING_BRACKET) {
      outside += json.toString('utf8', read, at + 1);
      const list = readList(json, at + 1, near[name], near.bytes);
      lists[name] = list.entries;
      read = list.end;
      at = read + 1;
    } else at = endOfValue(json, at);
    at += 1;
  }
  return Object.assign(JSON.parse(outside + json.toString('utf8', read)), lists);
}

/** Its end is the closing bracket. */
function readList(
  json: Buffer,
  start: number,
  near: ListPlaces = { entries: [], starts: new Uint32Array(1) },
  nearBytes: Uint8Array,
): { entries: unknown[]; end: number } {
  const entries: unknown[] = [];
  let places: Map<string, number> | undefined;
  let at = start;
  /** Takes so many entries of the other document if they stand here as well. */
  const share = (first: number, count: number): boolean => {
    const [from, to] = [near.starts[first]!, near.starts[first + count]! - 1];
    const end = at + to - from;
    const isEnd = json[end] === COMMA || json[end] === CLOSING_BRACKET;
    if (!isEnd || json.compare(nearBytes, from, to, at, end) !== 0) return false;
    for (let place = first; place < first + count; place += 1) entries.push(near.entries[place]);
    at = end + 1;
    return true;
  };

  let expected = 0;
  while (json[at - 1] !== CLOSING_BRACKET && json[at] !== CLOSING_BRACKET) {
    let count = near.entries.length - expected;
    while (count > 0 && !share(expected, count)) count >>= 1;
    expected += count;
    if (count > 0) continue;
    const end = endOfValue(json, at);
    const entry = JSON.parse(json.toString('utf8', at, end));
    if (near.entries[expected]?.id === entry?.id) expected += 1;
    else {
      places ??= new Map(near.entries.map(({ id }, place) => [id, place]));
      const place = places.get(entry?.id);
      if (place !== undefined && share(place, 1)) {
        expected = place + 1;
        continue;
      }
    }
    entries.push(entry);
    at = end + 1;
  }
  return { entries, end: entries.length > 0 ? at - 1 : at };
}

/** Where the comma or bracket behind the value stands. */
function endOfValue(json: Buffer, start: number): number {
  let depth = 0;
  for (let at = start; at < json.length; at += 1) {
    const byte = json[at];
    if (byte === QUOTE) at = endOfText(json, at) - 1;
    else if (byte === OPENING_BRACE || byte === OPENING_BRACKET) depth += 1;
    else if (depth === 0 && (byte === COMMA || byte === CLOSING_BRACE || byte === CLOSING_BRACKET)) return at;
    else if (byte === CLOSING_BRACE || byte === CLOSING_BRACKET) depth -= 1;
  }
  return json.length;
}

function endOfText(json: Buffer, start: number): number {
  for (let at = json.indexOf(QUOTE, start + 1); at > 0; at = json.indexOf(QUOTE, at + 1)) {
    let escapes = 0;
    while (json[at - 1 - escapes] === BACKSLASH) escapes += 1;
    if (escapes % 2 === 0) return at + 1;
  }
  return json.length;
}

function addList(
  pieces: Pieces,
  entries: ListPlaces['entries'],
  before: ListPlaces = { entries: [], starts: new Uint32Array(1) },
  bytes: Uint8Array = new Uint8Array(),
): ListPlaces {
  const starts = new Uint32Array(entries.length + 1);
  let places: Map<unknown, number> | undefined;
  /** Where the entry stood before; nothing for one that is new or was changed. */
  const placeOf = (entry: { id: string }, expected: number) => {
    const there = before.entries[expected];
    if (there === entry) return expected;
    if (!there || there.id === entry.id) return undefined;
    places ??= new Map(before.entries.map((old, place) => [old, place]));
    return places.get(entry);
  };

  let expected = 0;
  for (let index = 0; index < entries.length; ) {
    const entry = entries[index]!;
    const first = placeOf(entry, expected);
    if (first === undefined) {
      starts[index] = pieces.length();
      pieces.addText(JSON.stringify(entry));
      if (before.entries[expected]?.id === entry.id) expected += 1;
      index += 1;
    } else {
      const start = before.starts[first]!;
      const shift = pieces.length() - start;
      let place = first;
      for (; index < entries.length && entries[index] === before.entries[place]; index += 1, place += 1) {
        starts[index] = before.starts[place]! + shift;
      }
      pieces.addBytes(bytes.subarray(start, before.starts[place]! - 1));
      expected = place;
    }
    if (index < entries.length) pieces.addText(',');
  }
  pieces.addText(']');
  starts[entries.length] = pieces.length();
  // A list of its own: should anybody add to the document after all, these places would name other entries.
  return { entries: entries.slice(), starts };
}

type Pieces = ReturnType<typeof collectPieces>;

function collectPieces() {
  const pieces: Uint8Array[] = [];
  let text = '';
  let length = 0;
  const grow = (added: number) => {
    length += added;
    if (length > MAX_JSON_BYTES) throw new Error('project_document_too_large');
  };
  const endText = () => {
    if (text !== '') pieces.push(Buffer.from(text));
    text = '';
  };
  return {
    length: () => length,
    addText(added: string) {
      grow(Buffer.byteLength(added));
      text += added;
    },
    addBytes(added: Uint8Array) {
      grow(added.length);
      endText();
      pieces.push(added);
    },
    join(): Uint8Array {
      endText();
      const bytes = new Uint8Array(new SharedArrayBuffer(length));
      let offset = 0;
      for (const piece of pieces) {
        bytes.set(piece, offset);
        offset += piece.length;
      }
      return bytes;
    },
  };
}
