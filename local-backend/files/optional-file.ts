// Files that need not be there. Only their absence is no error: one that can't be read is told.
import { readFileSync } from 'node:fs';
import { errorCode } from './error-code.ts';

/** For `catch` behind a promise. */
export function unlessMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error;
}

export function optionalBytes(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    return unlessMissing(error);
  }
}
