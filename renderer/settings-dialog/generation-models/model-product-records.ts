// The records of one model product, as a person edits them: the product with all that it depends on, and no more.

import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { loraFits } from '../../../config/contracts/models/lora-choices.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import type { Collection } from '../../../config/contracts/models/registry/check.ts';
import {
  type ModelRecordPatch,
  modelProductRecordFieldPatches,
} from '../../../config/contracts/models/registry/record-patches.ts';
import {
  modelProductTemplateArtifactDependencies,
  modelProductTemplateBindings,
} from '../../../config/contracts/models/template-binding.ts';

/**
 * The id is what records are matched by, on editing as well as after saving.
 */
type StoredRecord = JsonObject & { readonly id: string };
/**
 * The keys are names of collections in the configuration, such as products or loras.
 */
export type ModelProductRecords = Readonly<Record<string, readonly StoredRecord[]>>;

/** Whole records, each in its collection. */
export function extractModelProductRecords(
  configuration: ModelProductConfiguration,
  productId: string,
): ModelProductRecords {
  const product = configuration.products.find(({ id }) => id === productId);
  // Only a missing product is an error. A profile, execution or component set that can't be found
  // just leaves its collection empty.
  if (!product) throw failure('model_product_gone');
  const profile = configuration.capabilityProfiles.find(({ id }) => id === product.capabilityProfileId);
  const execution = configuration.executionProfiles.find(({ id }) => id === product.executionProfileId);
  const parts = configuration.componentSets.filter(({ id }) => id === product.componentSetId);
  // The ids of loras used by default, by the product or by one of its modes. They are included
  // even if loraFits would not offer them for this target.
  const usual = new Set([
    ...product.defaultLoras,
    ...(profile?.modes ?? []).flatMap(({ defaultLoras = [] }) => defaultLoras),
  ]);
  const target = { productId, executionProfileId: product.executionProfileId };
  const loras = configuration.loras.filter((lora) => usual.has(lora.id) || loraFits(lora, target));
  // Gathers the ids of the files from four sources: template bindings, the primary artifact,
  // components with their alternatives, and the loras chosen above. The set keeps a file that
  // several of them share from being listed twice.
  const needed = new Set([
    ...(execution ? modelProductTemplateBindings(execution) : []).flatMap((binding) =>
      modelProductTemplateArtifactDependencies(binding).map(({ artifactId }) => artifactId),
    ),
    product.primaryArtifactId,
    ...parts.flatMap(({ components }) =>
      components.flatMap(({ artifactId, alternativeArtifactIds = [] }) => [
        artifactId,
        ...alternativeArtifactIds,
      ]),
    ),
    ...loras.map(({ artifactId }) => artifactId),
  ]);
  // These names must be those of the configuration, as pickSavedRecords looks the records up by
  // them after a save.
  const records = {
    products: [product],
    capabilityProfiles: profile ? [profile] : [],
    executionProfiles: execution ? [execution] : [],
    componentSets: parts,
    artifacts: configuration.artifacts.filter(({ id }) => needed.has(id)),
    loras,
  };
  return records as unknown as ModelProductRecords;
}

/** What has changed in them. Records are neither added nor dropped here. */
export function validateEditedModelProduct(stored: ModelProductRecords, edited: unknown): ModelRecordPatch[] {
  if (!isObject(edited)) throw failure('model_json_no_object');
  const names = Object.keys(stored);
  // An equal count with each stored name present means the same names, in whatever order. A
  // collection that is empty must stay in the text as well.
  const isSameShape =
    Object.keys(edited).length === names.length && names.every((name) => Object.hasOwn(edited, name));
  if (!isSameShape) throw failure('model_json_groups_changed');
  const pairs = names.flatMap((name) => {
    const own = stored[name]!;
    const given = edited[name];
    const records = Array.isArray(given) ? given.filter(isObject) : [];
    const ids = new Set(records.map(({ id }) => id));
    // The three counts catch different faults. With stored ids a and b, [a, null] has only one
    // object, [a, a] only one distinct id, and [a] is too short; [b, a] passes, as order doesn't
    // matter.
    const isWhole =
      Array.isArray(given) && [given.length, records.length, ids.size].every((count) => count === own.length);
    if (!isWhole || !own.every(({ id }) => ids.has(id))) throw failure('model_json_ids_changed');
    // Paired by id and not by position, so a record that was moved is still compared with its own
    // stored state. The search can't fail, as the ids were checked just above.
    return own.map((record) => ({ name, record, next: records.find(({ id }) => id === record.id)! }));
  });
  // nodeKind of a product is fixed here; other fields are left to the patches and the backend.
  if (pairs.some(({ name, record, next }) => name === 'products' && next.nodeKind !== record.nodeKind)) {
    throw failure('model_json_kind_changed');
  }
  // Yields patches per field over all collections. The editor takes an empty list to mean that
  // nothing changed, and sends no request.
  return pairs.flatMap(({ name, record, next }) =>
    modelProductRecordFieldPatches(name as Collection, record, next),
  );
}

/** The same records after they were saved. */
export function pickSavedRecords(
  configuration: ModelProductConfiguration,
  stored: ModelProductRecords,
): ModelProductRecords {
  const all = configuration as unknown as ModelProductRecords;
  // Keeps the collections and the order of the stored records, so the result has the shape that
  // the editor showed and can be compared with the edited text.
  return Object.fromEntries(
    Object.entries(stored).map(([name, records]) => [
      name,
      records.map(({ id }) => {
        const saved = all[name]?.find((record) => record.id === id);
        // A record that is missing after the save is an error, as skipping it would hide the loss.
        if (!saved) throw failure('model_json_record_lost');
        return saved;
      }),
    ]),
  );
}
