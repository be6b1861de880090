// Products, the LoRAs that fit them, and the former ids under which they are still found.
import { isNonBlank, isObject, listOf } from '../../json-values.ts';
import { requireControls } from '../model-controls.ts';
import { type RegistryCheck, type RegistryRecord, registryFailure } from './check.ts';
import { candidatesOf, hasAlternatives } from './component-sets.ts';
import { isRecordId } from './record-values.ts';

export function requireLora(lora: RegistryRecord, check: RegistryCheck): void {
  const { artifactId, compatibility } = lora;
  check.ensure(isNonBlank(lora.label), 'lora.label');
  check.ensureReference('artifacts', artifactId, 'lora.artifactId');
  // The lookup cannot miss here, because the reference was ensured one step earlier; the two must
  // stay in this order.
  check.ensureJoined(() => check.find('artifacts', artifactId)!.role === 'lora', 'lora.artifactRole');
  requireControls(lora.strengthControls, registryFailure);
  check.ensure(isObject(compatibility), 'lora.compatibility');
  const { productIds, executionProfileIds: profileIds } = compatibility;
  // Either list may be left out, but a value of another type is refused before the ids are read.
  check.ensure(productIds === undefined || Array.isArray(productIds), 'lora.compatibility.productIds');
  check.ensure(
    profileIds === undefined || Array.isArray(profileIds),
    'lora.compatibility.executionProfileIds',
  );
  for (const id of listOf(productIds)) check.ensureReference('products', id, 'lora.productId');
  for (const id of listOf(profileIds)) {
    check.ensureReference('executionProfiles', id, 'lora.executionProfileId');
  }
}

/**
 * Two stores live for one pass over the products: the primary artifacts already in use, and the
 * exchangeable weights of each component set. An artifact is noted only after its product has
 * passed, so a product does not clash with itself and the later of two equal ones is told.
 */
export function requireProducts(products: readonly RegistryRecord[], check: RegistryCheck): void {
  const taken = new Set<unknown>();
  const exchangeable = new Map<unknown, readonly unknown[]>();
  /** What may fill the parts of a set that have alternatives. */
  const exchangeableIn = (setId: unknown): readonly unknown[] => {
    // Products with the same set share one computed list. An empty list is truthy, so a set with
    // nothing to exchange is remembered as well.
    let candidates = exchangeable.get(setId);
    if (!candidates) {
      const { components } = check.find('componentSets', setId)!;
      candidates = listOf(components).filter(hasAlternatives).flatMap(candidatesOf);
      exchangeable.set(setId, candidates);
    }
    return candidates;
  };
  for (const product of products) {
    requireProduct(product, taken, exchangeableIn, check);
    taken.add(product.primaryArtifactId);
  }
}

function requireProduct(
  product: RegistryRecord,
  taken: ReadonlySet<unknown>,
  exchangeableIn: (setId: unknown) => readonly unknown[],
  check: RegistryCheck,
): void {
  const { primaryArtifactId, defaultLoras } = product;
  check.ensure(isNonBlank(product.label), 'product.label');
  check.ensure(isRecordId(product.nodeKind), 'product.nodeKind');
  check.ensureReference('artifacts', primaryArtifactId, 'product.primaryArtifactId');
  check.ensureReference('capabilityProfiles', product.capabilityProfileId, 'product.capabilityProfileId');
  check.ensureReference('executionProfiles', product.executionProfileId, 'product.executionProfileId');
  check.ensureReference('componentSets', product.componentSetId, 'product.componentSetId');
  // Must follow the references to the execution profile and the component set, since both are
  // looked up here without a test for undefined. In the example registry the set `parts` yields
  // `encoder` and `encoder-small`, so the profile needs a requirement for each.
  check.ensureJoined(
    () => hasRequirements(product, exchangeableIn(product.componentSetId), check),
    'component.alternativeRuntimePolicy',
  );
  // Not a joined rule: it compares only the products at hand and therefore holds in a fragment
  // too.
  check.ensure(!taken.has(primaryArtifactId), 'product.duplicatePrimary');
  check.ensureJoined(
    () => check.find('artifacts', primaryArtifactId)!.role === 'model',
    'product.primaryRole',
  );
  // An empty list is accepted, a missing one is not.
  check.ensure(Array.isArray(defaultLoras), 'product.defaultLoras');
  for (const id of listOf(defaultLoras)) check.ensureReference('loras', id, 'product.defaultLora');
}

/** A part that may be filled by several weights can run only as far as each of them has its requirements. */
function hasRequirements(
  { executionProfileId }: RegistryRecord,
  artifactIds: readonly unknown[],
  check: RegistryCheck,
): boolean {
  // A profile without a policy counts as having no requirements. The result is then true only if
  // the set has nothing to exchange.
  const { runtimePolicy } = check.find('executionProfiles', executionProfileId)!;
  const requirements = isObject(runtimePolicy) ? listOf(runtimePolicy.requirements) : [];
  return artifactIds.every((id) => requirements.some((rule) => isObject(rule) && rule.artifactId === id));
}

export function requireAlias({ productId, primaryArtifactId }: RegistryRecord, check: RegistryCheck): void {
  check.ensureReference('products', productId, 'alias.productId');
  // The primary artifact is optional. When it is given it must be the one the product has now: an
  // alias of `painter` that names `ink` fails, because that product has `painter-weight`.
  if (primaryArtifactId === undefined) return;
  check.ensureReference('artifacts', primaryArtifactId, 'alias.primaryArtifactId');
  check.ensureJoined(
    () => check.find('products', productId)!.primaryArtifactId === primaryArtifactId,
    'alias.primaryMismatch',
  );
}
