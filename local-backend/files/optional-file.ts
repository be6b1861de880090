// Files and folders that need not be there. Only their absence is no error: one that can't be read is told.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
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

/** What lies in a folder; with `recursive` also below it, each by its path from there. Links may lead back: none is followed. */
export function optionalNames(folder: string, { recursive = false } = {}): string[] {
  try {
    if (!recursive) return readdirSync(folder);
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
      const below = entry.isDirectory() ? optionalNames(join(folder, entry.name), { recursive }) : [];
      return [entry.name, ...below.map((name) => join(entry.name, name))];
    });
  } catch (error) {
    return unlessMissing(error) ?? [];
  }
}
