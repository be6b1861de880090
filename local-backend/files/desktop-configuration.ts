// The application's own settings file, which the host, the server and the user's text editor all write.
import { createHash, randomUUID } from 'node:crypto';
import {
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { isObject, isPositiveWhole, type JsonObject } from '../../config/contracts/json-values.ts';
import { isProcessAlive } from '../processes/process-alive.ts';
import { renameSyncWithSharingRetry } from './atomic-file.ts';
import { errorCode } from './error-code.ts';

export const DESKTOP_CONFIGURATION_FILE = 'desktop-preferences.json';
const STALE_LOCK_MS = 30_000;

export interface StoredConfiguration {
  value: JsonObject;
  /** Null when there is no file. */
  version: string | null;
}

/** Of a text as it is, of anything else as JSON. */
export function digest(value: unknown): string {
  return createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex');
}

export function readDesktopConfiguration(file: string): StoredConfiguration {
  try {
    const text = readFileSync(file, 'utf8').replace(/^\uFEFF/, '');
    const value: unknown = JSON.parse(text);
    if (!isObject(value)) throw new TypeError('not a JSON object');
    return { value, version: digest(text) };
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return { value: {}, version: null };
    throw failure('DESKTOP_CONFIGURATION_INVALID', {}, { cause });
  }
}

/**
 * Replaces the file by what `update` makes of its content, and answers that. Nothing, or the very object it was given,
 * means no change. A call that meets another writer fails at once, and its caller tries again.
 */
export function updateDesktopConfiguration(
  file: string,
  update: (current: JsonObject) => JsonObject | undefined,
): JsonObject {
  const lock = `${file}.lock`;
  const temporary = `${file}.${randomUUID()}.tmp`;
  mkdirSync(dirname(file), { recursive: true });
  const held = takeLock(lock);
  try {
    writeSync(held, String(process.pid));
    const { value, version } = readDesktopConfiguration(file);
    const next = update(value);
    if (next === undefined || next === value) return value;
    writeFileSync(temporary, `${JSON.stringify(next, null, 2)}\n`, { flag: 'wx', mode: 0o600, flush: true });
    // A text editor knows nothing of the lock.
    if (readDesktopConfiguration(file).version !== version) throw changed();
    renameSyncWithSharingRetry(temporary, file);
    return next;
  } finally {
    rmSync(temporary, { force: true });
    closeSync(held);
    rmSync(lock, { force: true });
  }
}

function takeLock(lock: string): number {
  try {
    return openSync(lock, 'wx', 0o600);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    removeStaleLock(lock);
    throw changed();
  }
}

function removeStaleLock(lock: string): void {
  try {
    if (Date.now() - statSync(lock).mtimeMs <= STALE_LOCK_MS) return;
    const owner = Number(readFileSync(lock, 'utf8'));
    if (isPositiveWhole(owner) && isProcessAlive(owner)) return;
    rmSync(lock);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

const changed = (): Error => failure('DESKTOP_CONFIGURATION_CHANGED');
