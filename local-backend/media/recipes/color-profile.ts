// The profile that says which colours the numbers of a picture mean. ffmpeg reads it from every format, and writes it into
// PNG files.
import { inflateSync } from 'node:zlib';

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
