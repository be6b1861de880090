// The check of the whole registry, or of a part of it. Its order counts: the first rule that fails is the answer.

import { isObject, type JsonObject, listOf } from '../../json-values.ts';
import type { ModelProductConfiguration, ModelProductFragment } from '../model-product.ts';
import { requireArtifact } from './artifacts.ts';
import { requireCapabilityProfile } from './capability-profiles.ts';
import {
  COLLECTIONS,
  ensureRegistry,
  type RegistryCheck,
  type RegistryRecords,
  registryCheck,
  requireRecords,
  settledRecords,
} from './check.ts';
import { requireComponentSet } from './component-sets.ts';
import { requireExecutionProfile } from './execution-profiles.ts';
import { requireAlias, requireLora, requireProducts } from './products.ts';
import { isDistinctList } from './record-values.ts';

const TOP_LEVEL: readonly string[] = [
  'schemaVersion',
  'revision',
  'bundledFragments',
  'disabledProductIds',
  ...COLLECTIONS,
];

/** Answers the very value, or throws with the field of the first rule that fails. */
export function validateModelProductConfiguration(
  value: unknown,
  options?: { readonly fragment?: false },
): ModelProductConfiguration;
export function validateModelProductConfiguration(
  value: unknown,
  options: { readonly fragment: boolean },
): ModelProductFragment;
export function validateModelProductConfiguration(
  value: unknown,
  { fragment = false }: { readonly fragment?: boolean } = {},
): ModelProductFragment {
  if (!isKnownValid(value, fragment)) requireRegistry(value, fragment);
  return value as ModelProductFragment;
}

// Documents that nobody can change any more need no second check, which matters where a page asks on every keystroke.
const validDocuments = new WeakMap<object, 'whole' | 'fragment'>();

/** Checks a document and closes it with its records for good: from now on it is known to be valid. */
export function settledConfiguration(value: unknown): ModelProductConfiguration;
export function settledConfiguration(value: unknown, options: { fragment: boolean }): ModelProductFragment;
export function settledConfiguration(value: unknown, { fragment = false } = {}): ModelProductFragment {
  if (!isKnownValid(value, fragment)) {
    // What lies deeper is read-only by its type: to freeze all of it takes longer than the whole check.
    for (const records of Object.values(requireRegistry(value, fragment))) {
      for (const record of records) settledRecords.add(Object.freeze(record));
      Object.freeze(records);
    }
    validDocuments.set(Object.freeze(value as object), fragment ? 'fragment' : 'whole');
  }
  return value as ModelProductFragment;
}

/** Whether the document was checked and closed. */
export const isSettled = (value: object): boolean => validDocuments.has(value);

function isKnownValid(value: unknown, fragment: boolean): boolean {
  const known = isObject(value) ? validDocuments.get(value) : undefined;
  return known === 'whole' || (known === 'fragment' && fragment);
}

function requireRegistry(value: unknown, isFragment: boolean): RegistryRecords {
  ensureRegistry(
    isObject(value) &&
      value.schemaVersion === 2 &&
      Number.isSafeInteger(value.revision) &&
      Number(value.revision) >= 0,
    'schemaVersion/revision',
  );
  for (const key of Object.keys(value)) ensureRegistry(TOP_LEVEL.includes(key), `configuration.${key}`);
  const records = recordsOf(value, isFragment);
  const check: RegistryCheck = registryCheck(records, isFragment);
  for (const artifact of records.artifacts) requireArtifact(artifact, check);
  for (const profile of records.capabilityProfiles) requireCapabilityProfile(profile, check);
  for (const set of records.componentSets) requireComponentSet(set, check);
  for (const profile of records.executionProfiles) requireExecutionProfile(profile, check);
  for (const lora of records.loras) requireLora(lora, check);
  requireProducts(records.products, check);
  for (const alias of records.aliases) requireAlias(alias, check);
  const disabled = value.disabledProductIds ?? [];
  ensureRegistry(isDistinctList(disabled), 'disabledProductIds');
  for (const id of listOf(disabled)) check.ensureReference('products', id, 'disabledProductId');
  return records;
}

function recordsOf(value: JsonObject, isFragment: boolean): RegistryRecords {
  const lists = COLLECTIONS.map((collection) => {
    const list = value[collection] === undefined && isFragment ? [] : value[collection];
    requireRecords(list, collection);
    return [collection, list];
  });
  return Object.fromEntries(lists) as RegistryRecords;
}
