import { open } from 'node:fs/promises';

const SMALLEST_WAVE = 44;
const MARKS_BYTES = 12;

/** By the first 12 bytes, or all of them, of a file of that size. */
export const isWave = (bytes: Buffer, size = bytes.length): boolean =>
  size >= SMALLEST_WAVE &&
  bytes.toString('latin1', 0, 4) === 'RIFF' &&
  bytes.toString('latin1', 8, MARKS_BYTES) === 'WAVE';

/** Fails for a file that can't be read. */
export async function isWaveFile(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(MARKS_BYTES), 0, MARKS_BYTES, 0);
    return isWave(buffer, (await file.stat()).size);
  } finally {
    await file.close();
  }
}
