// Folders inside one that must be there already: whoever deleted a project meanwhile doesn't get an empty one back.
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from './error-code.ts';

/** Makes what is missing below the parent, and never the parent. */
export async function makeFolderIn(parent: string, ...names: readonly string[]): Promise<string> {
  let folder = parent;
  for (const name of names) {
    folder = join(folder, name);
    await mkdir(folder).catch((error) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
  }
  return folder;
}
