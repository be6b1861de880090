// A folder of a fixed name in the system's temporary one, where others may have been first: on Linux every user of the
// machine writes there.
import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorCode } from './error-code.ts';

const NAME_TAKEN: ReadonlySet<unknown> = new Set(['EEXIST', 'ENOENT']);

/** Exists afterwards, for this user alone. When the name is taken by somebody else, the user's id is added to it. */
export function privateTemporaryFolder(name: string, parent = tmpdir()): string {
  const user = process.getuid?.();
  for (const candidate of user === undefined ? [name] : [name, `${name}-${user}`]) {
    const folder = join(parent, candidate);
    if (isMade(folder) && (user === undefined || belongsTo(folder, user))) return folder;
  }
  throw new Error('temporary_folder_unavailable');
}

/** A file may stand there, or a link to nowhere. */
function isMade(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return true;
  } catch (error) {
    if (NAME_TAKEN.has(errorCode(error))) return false;
    throw error;
  }
}

/** What others could write in is closed to them. */
function belongsTo(folder: string, user: number): boolean {
  const found = lstatSync(folder);
  if (!found.isDirectory() || found.uid !== user) return false;
  if ((found.mode & 0o077) !== 0) chmodSync(folder, 0o700);
  return true;
}
