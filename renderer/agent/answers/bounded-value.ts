// What a model gets to see of a value of any size and depth: never more than it can use, never a secret, and it is always told that
// there was more.
import {
  isBoolean,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';
import { redactReceiptSecrets } from './receipt-secrets.ts';

export const MAX_DEPTH = 8;
export const MAX_ITEMS = 200;
export const MAX_TEXT = 8000;
/** Of a whole result, in characters. */
export const MAX_RESULT = 10_000;

const SEARCHED_DEPTH = 4;
/** They hold keys, whatever these look like. */
const SECRET_KEYS =
  /^(?:api[_-]?key|(?:access|refresh|auth|bearer)[_-]?token|authorization|cookie|set-cookie|password|passphrase|(?:client[_-]?)?secret|private[_-]?key)$/i;
/** Pictures and files as text: nobody reads them. */
const BINARY_KEYS =
  /^(?:(?:data|image|audio|video|file)?base64|b64_json|data[_-]?url|(?:array)?buffer|bytes)$/i;
const PATHS = /[A-Za-z]:\\[^\s"']*|(?<![\w/])\/(?:Users|home|mnt)\/[^\s"']*/g;

export const isShownKey = (key: string, value: unknown): boolean =>
  !SECRET_KEYS.test(key) && !(BINARY_KEYS.test(key) && !isFiniteNumber(value));

const isImageBlock = (value: unknown): boolean =>
  isObject(value) && (value.type === 'inputImage' || value.type === 'image' || value.type === 'image_url');

export function boundedReceiptValue(
  value: unknown,
  depth = 0,
  keepPaths = false,
  dropImageBlocks = false,
): unknown {
  if (depth > MAX_DEPTH) return '[truncated:depth]';
  if (isText(value)) {
    const redacted = redactReceiptSecrets(value);
    const shown = keepPaths ? redacted : redacted.replaceAll(PATHS, '[path]');
    return shown.length > MAX_TEXT ? `${shown.slice(0, MAX_TEXT)}…[truncated]` : shown;
  }
  if (value === null || isFiniteNumber(value) || isBoolean(value)) return value;
  const inner = (each: unknown) => boundedReceiptValue(each, depth + 1, keepPaths, dropImageBlocks);
  if (Array.isArray(value)) {
    const kept = value.slice(0, MAX_ITEMS).filter((each) => !(dropImageBlocks && isImageBlock(each)));
    return [...kept.map(inner), ...(value.length > MAX_ITEMS ? ['[truncated:array]'] : [])];
  }
  if (!isObject(value)) return String(value);
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key, each]) => key !== 'contentItems' && each !== undefined && isShownKey(key, each))
      .map(([key, each]) => [key, inner(each)]),
  );
}

/** What a connected tool has answered in a form of its own. */
export function findStructuredContent(value: unknown, depth = 0): unknown {
  if (depth > SEARCHED_DEPTH || value === null || typeof value !== 'object') return undefined;
  if (Object.hasOwn(value, 'structuredContent')) return (value as JsonObject).structuredContent;
  for (const [key, each] of Object.entries(value).slice(0, MAX_ITEMS)) {
    const found = key === 'contentItems' ? undefined : findStructuredContent(each, depth + 1);
    if (found !== undefined) return found;
  }
  return undefined;
}

/** Whole where it fits; else its beginning, which says so. */
export function withinBudget(shown: unknown, more: JsonObject = {}): string {
  // A list, or a single word, is a result, too.
  const text = JSON.stringify(isObject(shown) ? { ...shown, ...more } : shown);
  if (text.length <= MAX_RESULT) return text;
  const preview = `${text.slice(0, MAX_RESULT - 150)}…[truncated]`;
  return JSON.stringify({ truncated: true, preview, ...more });
}
