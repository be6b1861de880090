// Tells what a file is: its digest and size, and the real type of a media file, read from its first bytes.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { hasAvifBrand } from '../../config/contracts/media/made-anew.ts';

export interface FileIdentity {
  /** Lower-case hexadecimal. */
  sha256: string;
  size: number;
}

export type MediaKind = 'image' | 'audio' | 'video';

export interface MediaIdentification {
  kind: MediaKind;
  mimeType: string;
  /** With its leading dot. */
  extension: string;
}

const READ_BYTES = 1024 * 1024;
const HEADER_BYTES = 64;
const SMALLEST_MEDIA_BYTES = 12;

/** Reads the whole file, holding one mebibyte of it at a time. */
export function hashFile(filePath: string): FileIdentity {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(READ_BYTES);
  let size = 0;
  const file = openSync(filePath, 'r');
  try {
    for (;;) {
      const count = readSync(file, buffer, 0, READ_BYTES, null);
      if (count === 0) break;
      hash.update(buffer.subarray(0, count));
      size += count;
    }
  } finally {
    closeSync(file);
  }
  return { sha256: hash.digest('hex'), size };
}

export const identifyMedia = (bytes: Uint8Array, expectedKind: string): MediaIdentification | undefined =>
  identifyHeader(asBuffer(bytes).subarray(0, HEADER_BYTES), expectedKind);

/** The format that the file's first bytes show. The expected kind only decides between two readings of them. */
export function identifyMediaFile(filePath: string, expectedKind: string): MediaIdentification | undefined {
  return identifyHeader(readHeader(filePath), expectedKind);
}

/** Refuses a download whose bytes are not of the kind asked for, whatever the server called them. */
export function validateDownloadedMedia(filePath: string, kind: string): MediaIdentification {
  const header = readHeader(filePath);
  const found = identifyHeader(header, kind);
  if (!found || found.kind !== kind || header.length < SMALLEST_MEDIA_BYTES) {
    throw new Error('BROWSER_IMPORT_MEDIA_BYTES_INVALID');
  }
  return found;
}

type Format = [
  kind: MediaKind,
  mimeType: string,
  extension: string,
  matches: (header: Buffer, expectedKind: string) => boolean,
];

// The first match counts.
const FORMATS: readonly Format[] = [
  ['image', 'image/png', '.png', (header) => reads(header, 0, '\x89PNG\r\n\x1a\n')],
  ['image', 'image/jpeg', '.jpg', (header) => reads(header, 0, '\xff\xd8\xff')],
  ['image', 'image/gif', '.gif', (header) => reads(header, 0, 'GIF87a') || reads(header, 0, 'GIF89a')],
  ['image', 'image/webp', '.webp', (header) => reads(header, 0, 'RIFF') && reads(header, 8, 'WEBP')],
  ['image', 'image/avif', '.avif', hasAvifBrand],
  ['audio', 'audio/wav', '.wav', (header) => reads(header, 0, 'RIFF') && reads(header, 8, 'WAVE')],
  ['audio', 'audio/flac', '.flac', (header) => reads(header, 0, 'fLaC')],
  ['audio', 'audio/ogg', '.ogg', (header) => reads(header, 0, 'OggS')],
  // Its frames name no layer.
  ['audio', 'audio/aac', '.aac', (header) => startsMpegFrame(header) && (header[1]! & 0x06) === 0],
  ['audio', 'audio/mpeg', '.mp3', (header) => reads(header, 0, 'ID3') || startsMpegFrame(header)],
  ['audio', 'audio/mp4', '.m4a', (header, expected) => reads(header, 4, 'ftyp') && expected === 'audio'],
  ['video', 'video/mp4', '.mp4', (header) => reads(header, 4, 'ftyp')],
  ['video', 'video/webm', '.webm', (header) => reads(header, 0, '\x1aE\xdf\xa3')],
  ['image', 'image/bmp', '.bmp', (header, expected) => expected === 'image' && isBitmap(header)],
];

function identifyHeader(header: Buffer, expectedKind: string): MediaIdentification | undefined {
  const format = FORMATS.find(([, , , matches]) => matches(header, expectedKind));
  return format && { kind: format[0], mimeType: format[1], extension: format[2] };
}

function readHeader(filePath: string): Buffer {
  const buffer = Buffer.alloc(HEADER_BYTES);
  const file = openSync(filePath, 'r');
  try {
    return buffer.subarray(0, readSync(file, buffer, 0, HEADER_BYTES, 0));
  } finally {
    closeSync(file);
  }
}

/** Whether these bytes stand at the offset; each character of the text is one byte. */
function reads(header: Buffer, offset: number, bytes: string): boolean {
  return header.toString('latin1', offset, offset + bytes.length) === bytes;
}

function startsMpegFrame(header: Buffer): boolean {
  return header.length >= 2 && header[0] === 0xff && (header[1]! & 0xe0) === 0xe0;
}

function isBitmap(header: Buffer): boolean {
  return header.length >= 26 && reads(header, 0, 'BM') && header.readUInt32LE(14) >= 12;
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
