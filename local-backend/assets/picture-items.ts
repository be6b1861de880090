// HEIC and AVIF photos are made of items: pictures, and what their camera or a program has noted of them. One list says what each item
// is, and another one where its pieces lie.
import { boxesIn, contentOf, type Piece } from './file-boxes.ts';

export interface ItemPiece extends Piece {
  item: number;
}

/** All others are seen. */
const NOTES = ['Exif', 'mime', 'uri '];
/** A photo has a handful. */
const MOST_PIECES = 1000;

/** Where in the file the notes lie. `meta` is the box that tells of the items. */
export function notesOfPhoto(file: Buffer, meta: Buffer): Piece[] {
  const kinds = kindsOfItems(meta);
  return [
    ...piecesOfItems(file, meta)
      .filter(({ item }) => NOTES.includes(kinds.get(item) ?? ''))
      .take(MOST_PIECES),
  ];
}

export function kindsOfItems(meta: Buffer): ReadonlyMap<number, string> {
  const list = contentOf(meta.subarray(4), 'iinf');
  const entries = boxesIn(list.subarray(list[0] === 0 ? 6 : 8)).map(({ content }) => {
    const next = readerOf(content);
    const version = next(4) >>> 24;
    const item = next(version < 3 ? 2 : 4);
    next(2);
    return [item, content.toString('latin1', next.at(), next.at() + 4)] as const;
  });
  return new Map(entries);
}

export function piecesOfItems(file: Buffer, meta: Buffer): Generator<ItemPiece> {
  const boxes = meta.subarray(4);
  return piecesIn(contentOf(boxes, 'iloc'), contentOf(boxes, 'idat').byteOffset - file.byteOffset);
}

/** `inside` is where those lie that the box holds itself. */
function* piecesIn(list: Buffer, inside: number): Generator<ItemPiece> {
  const next = readerOf(list);
  const version = next(4) >>> 24;
  const widths = next(2);
  const [ofStart, ofLength, ofBase] = [widths >> 12, (widths >> 8) & 15, (widths >> 4) & 15];
  const ofIndex = version === 0 ? 0 : widths & 15;
  const ofCount = version < 2 ? 2 : 4;
  if (ofStart + ofLength === 0) return;
  for (let items = next(ofCount); items > 0 && !next.isOver(); items -= 1) {
    const item = next(ofCount);
    const isInside = version > 0 && (next(2) & 15) === 1;
    next(2);
    const base = next(ofBase) + (isInside ? inside : 0);
    for (let pieces = next(2); pieces > 0 && !next.isOver(); pieces -= 1) {
      next(ofIndex);
      yield { item, start: base + next(ofStart), length: next(ofLength) };
    }
  }
}

/** Reads one number after the other; 0 behind the end. */
export function readerOf(bytes: Buffer) {
  let place = 0;
  const take = (length: number): Buffer => {
    place += length;
    return bytes.subarray(place - length, place);
  };
  const next = (width: number): number => take(width).reduce((sum, digit) => sum * 256 + digit, 0);
  return Object.assign(next, { take, at: () => place, isOver: () => place > bytes.length });
}
