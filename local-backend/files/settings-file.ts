// Settings that may hold a secret, each file one JSON object. A file that was cut off counts as missing, or nobody could
// get back to his settings; what is left of it stays beside the next one.
import { copyFileSync, linkSync, mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { isObject, type JsonObject, parsedJson } from '../../config/contracts/json-values.ts';
import {
  discardFile,
  keepDamaged,
  renameSyncWithSharingRetry,
  replacePrivateFileSync,
} from './atomic-file.ts';
import { errorCode } from './error-code.ts';
import { optionalBytes } from './optional-file.ts';

/** Nothing without a readable object; a file that the system refuses to read is told, since it may be whole. */
export function readSettingsFile(path: string): JsonObject | undefined {
  const text = optionalBytes(path)?.toString('utf8') ?? '';
  const value = parsedJson(text.replace(/^\uFEFF/, ''));
  return isObject(value) ? value : undefined;
}

export function writeSettingsFile(path: string, value: JsonObject): void {
  mkdirSync(dirname(path), { recursive: true });
  keepDamagedSettings(path);
  replacePrivateFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}

/** Changes several files as one: when any of it fails, all of them are as they were. */
export function changeTogether<Answer>(files: readonly string[], change: () => Answer): Answer {
  const kept = new Map<string, string | undefined>();
  try {
    for (const path of files) kept.set(path, keptAside(path));
    return change();
  } catch (error) {
    for (const [path, aside] of kept) {
      if (aside) renameSyncWithSharingRetry(aside, path);
      else rmSync(path, { force: true });
    }
    throw error;
  } finally {
    for (const aside of kept.values()) if (aside) discardFile(aside);
  }
}

/** A second name of the file, which needs no room; nothing where there is no file. */
function keptAside(path: string): string | undefined {
  const aside = `${path}.before`;
  // A power cut may have left one.
  discardFile(aside);
  try {
    linkSync(path, aside);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    // Not every disk has links.
    copyFileSync(path, aside);
  }
  return aside;
}

/** Before such a file is replaced or removed. */
export function keepDamagedSettings(path: string): void {
  if (!readSettingsFile(path)) keepDamaged(path);
}
