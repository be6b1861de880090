// How a photo is turned before it is shown, where ffmpeg doesn't do it by itself: a PNG tells it in its camera's notes, an
// AVIF in properties of its own.
import { hasAvifBrand } from '../../config/contracts/media/made-anew.ts';

/** By the orientations that cameras write, from 1 to 8. */
const BY_ORIENTATION = [
  [],
  ['hflip'],
  ['hflip', 'vflip'],
  ['vflip'],
  ['transpose=cclock_flip'],
  ['transpose=clock'],
  ['transpose=clock_flip'],
  ['transpose=cclock'],
];
/** By quarter turns to the left. */
const BY_ANGLE = [[], ['transpose=cclock'], ['hflip', 'vflip'], ['transpose=clock']];
const BY_AXIS = ['vflip', 'hflip'];
const ORIENTATION_TAG = 0x0112;
const PAGE_KIND_TAG = 0x00fe;
const SMALL_COPY_OR_MASK = 0b101;
const ENTRY_BYTES = 12;

export const liesOnItsSide = (turn: readonly string[]): boolean =>
  turn.some((filter) => filter.startsWith('transpose'));

/** The filters that do it; none for a picture that is shown as it is stored. `header` is the first part of its file. */
export function photoTurn(header: Buffer): readonly string[] {
  if (header.toString('latin1', 0, 4) === '\x89PNG') {
    const notes = header.subarray(0, header.indexOf('IDAT')).indexOf('eXIf');
    return notes < 0 ? [] : (BY_ORIENTATION[orientationIn(header.subarray(notes + 4)) - 1] ?? []);
  }
  if (!hasAvifBrand(header)) return [];
  const properties = Math.max(0, header.indexOf('ipco'));
  const byteAfter = (name: string) => {
    const at = header.indexOf(name, properties);
    return at < 0 ? undefined : header[at + name.length];
  };
  return turnFilters(byteAfter('irot'), byteAfter('imir'));
}

/** By what such a photo says of itself, in this order. */
export const turnFilters = (angle = 0, axis?: number): readonly string[] => [
  ...BY_ANGLE[angle & 3]!,
  ...(axis === undefined ? [] : [BY_AXIS[axis & 1]!]),
];

/** Of a TIFF file. ffmpeg may do it by itself or not, and is told not to. */
export const scanTurn = (file: Buffer): readonly string[] => BY_ORIENTATION[orientationIn(file) - 1] ?? [];

/** Whether a TIFF file has more than its first page. A small copy of that one, or its mask, is none. */
export function hasFurtherPages(file: Buffer): boolean {
  const [two, four] = numbersIn(file);
  const first = four(4);
  const second = four(first + 2 + two(first) * ENTRY_BYTES);
  const kind = entryAt(file, second, PAGE_KIND_TAG);
  return second > 0 && (kind === undefined || (four(kind + 8) & SMALL_COPY_OR_MASK) === 0);
}

/** Of camera notes in the form of a TIFF file; 1, which is upright, when they don't tell. */
export function orientationIn(notes: Buffer): number {
  const at = orientationAt(notes);
  return at === undefined ? 1 : isLittle(notes) ? notes.readUInt16LE(at) : notes.readUInt16BE(at);
}

/** The notes of a photo that was turned. */
export function uprightNotes(notes: Buffer): Buffer {
  const upright = Buffer.from(notes);
  const at = orientationAt(notes);
  if (at !== undefined) isLittle(notes) ? upright.writeUInt16LE(1, at) : upright.writeUInt16BE(1, at);
  return upright;
}

const isLittle = (notes: Buffer): boolean => notes.toString('latin1', 0, 2) === 'II';

function orientationAt(notes: Buffer): number | undefined {
  const at = entryAt(notes, numbersIn(notes)[1](4), ORIENTATION_TAG);
  return at === undefined || at + 10 > notes.length ? undefined : at + 8;
}

/** Of two and of four bytes; 0 behind the end. */
function numbersIn(notes: Buffer): [two: (at: number) => number, four: (at: number) => number] {
  return [
    (at) => (at + 2 > notes.length ? 0 : isLittle(notes) ? notes.readUInt16LE(at) : notes.readUInt16BE(at)),
    (at) => (at + 4 > notes.length ? 0 : isLittle(notes) ? notes.readUInt32LE(at) : notes.readUInt32BE(at)),
  ];
}

function entryAt(notes: Buffer, directory: number, tag: number): number | undefined {
  const [two] = numbersIn(notes);
  for (let entry = 0; entry < two(directory); entry += 1) {
    const at = directory + 2 + entry * ENTRY_BYTES;
    if (two(at) === tag) return at;
  }
  return undefined;
}
