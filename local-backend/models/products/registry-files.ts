// The files that the registry of model products is made of: small, plain, and told apart by their stamps.
import { lstatSync, readFileSync } from 'node:fs';

export const MAX_CONFIGURATION_BYTES = 8 * 1024 * 1024;

/** Of a file that isn't there. */
export const ABSENT = 'absent';

/** Another text whenever the file was written, replaced or removed. No link is followed. */
export function fileStamp(path: string): string {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return found ? [found.ino, found.size, found.mtimeNs, found.ctimeNs].join(':') : ABSENT;
}

/** Fails with the code for what is no regular file, or too large; with the system's own error for what isn't there. */
export function requirePlainFile(path: string, code: string): void {
  const found = lstatSync(path);
  if (!found.isFile() || found.size > MAX_CONFIGURATION_BYTES) throw new Error(code);
}

/** The text, or nothing where there is no file. */
export function readOptionalText(path: string, code: string): string | undefined {
  if (fileStamp(path) === ABSENT) return undefined;
  requirePlainFile(path, code);
  return readFileSync(path, 'utf8');
}
