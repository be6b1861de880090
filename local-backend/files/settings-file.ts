// Settings that may hold a secret, each file one JSON object. A file that was cut off counts as missing, or nobody could
// get back to his settings; what is left of it stays beside the next one.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isObject, type JsonObject, parsedJson } from '../../config/contracts/json-values.ts';
import { keepDamaged, replacePrivateFileSync } from './atomic-file.ts';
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

/** Before such a file is replaced or removed. */
export function keepDamagedSettings(path: string): void {
  if (!readSettingsFile(path)) keepDamaged(path);
}
