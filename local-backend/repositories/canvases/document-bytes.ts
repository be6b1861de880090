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
