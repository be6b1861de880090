// Work folders and files outlive a process that is killed. Whoever makes a new one removes the old ones beside it.
import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { discardFile } from './atomic-file.ts';

const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;

/** Removes the folder when nothing in it was written for a day, unless it holds the file that marks it as kept. */
export function removeAbandonedFolder(folder: string, keptBy?: string): void {
  try {
    const names = readdirSync(folder);
    if (keptBy !== undefined && names.includes(keptBy)) return;
    const times = [folder, ...names.map((name) => join(folder, name))].map((path) => statSync(path).mtimeMs);
    if (Date.now() - Math.max(...times) > ABANDONED_AFTER_MS) rmSync(folder, { recursive: true });
  } catch {
    // Another process has removed it, or holds it open: it is no matter of the work that begins.
  }
}

/** Removes the files of such names that nobody has written to for a day. */
export function removeAbandonedFiles(folder: string, names: RegExp): void {
  try {
    for (const name of readdirSync(folder).filter((each) => names.test(each))) {
      const path = join(folder, name);
      if (Date.now() - statSync(path).mtimeMs > ABANDONED_AFTER_MS) discardFile(path);
    }
  } catch {
    // One that another process holds open goes another day.
  }
}
