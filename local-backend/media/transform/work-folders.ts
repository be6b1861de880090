// Where the files of an action lie until they are saved. What a process that died has left there goes a day later.
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { privateTemporaryFolder } from '../../files/private-temporary-folder.ts';

/** Describes finished work that could not be saved: its folder stays. */
export const RECOVERY_FILE = 'recovery.json';

const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;

/** Answers what makes a folder of a name that nobody else uses. */
export function createWorkFolders(givenRoot?: string): (name: string) => string {
  let root: string | undefined;
  return (name) => {
    root ??= givenRoot ?? privateTemporaryFolder('Quillion-media-transform');
    return newWorkFolder(root, '', name);
  };
}

/** Among others of the same prefix, all named by 32 hexadecimal digits. */
export function newWorkFolder(root: string, prefix: string, name: string): string {
  const folder = join(root, prefix + name);
  mkdirSync(folder, { recursive: true });
  for (const other of readdirSync(root)) {
    if (other.startsWith(prefix) && /^[0-9a-f]{32}$/.test(other.slice(prefix.length)))
      removeAbandoned(join(root, other));
  }
  return folder;
}

function removeAbandoned(folder: string): void {
  try {
    const isAbandoned = Date.now() - statSync(folder).mtimeMs > ABANDONED_AFTER_MS;
    if (isAbandoned && !existsSync(join(folder, RECOVERY_FILE))) rmSync(folder, { recursive: true });
  } catch {
    // Another process has removed it, or holds it open: it is no matter of the action that begins.
  }
}
