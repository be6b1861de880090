// The values that an audio node or request carries for the controls of its model.
import { isFiniteNumber, isObject } from '../../contracts/json-values.ts';

const MAX_CONTROLS = 16;
const MAX_TEXT_LENGTH = 4096;
const CONTROL_KEY = /^[a-z][a-zA-Z0-9_]{0,47}$/;
const RESERVED_KEYS = new Set(['constructor', 'prototype']);
// Tabs and line breaks belong to a text; no other control character does.
// biome-ignore lint/suspicious/noControlCharactersInRegex: refusing them is its purpose
const FORBIDDEN_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

/** Looks at the shape alone; whether a model offers these controls is not its question. */
export function audioControlValuesWellFormed(values: unknown): boolean {
  if (values === undefined) return true;
  if (!isObject(values)) return false;
  const entries = Object.entries(values);
  return (
    entries.length <= MAX_CONTROLS &&
    entries.every(([key, value]) => CONTROL_KEY.test(key) && !RESERVED_KEYS.has(key) && isControlValue(value))
  );
}

function isControlValue(value: unknown): boolean {
  if (typeof value === 'string') return value.length <= MAX_TEXT_LENGTH && !FORBIDDEN_CHARACTERS.test(value);
  return typeof value === 'boolean' || isFiniteNumber(value);
}
