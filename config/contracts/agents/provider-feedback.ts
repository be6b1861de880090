// How much of a tool's result a model gets to read. What is longer comes as a preview that says so.
import { isText } from '../json-values.ts';

const MAX_BYTES = 12 * 1024;
const INSTRUCTION =
  'This is an incomplete preview, not a complete tool result. Use a narrower read or pagination for the omitted data.';

const bytesOf = (text: string) => new TextEncoder().encode(text).length;

export function boundedProviderToolContent(value: unknown): string {
  const text = isText(value) ? value : JSON.stringify(value ?? null);
  const originalByteLength = bytesOf(text);
  if (originalByteLength <= MAX_BYTES) return text;
  const previewOf = (length: number) => {
    const preview = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');
    return JSON.stringify({ truncated: true, originalByteLength, preview, instruction: INSTRUCTION });
  };
  let [fits, tooLong] = [0, Math.min(text.length, MAX_BYTES) + 1];
  while (tooLong - fits > 1) {
    const middle = Math.floor((fits + tooLong) / 2);
    if (bytesOf(previewOf(middle)) <= MAX_BYTES) fits = middle;
    else tooLong = middle;
  }
  return previewOf(fits);
}
