// What a phone or a program has noted in a picture or film besides what one sees: where and when it was taken, with which device, by
// which words it was made. Who has a service work on it shows it the picture, not his address. Only how it is held stays.
import { crc32 } from 'node:zlib';
import { type Box, boxesIn, contentOf, type Piece } from './file-boxes.ts';
import { orientationIn } from './photo-turn.ts';
import { notesOfPhoto } from './picture-items.ts';
import { flac, matroska, ogg } from './sound-notes.ts';

const EXIF = 'Exif\0\0';
const UPRIGHT = Buffer.from('4d4d002a00000008000101120003000000010001000000000000', 'hex');
const TURN_AT = 19;
/** Of what programs put before the pixels, that by which they are shown. */
const PICTURE_FACTS: readonly (readonly [marker: number, name: string])[] = [
  [0xe0, 'JFIF\0'],
  [0xe2, 'ICC_PROFILE\0'],
  [0xee, 'Adobe'],
];
const COMMENT = 0xfe;
const PNG_TEXTS = ['tEXt', 'zTXt', 'iTXt', 'tIME'];
const SOUND_FACTS = ['fmt ', 'fact', 'data'];
const FILM_NOTES = ['udta', 'meta', 'uuid'];
/** They begin with their version, and when it was taken. */
const FILM_HEADS = ['mvhd', 'tkhd', 'mdhd'];
/** What is seen or heard. Cameras and drones also note in films, from moment to moment, where they are. */
const SHOWN_TRACKS = ['vide', 'soun', 'pict', 'auxv'];

/** The same bytes where nothing is noted, or where the format is another one. */
export function withoutWhereabouts(stored: Buffer): Buffer {
  const begins = (text: string, at = 0) => stored.toString('latin1', at, at + text.length) === text;
  if (begins('\xff\xd8\xff')) return photo(Buffer.from(stored));
  if (begins('\x89PNG')) return png(stored);
  if (begins('RIFF') && begins('WEBP', 8)) return webp(Buffer.from(stored));
  if (begins('RIFF') && begins('WAVE', 8)) return wave(Buffer.from(stored));
  if (begins('ID3')) return song(Buffer.from(stored));
  if (begins('fLaC')) return flac(Buffer.from(stored));
  if (begins('OggS')) return ogg(Buffer.from(stored));
  if (begins('\x1a\x45\xdf\xa3')) return matroska(Buffer.from(stored));
  if (stored[0] === 0xff && (stored[1] ?? 0) >= 0xe0) return withoutEarlierNotes(stored);
  return begins('ftyp', 4) ? film(Buffer.from(stored)) : stored;
}

/** In place: notes of the same length. */
function keepTurn(notes: Buffer): void {
  const tiff = notes.toString('latin1', 0, EXIF.length) === EXIF ? notes.subarray(EXIF.length) : notes;
  const turn = orientationIn(tiff);
  tiff.fill(0);
  UPRIGHT.copy(tiff);
  if (tiff.length > TURN_AT) tiff[TURN_AT] = turn;
}

/** Some phones put a short film behind the picture. */
function photo(bytes: Buffer): Buffer {
  let at = 2;
  while (at + 4 <= bytes.length) {
    const marker = bytes[at + 1]!;
    const isPixels = bytes[at] !== 0xff || marker === 0 || marker === 0xff || (marker & 0xf8) === 0xd0;
    if (isPixels) {
      const next = bytes.indexOf(0xff, at + 1);
      if (next < 0) break;
      at = next;
      continue;
    }
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    const content = bytes.subarray(at + 4, end);
    const isOf = (name: string) => content.toString('latin1', 0, name.length) === name;
    if (marker === 0xd9) return bytes.subarray(0, at + 2);
    const isNote = (marker & 0xf0) === 0xe0 || marker === COMMENT;
    if (marker === 0xe1 && isOf(EXIF)) keepTurn(content);
    else if (isNote && !PICTURE_FACTS.some(([own, name]) => marker === own && isOf(name))) {
      bytes[at + 1] = COMMENT;
      content.fill(' ');
    }
    at = end;
  }
  return bytes;
}

function png(stored: Buffer): Buffer {
  const kept = [stored.subarray(0, 8)];
  for (let at = 8; at + 12 <= stored.length; ) {
    const end = at + 12 + stored.readUInt32BE(at);
    const name = stored.toString('latin1', at + 4, at + 8);
    const part = name === 'eXIf' ? Buffer.from(stored.subarray(at, end)) : stored.subarray(at, end);
    if (name === 'eXIf' && end <= stored.length) {
      keepTurn(part.subarray(8, -4));
      part.writeUInt32BE(crc32(part.subarray(4, -4)), part.length - 4);
    }
    if (!PNG_TEXTS.includes(name)) kept.push(part);
    at = name === 'IEND' ? stored.length : end;
  }
  return Buffer.concat(kept);
}

function webp(bytes: Buffer): Buffer {
  for (const { name, content } of chunksIn(bytes)) {
    if (name === 'EXIF') keepTurn(content);
    if (name === 'XMP ') content.fill(' ');
  }
  return bytes;
}

/** A phone calls its recordings after the street. */
function wave(bytes: Buffer): Buffer {
  for (const { name, at, content } of chunksIn(bytes)) {
    // Where a recording broke off, its length was never written: all that follows is sound.
    if (name === 'data' && content.length === 0) break;
    if (SOUND_FACTS.includes(name)) continue;
    bytes.write('JUNK', at, 'latin1');
    content.fill(0);
  }
  return bytes;
}

