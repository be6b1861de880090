// The values that every record of the registry is made of.
import { isObject, type JsonObject } from '../../json-values.ts';
import * as s from '../../schema.ts';

/** Names that every object has are left out. */
const ID = /^(?!prototype$|constructor$)[A-Za-z0-9][A-Za-z0-9._:/-]{0,239}$/;

export const isRecordId = (value: unknown): value is string => typeof value === 'string' && ID.test(value);

export const RECORD_ID = s.where(s.text, isRecordId);

/** Objects that each have an id of their own. */
export function areRecords(
  list: readonly unknown[],
): list is readonly (JsonObject & { readonly id: string })[] {
  const ids = new Set<unknown>();
  for (const record of list) {
    if (!isObject(record) || !isRecordId(record.id) || ids.has(record.id)) return false;
    ids.add(record.id);
  }
  return true;
}

export const isDistinctList = (value: unknown): value is readonly unknown[] =>
  Array.isArray(value) && new Set(value).size === value.length;

/** A path that stays below its folder, with either kind of slash. */
export function isPathBelow(value: unknown): value is string {
  if (typeof value !== 'string' || /^(?:[\\/]|[A-Za-z]:)/.test(value) || value.includes('\0')) return false;
  return value.split(/[\\/]/).every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}
