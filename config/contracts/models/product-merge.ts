// The shipped registry with the user's changes on top. The user's record takes the place of the shipped one as a whole.

import { clone } from '../json-values.ts';
import {
  type ModelProductConfiguration,
  type ModelProductFragment,
  unchangedModelProducts,
} from './model-product.ts';
import { COLLECTIONS } from './registry/check.ts';
import {
  isSettled,
  settledConfiguration,
  validateModelProductConfiguration,
} from './registry/registry-check.ts';

interface IdentifiedRecord {
  readonly id: string;
}

/**
 * The registry in force, checked and closed: nobody can change it any more. Its text gives the digest that runs compare,
 * so the order of its keys and records counts.
 */
export function mergeModelProductConfigurations(
  shipped: unknown,
  overrides: unknown = unchangedModelProducts(),
): ModelProductConfiguration {
  const base = settledCopy(validateModelProductConfiguration(shipped));
  const own = settledCopy(validateModelProductConfiguration(overrides, { fragment: true }));
  const collections = COLLECTIONS.map((name) => [name, laidOver<IdentifiedRecord>(base[name], own[name])]);
  return settledConfiguration({
    schemaVersion: 2,
    revision: own.revision,
    disabledProductIds: own.disabledProductIds ?? base.disabledProductIds ?? [],
    ...Object.fromEntries(collections),
  });
}

/** What the user had, with a partial change in it. */
export function mergeModelProductOverrides(current: unknown, changes: unknown): ModelProductFragment {
  const before = validateModelProductConfiguration(current, { fragment: true });
  const after = validateModelProductConfiguration(changes, { fragment: true });
  const changed = COLLECTIONS.filter((name) => Object.hasOwn(after, name));
  const collections = changed.map((name) => [name, laidOver<IdentifiedRecord>(before[name], after[name])]);
  return clone({ ...before, ...after, ...Object.fromEntries(collections) });
}

/** Changed records keep their place, new ones follow. */
function laidOver<Entry extends IdentifiedRecord>(
  base: readonly Entry[] = [],
  changes: readonly Entry[] = [],
): Entry[] {
  const changed = new Map(changes.map((record) => [record.id, record]));
  const known = new Set(base.map(({ id }) => id));
  return [
    ...base.map((record) => changed.get(record.id) ?? record),
    ...changes.filter(({ id }) => !known.has(id)),
  ];
}

/** Shares the records of a closed document; those of any other are copied first. */
const settledCopy = <Document extends ModelProductFragment>(document: Document): Document =>
  isSettled(document) ? document : clone(document);
