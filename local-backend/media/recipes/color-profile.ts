// The profile that says which colours the numbers of a picture mean. ffmpeg reads it from every format, and writes it into
// PNG files only.
import { inflateSync } from 'node:zlib';

const HAS_PROFILE = 0x20;
const HAS_ALPHA = 0x10;

/** Nothing for a picture without one, or with that of a printer: its colours are others by now. */
export function profileOfPng(png: Buffer): Buffer | undefined {
  for (let at = 8; at + 8 <= png.length; at += png.readUInt32BE(at) + 12) {
    if (png.toString('latin1', at + 4, at + 8) !== 'iCCP') continue;
    const content = png.subarray(at + 8, at + 8 + png.readUInt32BE(at));
    // Its name, a zero, and the way in which it is packed, of which there is one.
    const profile = inflateSync(content.subarray(content.indexOf(0) + 2));
    return profile.toString('latin1', 16, 20) === 'RGB ' ? profile : undefined;
  }
  return undefined;
}

/** `webp` is one that was written without loss, as ffmpeg writes it: nothing but the picture. */
export function withProfile(webp: Buffer, profile: Buffer): Buffer {
  const picture = webp.subarray(12);
  if (picture.toString('latin1', 0, 4) !== 'VP8L') return webp;
  const shape = picture.readUInt32LE(9);
  const [width, height, hasAlpha] = [shape & 0x3fff, (shape >>> 14) & 0x3fff, (shape >>> 28) & 1];
  const header = Buffer.alloc(10);
  header[0] = HAS_PROFILE | (hasAlpha ? HAS_ALPHA : 0);
  header.writeUIntLE(width, 4, 3);
  header.writeUIntLE(height, 7, 3);
  return chunk(
    'RIFF',
    Buffer.concat([Buffer.from('WEBP'), chunk('VP8X', header), chunk('ICCP', profile), picture]),
  );
}

function chunk(name: string, content: Buffer): Buffer {
  const head = Buffer.from(`${name}    `);
  head.writeUInt32LE(content.length, 4);
  return Buffer.concat([head, content, Buffer.alloc(content.length % 2)]);
}
