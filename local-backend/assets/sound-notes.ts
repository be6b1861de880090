// What is noted in sounds and films of free formats besides what one hears and sees. All in place: nothing in the file moves.
import { type OggPage, oggPages } from './ogg-pages.ts';

/** Of a FLAC, its form and where its moments lie. */
const FLAC_FACTS = [0, 3];
const FLAC_FREE = 1;

export function flac(bytes: Buffer): Buffer {
  let isLast = false;
  for (let at = 4; !isLast && at + 4 <= bytes.length; ) {
    const kind = bytes[at]! & 127;
    isLast = kind !== bytes[at];
    const end = at + 4 + bytes.readUIntBE(at + 1, 3);
    if (!FLAC_FACTS.includes(kind)) {
      bytes[at] = FLAC_FREE + (isLast ? 128 : 0);
      bytes.subarray(at + 4, end).fill(0);
    }
    at = end;
  }
  return bytes;
}

/** So the notes in an Ogg begin, always with a page of their own. They may go on over several. */
const OGG_NOTES = ['OpusTags', '\x03vorbis', '\x81theora'];

export function ogg(bytes: Buffer): Buffer {
  const begun = new Map<number, OggPage[]>();
  for (const page of oggPages(bytes)) {
    const { content, stream, lengths } = page;
    const pages = begun.get(stream) ?? [];
    if (pages.length === 0 && !nameOfNotes(content)) continue;
    begun.set(stream, pages);
    const last = lengths.findIndex((length) => length < 255);
    pages.push({ ...page, content: content.subarray(0, last < 0 ? undefined : last * 255 + lengths[last]!) });
    if (last < 0) continue;
    emptyNotes(pages);
    begun.delete(stream);
  }
  return bytes;
}

const nameOfNotes = (content: Buffer): string | undefined =>
  OGG_NOTES.find((name) => content.toString('latin1', 0, name.length) === name);

/** They are the name of a program, how many notes there are, and each of these. A long name without letters takes up all of it. */
function emptyNotes(pages: readonly OggPage[]): void {
  const notes = Buffer.concat(pages.map(({ content }) => content));
  const start = nameOfNotes(notes)?.length ?? notes.length;
  const length = notes.length - start - 9;
  if (length < 0) return;
  notes.writeUInt32LE(length, start);
  notes.fill(' ', start + 4).fill(0, notes.length - 5);
  notes[notes.length - 1] = 1;
  let at = 0;
  for (const { content, sign } of pages) {
    at += notes.copy(content, 0, at);
    sign();
  }
}

/** All of a film in Matroska or WebM, its moments, what is said of it as a whole, its tracks, and one of them. */
const MATROSKA_LISTS = [0x18538067, 0x1f43b675, 0x1549a966, 0x1654ae6b, 0xae];
/** Titles, when it was made, and the name of its file. */
const MATROSKA_TEXTS = [0x7ba9, 0x4461, 0x7384, 0x536e];
/** Remarks, files that were put in, and chapters. */
const MATROSKA_NOTES = [0x1254c367, 0x1941a469, 0x1043a770];
/** A number made of all that stands beside it. */
const MATROSKA_SUM = 0xbf;
const MATROSKA_FREE = 0xec;

export function matroska(bytes: Buffer): Buffer {
  for (let at = 0; at < bytes.length; ) {
    const width = widthAt(bytes, at);
    const sizeWidth = widthAt(bytes, at + width);
    const start = at + width + sizeWidth;
    if (width > 4 || sizeWidth > 8 || start > bytes.length) break;
    const name = bytes.readUIntBE(at, width);
    // Without the bit that says how many digits there are.
    const size = bytes
      .subarray(at + width, start)
      .reduce((sum, digit) => sum * 256 + digit, -(2 ** -sizeWidth));
    const content = bytes.subarray(start, start + size);
    if (name === MATROSKA_SUM) bytes[at] = MATROSKA_FREE;
    if (MATROSKA_TEXTS.includes(name)) content.fill(0);
    if (MATROSKA_NOTES.includes(name)) setFree(content);
    at = MATROSKA_LISTS.includes(name) ? start : start + size;
  }
  return bytes;
}

/** Names and sizes say by their first bit how many bytes they have. */
const widthAt = (bytes: Buffer, at: number): number => Math.clz32(bytes[at] ?? 0) - 23;

function setFree(content: Buffer): void {
  content.fill(0);
  if (content.length < 2) return;
  const width = Math.min(8, content.length - 1);
  content[0] = MATROSKA_FREE;
  content[1] = 2 ** (8 - width);
  if (width === 8) content.writeUIntBE(content.length - 9, 3, 6);
}
