// Tells a PNG that moves from a still one.
import { closeSync, openSync, readSync } from 'node:fs';

const SIGNATURE_BYTES = 8;
/** Of each part of the file: its length, and its type. */
const HEADING_BYTES = 8;
const CHECKSUM_BYTES = 4;

/** It says so ahead of its first picture. */
export function isMovingPng(path: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch {
    return false;
  }
  try {
    const heading = Buffer.alloc(HEADING_BYTES);
    let position = SIGNATURE_BYTES;
    while (readSync(file, heading, 0, HEADING_BYTES, position) === HEADING_BYTES) {
      const type = heading.toString('latin1', 4);
      if (type === 'acTL') return true;
      if (!/^[a-zA-Z]{4}$/.test(type) || type === 'IDAT') return false;
      position += HEADING_BYTES + heading.readUInt32BE() + CHECKSUM_BYTES;
    }
    return false;
  } finally {
    closeSync(file);
  }
}
