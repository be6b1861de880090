// Changes of single fields of the registry's records. A list of them is applied whole or not at all.

import { clone, equalJson, hasOnly, isObject, isTextUpTo, type JsonObject } from '../../json-values.ts';
import { isUnsafeName } from '../../values/plain-json.ts';
import { MODEL_PRODUCT_RECORD_PATCH_LIMIT, type ModelProductFragment } from '../model-product.ts';
import { COLLECTIONS, type Collection, ensureRegistry } from './check.ts';
import { isRecordId } from './record-values.ts';
import { validateModelProductConfiguration } from './registry-check.ts';

export type ModelRecordPatch = {
  readonly collection: Collection;
  readonly recordId: string;
  /** A JSON pointer into the record. */
  readonly path: string;
} & (
  | { readonly op: 'set'; readonly value: unknown }
  | { readonly op: 'remove' }
  /** Takes the shipped value back. */
  | { readonly op: 'copy-bundled' }
);

type StoredRecord = JsonObject & { readonly id: string };

const OPERATIONS: readonly unknown[] = ['set', 'remove', 'copy-bundled'];
const MAX_PATH_LENGTH = 1024;

/** What makes the edited record of the stored one. */
export function modelProductRecordFieldPatches(
  collection: Collection,
  stored: StoredRecord,
  edited: JsonObject,
): ModelRecordPatch[] {
  // Only the top level is compared, so a change deep inside `modes` becomes one patch that sets
  // the whole of `modes`. The id is left out below, because a patch may not touch it.
  const keys = [...new Set([...Object.keys(stored), ...Object.keys(edited)])];
  const isSame = (key: string) =>
    Object.hasOwn(stored, key) && Object.hasOwn(edited, key) && equalJson(stored[key], edited[key]);
  return keys
    .filter((key) => key !== 'id' && !isSame(key))
    .map((key) => {
      // The tilde has to be escaped first, or the one in a new `~1` would be escaped again. The
      // key `a/b~c` becomes `/a~1b~0c`.
      const path = `/${key.replaceAll('~', '~0').replaceAll('/', '~1')}`;
      const field = { collection, recordId: stored.id, path };
      return Object.hasOwn(edited, key)
        ? { ...field, op: 'set', value: edited[key] }
        : { ...field, op: 'remove' };
    });
}

export function validateModelProductRecordPatches(patches: unknown): readonly ModelRecordPatch[] {
  ensureRegistry(
    Array.isArray(patches) && patches.length > 0 && patches.length <= MODEL_PRODUCT_RECORD_PATCH_LIMIT,
    'recordPatches',
  );
  for (const patch of patches as unknown[]) {
    ensureRegistry(
      hasOnly(patch, ['op', 'collection', 'recordId', 'path', 'value']) &&
        OPERATIONS.includes(patch.op) &&
        COLLECTIONS.some((name) => name === patch.collection) &&
        isRecordId(patch.recordId),
      'recordPatches.operation',
    );
    // Called only for the errors it throws; the segments are read again when the patch is applied.
    segmentsOf(patch.path);
    // A set needs a value other than undefined, while null is allowed. The other operations may
    // not even have the key.
    const hasValue = patch.op === 'set' ? patch.value !== undefined : !Object.hasOwn(patch, 'value');
    ensureRegistry(hasValue, 'recordPatches.value');
  }
  return patches as readonly ModelRecordPatch[];
}

