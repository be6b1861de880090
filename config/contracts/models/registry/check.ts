// What the checks of all collections share: the first rule that fails is told by its field.
import { failure } from '../../failure.ts';
import type { JsonObject } from '../../json-values.ts';
import { areRecords, isRecordId } from './record-values.ts';

/** Merging, patching and checking go through the collections in this order. */
export const COLLECTIONS = Object.freeze([
  'artifacts',
  'capabilityProfiles',
  'componentSets',
  'executionProfiles',
  'loras',
  'products',
  'aliases',
] as const);
export type Collection = (typeof COLLECTIONS)[number];

export type RegistryRecord = JsonObject & { readonly id: string };
export type RegistryRecords = Readonly<Record<Collection, readonly RegistryRecord[]>>;

/**
 * Records of checked documents that nobody can change any more. In another document only what they name is asked anew: each
 * change of the user makes a registry of mostly the same records.
 */
export const settledRecords = new WeakSet<RegistryRecord>();

export interface RegistryCheck {
  /** Of a part of the registry, whose records may name others that lie elsewhere. */
  readonly isFragment: boolean;
  ensure(holds: boolean, field: string): asserts holds;
  /** A rule that joins records: a fragment has not all of them. */
  ensureJoined(holds: () => boolean, field: string): void;
  ensureReference(collection: Collection, id: unknown, field: string): asserts id is string;
  ensureRecords(value: unknown, field: string): asserts value is readonly RegistryRecord[];
  find(collection: Collection, id: unknown): RegistryRecord | undefined;
}

export function registryFailure(field: string): Error {
  return failure('MODEL_PRODUCT_CONFIGURATION_INVALID', { field });
}

export function ensureRegistry(holds: boolean, field: string): asserts holds {
  if (!holds) throw registryFailure(field);
}

export function requireRecords(value: unknown, field: string): asserts value is readonly RegistryRecord[] {
  ensureRegistry(Array.isArray(value), field);
  ensureRegistry(areRecords(value), `${field}.id`);
}

export function registryCheck(records: RegistryRecords, isFragment: boolean): RegistryCheck {
  const indexes = Object.fromEntries(
    Object.entries(records).map(([name, list]) => [name, new Map(list.map((record) => [record.id, record]))]),
  ) as Record<Collection, Map<unknown, RegistryRecord>>;
  const find: RegistryCheck['find'] = (collection, id) => indexes[collection].get(id);
  return {
    isFragment,
    find,
    ensure: ensureRegistry,
    ensureJoined(holds, field) {
      ensureRegistry(isFragment || holds(), field);
    },
    ensureReference(collection, id, field) {
      ensureRegistry(isRecordId(id) && (isFragment || find(collection, id) !== undefined), field);
    },
    ensureRecords: requireRecords,
  };
}
