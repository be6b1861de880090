// Names for the files that the host leaves in the user's documents.
import { closeSync, openSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../local-backend/files/error-code.ts';

/** The present moment as part of a file name. */
export const timeStamp = (): string => new Date().toISOString().replaceAll(/[:.]/g, '-');

/** An empty file that is nobody else's: the second one of a name gets a number. */
export async function claimFile(folder: string, stem: string, extension: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  for (let count = 1; ; count += 1) {
    const path = join(folder, `${stem}${count === 1 ? '' : `-${count}`}${extension}`);
    try {
      closeSync(openSync(path, 'wx'));
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/** What fails leaves no file behind. */
export async function writtenTo(path: string, write: (path: string) => Promise<unknown>): Promise<string> {
  try {
    await write(path);
    return path;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}
