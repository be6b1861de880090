// The folder of one run of a motion script. Its name tells whose it is, so that what a killed host has left is found.
import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../../../local-backend/processes/process-alive.ts';

const PREFIX = 'Fabrio-motion-render-';

export const openWorkFolder = (): Promise<string> => mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`));

export const removeWorkFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});

export async function removeForsakenWork(): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => []);
  for (const name of names) {
    const owner = name.startsWith(PREFIX) ? Number.parseInt(name.slice(PREFIX.length), 10) : Number.NaN;
    const folder = join(tmpdir(), name);
    if (owner > 0 && !isProcessAlive(owner) && (await isOurs(folder))) await removeWorkFolder(folder);
  }
}

/**
 * Every user of the machine writes there. Whose folder it is could put a link into it while it is cleared, and have files of ours
 * removed.
 */
async function isOurs(folder: string): Promise<boolean> {
  if (process.platform === 'win32') return true;
  const found = await lstat(folder).catch(() => undefined);
  return found?.uid === process.getuid?.();
}
