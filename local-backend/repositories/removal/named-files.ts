// Which file a stored text names, if any.
import { isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Of a "file:" address or an absolute path. */
export function namedFile(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  if (!/^file:/i.test(value)) return isAbsolute(value) ? resolve(value) : undefined;
  try {
    return resolve(fileURLToPath(value));
  } catch {
    return undefined;
  }
}
