// Makes details fit to be stored: short, shallow, and without anything that opens a door.
import { withoutSecretTexts } from '../../../config/contracts/values/secret-texts.ts';

const SECRET_KEY = /authorization|token|password|secret|credential|api[-_]?key/i;
const MAX_DEPTH = 6;

export function safeText(value: unknown): string {
  // Secrets are replaced before the cut to 800 characters; the other way round, one that straddles
  // the limit could leave a fragment that is no longer recognised.
  return withoutSecretTexts(String(value), '[redacted]')
    .replace(/[\r\n\t]+/g, ' ')
    .slice(0, 800);
}

export function sanitize(value: unknown, depth = 0): unknown {
  // Tested before the type, so even a number at depth 6 is replaced. This also ends the walk
  // through an object that contains itself.
  if (depth >= MAX_DEPTH) return '[depth-limited]';
  if (value === null || value === undefined || typeof value === 'number' || typeof value === 'boolean') {
    return value;
  }
  if (Array.isArray(value)) return value.slice(0, 50).map((item) => sanitize(item, depth + 1));
  if (typeof value !== 'object') return safeText(value);
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, 80)
      .map(([key, entry]) => [key, SECRET_KEY.test(key) ? '[redacted]' : sanitize(entry, depth + 1)]),
  );
}
