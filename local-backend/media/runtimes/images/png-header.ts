// The size of a PNG file, as its first bytes tell it.
import { open } from 'node:fs/promises';

const SIGNATURE = '89504e470d0a1a0a';
const HEADER_BYTES = 24;

/** Nothing for any other file. */
export async function pngSize(path: string): Promise<{ width: number; height: number } | undefined> {
  const file = await open(path);
  try {
    const header = Buffer.alloc(HEADER_BYTES);
    const { bytesRead } = await file.read(header, 0, HEADER_BYTES, 0);
    const isPng =
      bytesRead === HEADER_BYTES &&
      header.toString('hex', 0, 8) === SIGNATURE &&
      header.toString('latin1', 12, 16) === 'IHDR';
    return isPng ? { width: header.readUInt32BE(16), height: header.readUInt32BE(20) } : undefined;
  } finally {
    await file.close();
  }
}
