// A changed registry of model products as the smallest write that brings it about.

import { failure } from '../../../../config/contracts/failure.ts';
import { clone, equalJson, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { MODEL_PRODUCT_RECORD_PATCH_LIMIT } from '../../../../config/contracts/models/model-product.ts';
import { COLLECTIONS, type Collection } from '../../../../config/contracts/models/registry/check.ts';
import {
  type ModelRecordPatch,
  modelProductRecordFieldPatches,
} from '../../../../config/contracts/models/registry/record-patches.ts';
import { validateModelProductConfiguration } from '../../../../config/contracts/models/registry/registry-check.ts';
import type {
  ModelProductConfigureRequest,
  ModelProductRegistrySnapshot,
} from '../../../../config/contracts/models/registry/registry-snapshot.ts';

export type ProductSnapshot = ModelProductRegistrySnapshot;

type StoredRecord = JsonObject & { readonly id: string };
type Records = Partial<Record<Collection, StoredRecord[]>> & JsonObject;

/**
 * The wanted registry is the whole configuration, while the owner stores overrides to it. The
 * answer is either a list of field patches or the complete overrides, and both carry the revision
 * and digest they were worked out from.
 */
export function productConfigurationWrite(
  next: unknown,
  { configuration, overrides: stored, revision, sourceDigest }: ProductSnapshot,
): ModelProductConfigureRequest {
  if (!configuration || revision === undefined || !sourceDigest) {
    throw failure('MODEL_PRODUCT_CONFIG_INVALID');
  }
  const baseline = { expectedRevision: revision, expectedDigest: sourceDigest };
  const wanted = validateModelProductConfiguration(next, { fragment: true }) as unknown as Records;
  const current = configuration as unknown as Records;
  // The whole form grows from the stored overrides, so records that were neither changed nor
  // overridden before stay out of it.
  const overrides = clone(stored ?? {}) as unknown as Records;
  const patches: ModelRecordPatch[] = [];
  let isReplaced = false;

  if (!equalJson(wanted.disabledProductIds, current.disabledProductIds)) {
    // Patches describe fields of records, so a change outside the records forces the whole form.
    isReplaced = true;
    if (wanted.disabledProductIds === undefined) delete overrides.disabledProductIds;
    else overrides.disabledProductIds = wanted.disabledProductIds;
  }
  if (wanted.bundledFragments !== undefined) {
    isReplaced = true;
    overrides.bundledFragments = wanted.bundledFragments;
  }
  for (const collection of COLLECTIONS) {
    const before = current[collection] ?? [];
    const after = wanted[collection] ?? [];
    // Records that come, go or change places need the whole form.
    isReplaced ||= !equalJson(before.map(idOf), after.map(idOf));
    // Records overridden earlier are kept even when unchanged now; the whole form would lose them
    // otherwise.
    const owned = new Set(overrides[collection]?.map(idOf));
    // The filter also collects the patches on its way, so it has to visit each record exactly
    // once.
    const own = after.filter((record) => {
      const known = before.find(({ id }) => id === record.id);
      const changes = known ? modelProductRecordFieldPatches(collection, known, record) : [];
      patches.push(...changes);
      return !known || changes.length > 0 || owned.has(record.id);
    });
    // An emptied collection is still written if it was stored before, or its last record couldn't
    // be removed.
    if (own.length > 0 || overrides[collection]) overrides[collection] = own;
  }
  // Patches up to the limit go out as such, one more switches to the whole form, and so does
  // having none.
  const isSmall = patches.length > 0 && patches.length <= MODEL_PRODUCT_RECORD_PATCH_LIMIT;
  return isReplaced || !isSmall
    ? { ...baseline, configuration: overrides }
    : { ...baseline, recordPatches: patches };
}

const idOf = ({ id }: StoredRecord) => id;
