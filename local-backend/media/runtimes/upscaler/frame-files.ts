// The frames of a film as numbered pictures in a folder.
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

export const FRAME_PATTERN = 'frame-%08d.png';

const INVALID = 'VIDEO_SUPER_RESOLUTION_FRAME_SEQUENCE_INVALID';

/** All of them from the first on, none missing or empty. */
export async function frameSequence(folder: string): Promise<{ count: number; bytes: number }> {
  const names = (await readdir(folder)).filter((name) => /\.png$/i.test(name)).sort();
  if (names.length === 0) throw new Error('VIDEO_SUPER_RESOLUTION_FRAMES_MISSING');
  let bytes = 0;
  for (const [index, name] of names.entries()) {
    if (name !== `frame-${String(index + 1).padStart(8, '0')}.png`) throw new Error(INVALID);
    const found = await stat(join(folder, name));
    if (!found.isFile() || found.size < 1) throw new Error(INVALID);
    bytes += found.size;
  }
  return { count: names.length, bytes };
}

/** How many are there already, while more come. */
export async function completedFrameCount(folder: string): Promise<number> {
  return (await readdir(folder)).filter((name) => /^frame-\d{8}\.png$/i.test(name)).length;
}
