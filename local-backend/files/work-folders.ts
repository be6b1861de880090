// Where the files of an action lie until they are saved. What a process that died has left there goes a day later.
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { removeAbandonedFolder } from './abandoned-folder.ts';
import { privateTemporaryFolder } from './private-temporary-folder.ts';

/** Describes finished work that could not be saved: its folder stays. */
export const RECOVERY_FILE = 'recovery.json';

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
      removeAbandonedFolder(join(root, other), RECOVERY_FILE);
  }
  return folder;
}
