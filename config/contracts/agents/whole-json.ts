// Replies that are JSON and nothing else. Prose around it makes a reply prose.
import { isObject, type JsonObject, parsedJson } from '../json-values.ts';

const FENCE = '```';
const COMMAND = /^(?:(?:请\s*)?(?:执行|应用)\s*|(?:please\s+)?(?:execute|apply)\s+)(\S[\s\S]*?)[。.!！]?$/i;

/** Also within one fence. */
export function parseWholeJsonValue(text: string): unknown {
  const trimmed = text.trim();
  const isFenced = trimmed.length >= 2 * FENCE.length && trimmed.startsWith(FENCE) && trimmed.endsWith(FENCE);
  const content = isFenced ? trimmed.slice(FENCE.length, -FENCE.length).replace(/^json/i, '') : trimmed;
  return parsedJson(content.trim()) ?? null;
}

export function parseWholeJsonObject(text: string): JsonObject | null {
  const value = parseWholeJsonValue(text);
  return isObject(value) ? value : null;
}

/** Also after the word that tells to carry it out. */
export function parseOperationJsonValue(text: string): unknown {
  const value = parseWholeJsonValue(text);
  if (value !== null) return value;
  const payload = COMMAND.exec(text.trim())?.[1];
  return payload === undefined ? null : parseWholeJsonValue(payload);
}
