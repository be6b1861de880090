// What a phone or a program has noted in a picture or film besides what one sees: where and when it was taken, with which device, by
// which words it was made. Who has a service work on it shows it the picture, not his address. Only how it is held stays.
import { crc32 } from 'node:zlib';
import { orientationIn } from './photo-turn.ts';

const EXIF = 'Exif\0\0';
const UPRIGHT = Buffer.from('4d4d002a00000008000101120003000000010001000000000000', 'hex');
const TURN_AT = 19;
const PNG_TEXTS = ['tEXt', 'zTXt', 'iTXt', 'tIME'];
const FILM_NOTES = ['udta', 'meta'];

/** The same bytes where nothing is noted, or where the format is another one. */
export function withoutWhereabouts(stored: Buffer): Buffer {
  const begins = (text: string, at = 0) => stored.toString('latin1', at, at + text.length) === text;
  if (begins('\xff\xd8\xff')) return photo(Buffer.from(stored));
  if (begins('\x89PNG')) return png(stored);
  if (begins('RIFF') && begins('WEBP', 8)) return webp(Buffer.from(stored));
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
    if (marker === 0xe1 && isOf(EXIF)) keepTurn(content);
    else if (marker === 0xe1 || marker === 0xed || (marker === 0xe2 && isOf('MPF\0'))) {
      // A comment of blanks.
      bytes[at + 1] = 0xfe;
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
  for (let at = 12; at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const content = bytes.subarray(at + 8, at + 8 + size);
    if (name === 'EXIF') keepTurn(content);
    if (name === 'XMP ') content.fill(' ');
    at += 8 + size + (size % 2);
  }
  return bytes;
}

/** Players pass over what is called free. What an AVIF calls "meta" stands further out, and is the picture. */
function film(bytes: Buffer, notes: readonly string[] = []): Buffer {
  for (let at = 0; at + 8 <= bytes.length; ) {
    const size = bytes.readUInt32BE(at);
    const name = bytes.toString('latin1', at + 4, at + 8);
    const isLarge = size === 1 && at + 16 <= bytes.length;
    const length = isLarge ? Number(bytes.readBigUInt64BE(at + 8)) : size || bytes.length - at;
    if (length < 8) break;
    const content = bytes.subarray(at + (isLarge ? 16 : 8), at + length);
    if (name === 'moov' || name === 'trak') film(content, FILM_NOTES);
    else if (notes.includes(name)) {
      bytes.write('free', at + 4, 'latin1');
      content.fill(0);
    }
    at += length;
  }
  return bytes;
}
