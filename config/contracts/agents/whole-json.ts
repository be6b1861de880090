// Replies that are JSON and nothing else. Prose around it makes a reply prose.
import { isObject, type JsonObject, parsedJson } from '../json-values.ts';

const FENCED = /^```(?:json)?\s*([\s\S]*?)\s*```$/i;

export function parseWholeJsonValue(text: string): unknown {
  const trimmed = text.trim();
  return parsedJson(FENCED.exec(trimmed)?.[1] ?? trimmed) ?? null;
}

export function parseWholeJsonObject(text: string): JsonObject | null {
  const value = parseWholeJsonValue(text);
  return isObject(value) ? value : null;
}