function* chunksIn(bytes: Buffer): Generator<{ name: string; at: number; content: Buffer }> {
  for (let at = 12; at + 8 <= bytes.length; ) {
    const size = bytes.readUInt32LE(at + 4);
    yield { name: bytes.toString('latin1', at, at + 4), at, content: bytes.subarray(at + 8, at + 8 + size) };
    at += 8 + size + (size % 2);
  }
}

/** Its notes stand before the sound, with their length in four times seven bits, and earlier ones behind it. */
function song(bytes: Buffer): Buffer {
  const length = [6, 7, 8, 9].reduce((sum, at) => sum * 128 + ((bytes[at] ?? 0) & 127), 0);
  bytes.subarray(10, 10 + length).fill(0);
  return withoutEarlierNotes(bytes);
}

function withoutEarlierNotes(bytes: Buffer): Buffer {
  const last = bytes.length - 128;
  return bytes.toString('latin1', last, last + 3) === 'TAG' ? bytes.subarray(0, last) : bytes;
}

function film(bytes: Buffer): Buffer {
  const hidden: Piece[] = [];
  for (const box of boxesIn(bytes)) {
    // What a picture calls "meta" says where its pixels are.
    const isOfPicture = box.name === 'meta' && handlerIn(box.content.subarray(4)) === 'pict';
    if (isOfPicture) forgetPieces(bytes, notesOfPhoto(bytes, box.content), keepTurnOfItem);
    else forget(bytes, box);
    if (box.name !== 'moov') continue;
    for (const part of boxesIn(box.content)) {
      forget(box.content, part);
      if (part.name === 'trak') for (const piece of hiddenIn(part.content)) hidden.push(piece);
    }
  }
  forgetPieces(bytes, hidden, (piece) => piece.fill(0));
  return bytes;
}

/** A file may name the same bytes any number of times. */
function forgetPieces(bytes: Buffer, pieces: readonly Piece[], each: (piece: Buffer) => void): void {
  let done = 0;
  for (const { start, length } of pieces.toSorted((one, other) => one.start - other.start)) {
    each(bytes.subarray(Math.max(start, done), Math.max(start + length, done)));
    done = Math.max(done, start + length);
  }
}

/** Such a photo says elsewhere how it is held, but not each program looks there. What is no such note is only emptied. */
function keepTurnOfItem(item: Buffer): void {
  const start = item.length > 4 ? 4 + item.readUInt32BE() : item.length;
  if (/^(?:II|MM)/.test(item.toString('latin1', start, start + 2))) {
    item.subarray(4, start).fill(0);
    keepTurn(item.subarray(start));
  } else item.fill(' ');
}

/** Players pass over what is called free. */
function forget(around: Buffer, { name, at, content }: Box): void {
  if (FILM_HEADS.includes(name)) content.subarray(4, content[0] === 1 ? 20 : 12).fill(0);
  if (!FILM_NOTES.includes(name)) return;
  around.write('free', at, 'latin1');
  content.fill(0);
}

/** Forgets what is noted of a track, and answers the pieces of one that isn't shown. */
function* hiddenIn(content: Buffer): Generator<Piece> {
  for (const part of boxesIn(content)) {
    // How a film all around one is shown.
    if (part.name !== 'uuid') forget(content, part);
    if (part.name !== 'mdia') continue;
    for (const each of boxesIn(part.content)) forget(part.content, each);
    if (SHOWN_TRACKS.includes(handlerIn(part.content))) continue;
    yield* piecesOf(contentOf(contentOf(part.content, 'minf'), 'stbl'));
  }
}

const handlerIn = (bytes: Buffer): string => contentOf(bytes, 'hdlr').toString('latin1', 8, 12);

/** Where in the file the moments of a track lie: so many in each piece, as one list says, and each as long as another one does. */
function* piecesOf(table: Buffer): Generator<Piece> {
  const listIn = (name: string, head: number, width: number) => {
    const list = contentOf(table, name).subarray(head);
    return Array.from({ length: Math.floor(list.length / width) }, (_, at) => list.subarray(at * width));
  };
  const ofOneLength = contentOf(table, 'stsz').subarray(4, 8);
  const length = ofOneLength.length === 4 ? ofOneLength.readUInt32BE() : 0;
  const lengths = listIn('stsz', 12, 4).map((entry) => entry.readUInt32BE());
  const runs = listIn('stsc', 8, 12).map((entry) => [entry.readUInt32BE(), entry.readUInt32BE(4)] as const);
  const starts = [
    ...listIn('stco', 8, 4).map((entry) => entry.readUInt32BE()),
    ...listIn('co64', 8, 8).map((entry) => Number(entry.readBigUInt64BE())),
  ];
  let [run, moment] = [0, 0];
  for (const [index, start] of starts.entries()) {
    while ((runs[run + 1]?.[0] ?? Number.POSITIVE_INFINITY) <= index + 1) run += 1;
    const count = runs[run]?.[1] ?? 0;
    const own = lengths.slice(moment, moment + count).reduce((sum, each) => sum + each, 0);
    yield { start, length: length > 0 ? length * count : own };
    moment += count;
  }
}