/** The user's records with these changes. A shipped record becomes the user's own when it is first changed. */
export function applyModelProductRecordPatches(
  stored: unknown,
  shipped: unknown,
  given: unknown,
): ModelProductFragment {
  // The patches write into this copy, and a failing one throws before anything is returned.
  const changed = clone(validateModelProductConfiguration(stored, { fragment: true }));
  const base = validateModelProductConfiguration(shipped);
  const collections = changed as unknown as Record<Collection, StoredRecord[] | undefined>;
  // Each patch sees the result of those before it, so a list index counts from the state after
  // earlier removals.
  for (const patch of validateModelProductRecordPatches(given)) {
    const { collection, recordId } = patch;
    const original = (base[collection] as unknown as readonly StoredRecord[]).find(
      ({ id }) => id === recordId,
    );
    let record = collections[collection]?.find(({ id }) => id === recordId);
    if (!record) {
      // A record that neither the user nor the shipped registry has cannot be patched into being.
      ensureRegistry(original !== undefined, 'recordPatches.recordId');
      // Copied because the patch is written into the record, and the shipped one must keep its
      // values for a later copy-bundled.
      record = clone(original);
      collections[collection] = [...(collections[collection] ?? []), record];
    }
    applyPatch(record, original, patch);
  }
  // The records are checked once more only after the last patch, so a state between two patches
  // may break a rule that the next one mends.
  return validateModelProductConfiguration(changed, { fragment: true });
}

function applyPatch(record: StoredRecord, original: StoredRecord | undefined, patch: ModelRecordPatch): void {
  const segments = segmentsOf(patch.path);
  const key = segments.at(-1)!;
  // For `/modes/0/label` the walk ends at the first mode and the key is `label`. With a single
  // segment there is nothing to walk and the parent is the record itself.
  const parent = segments.slice(0, -1).reduce<unknown>(memberOf, record);
  ensureRegistry(isObject(parent) || Array.isArray(parent), 'recordPatches.parent');
  // The index must exist already: a list of three takes 0 to 2, so a set replaces an entry and
  // cannot append one.
  ensureRegistry(!Array.isArray(parent) || isIndexOf(parent, key), 'recordPatches.index');
  if (patch.op === 'remove') {
    ensureRegistry(Object.hasOwn(parent, key), 'recordPatches.missing');
    // Splicing closes the gap, where delete would leave a hole in the list.
    if (Array.isArray(parent)) parent.splice(Number(key), 1);
    else delete parent[key];
    return;
  }
  let { value } = patch as { value?: unknown };
  if (patch.op === 'copy-bundled') {
    ensureRegistry(original !== undefined, 'recordPatches.bundledRecord');
    // The same strict walk goes through the shipped record, so a path it does not have fails
    // instead of writing undefined.
    value = segments.reduce<unknown>(memberOf, original);
  }
  (parent as JsonObject)[key] = clone(value);
}

function memberOf(value: unknown, key: string): unknown {
  ensureRegistry(isObject(value) || Array.isArray(value), 'recordPatches.parent');
  ensureRegistry(!Array.isArray(value) || isIndexOf(value, key), 'recordPatches.index');
  ensureRegistry(Object.hasOwn(value, key), 'recordPatches.missing');
  return (value as JsonObject)[key];
}

/**
 * Accepts `0` and `12` but not `01` or `-1`, so each entry has a single spelling.
 */
const isIndexOf = (list: readonly unknown[], key: string): boolean =>
  /^(?:0|[1-9]\d*)$/.test(key) && Number(key) < list.length;

/**
 * A malformed pointer is turned into one empty segment, which makes it fail under the same field
 * as an empty or unsafe name. Unescaping goes the other way round from escaping: `~01` has to
 * become `~1`, and replacing `~0` first would make it a slash. Only a first segment `id` is
 * refused by name; an id deeper down, as in `/controls/0/id`, is not the record's own.
 */
function segmentsOf(path: unknown): string[] {
  const isPointer = isTextUpTo(path, MAX_PATH_LENGTH) && path.startsWith('/') && !/~(?![01])/.test(path);
  const segments = isPointer
    ? path
        .slice(1)
        .split('/')
        .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'))
    : [''];
  const isSafe = segments.every((segment) => segment !== '' && !isUnsafeName(segment));
  ensureRegistry(isSafe && segments[0] !== 'id', 'recordPatches.path');
  return segments;
}
