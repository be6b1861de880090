// The shipped registry with the user's changes on top. The user's record takes the place of the shipped one as a whole.
import { clone } from '../json-values.ts';
import {
  COLLECTIONS,
  type ModelProductConfiguration,
  type ModelProductFragment,
  unchangedModelProducts,
} from './model-product.ts';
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

export interface ModelSelectionMigration<Selection> {
  readonly status: 'current' | 'migrated' | 'selection-required';
  readonly selection: Selection;
}

interface StoredSelection {
  readonly productId?: string;
  readonly modelId?: string;
  readonly primaryArtifactId?: string;
}

/** Which product a selection means that was stored under an older id. Where two could be meant, a person chooses. */
export function migrateModelProductSelection<Selection extends StoredSelection>(
  configuration: unknown,
  stored: Selection,
): ModelSelectionMigration<Selection> {
  const { products, aliases } = validateModelProductConfiguration(configuration);
  const selection = clone(stored);
  const id = selection.productId || selection.modelId;
  const artifactId = selection.primaryArtifactId || undefined;
  const product = products.find((each) => each.id === id);
  if (product) {
    const isSame = artifactId === undefined || artifactId === product.primaryArtifactId;
    return { status: isSame ? 'current' : 'selection-required', selection };
  }
  const candidates = aliases.filter(
    (alias) => alias.id === id && (artifactId === undefined || alias.primaryArtifactId === artifactId),
  );
  const successor = products.find((each) => each.id === candidates[0]?.productId);
  if (candidates.length !== 1 || !successor) return { status: 'selection-required', selection };
  const { id: productId, primaryArtifactId } = successor;
  return { status: 'migrated', selection: { ...selection, productId, primaryArtifactId } };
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
