// Products, the LoRAs that fit them, and the former ids under which they are still found.
import { isNonBlank, isObject, listOf } from '../../json-values.ts';
import { requireControls } from '../model-controls.ts';
import { isRecordId } from '../record-values.ts';
import { type RegistryCheck, type RegistryRecord, registryFailure } from './check.ts';
import { candidatesOf, hasAlternatives } from './component-sets.ts';

export function requireLora(lora: RegistryRecord, check: RegistryCheck): void {
  const { artifactId, compatibility } = lora;
  check.ensure(isNonBlank(lora.label), 'lora.label');
  check.ensureReference('artifacts', artifactId, 'lora.artifactId');
  // The role is read from the found artifact without asking whether there is one, so the reference
  // is checked first.
  check.ensureJoined(() => check.find('artifacts', artifactId)!.role === 'lora', 'lora.artifactRole');
  requireControls(lora.strengthControls, registryFailure);
  // Has to hold before the two lists are taken out of it. Either list may be left out, but one
  // that is given must be an array.
  check.ensure(isObject(compatibility), 'lora.compatibility');
  const { productIds, executionProfileIds: profileIds } = compatibility;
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

export function requireProducts(products: readonly RegistryRecord[], check: RegistryCheck): void {
  // Holds the primary artifacts of the products already passed, so each product is compared with
  // those before it. With primaries a, b, a the third product fails as 'product.duplicatePrimary'.
  const taken = new Set<unknown>();
  for (const product of products) {
    requireProduct(product, taken, check);
    // Added only after the check, or every product would count as its own duplicate.
    taken.add(product.primaryArtifactId);
  }
}

function requireProduct(product: RegistryRecord, taken: ReadonlySet<unknown>, check: RegistryCheck): void {
  const { primaryArtifactId, defaultLoras } = product;
  check.ensure(isNonBlank(product.label), 'product.label');
  check.ensure(isRecordId(product.nodeKind), 'product.nodeKind');
  check.ensureReference('artifacts', primaryArtifactId, 'product.primaryArtifactId');
  check.ensureReference('capabilityProfiles', product.capabilityProfileId, 'product.capabilityProfileId');
  check.ensureReference('executionProfiles', product.executionProfileId, 'product.executionProfileId');
  check.ensureReference('componentSets', product.componentSetId, 'product.componentSetId');
  // Follows both the component set and the execution profile by id, so it comes after their
  // reference checks.
  check.ensureJoined(() => knowsAlternatives(product, check), 'component.alternativeRuntimePolicy');
  check.ensure(!taken.has(primaryArtifactId), 'product.duplicatePrimary');
  check.ensureJoined(
    () => check.find('artifacts', primaryArtifactId)!.role === 'model',
    'product.primaryRole',
  );
  // The list is required here, even if empty; a mode may leave its own out.
  check.ensure(Array.isArray(defaultLoras), 'product.defaultLoras');
  for (const id of listOf(defaultLoras)) check.ensureReference('loras', id, 'product.defaultLora');
}

/** A part that may be filled by several weights can run only as far as each of them has its requirements. */
function knowsAlternatives(product: RegistryRecord, check: RegistryCheck): boolean {
  const components = listOf(check.find('componentSets', product.componentSetId)!.components);
  const candidates = components.filter(hasAlternatives).flatMap(candidatesOf);
  // Without alternatives there is nothing to compare, and the execution profile isn't read.
  if (!candidates.length) return true;
  const { runtimePolicy } = check.find('executionProfiles', product.executionProfileId)!;
  // A profile without a policy object counts as having no requirements, so a product with
  // alternatives then fails.
  const requirements = isObject(runtimePolicy) ? listOf(runtimePolicy.requirements) : [];
  // A requirement that is no object adds false to the set, which matches no artifact id.
  const known = new Set(requirements.map((requirement) => isObject(requirement) && requirement.artifactId));
  // The main weight has to be covered as well as its alternatives: with candidates 'encoder' and
  // 'encoder-small' and a requirement for 'encoder' alone, the answer is false.
  return candidates.every((id) => known.has(id as string));
}

/**
 * An alias may leave out the artifact. If it names one, that must be the primary artifact its
 * product has now; projectModelProducts compares the same two ids before it lists an alias as a
 * former id of the weight.
 */
export function requireAlias({ productId, primaryArtifactId }: RegistryRecord, check: RegistryCheck): void {
  check.ensureReference('products', productId, 'alias.productId');
  if (primaryArtifactId === undefined) return;
  check.ensureReference('artifacts', primaryArtifactId, 'alias.primaryArtifactId');
  check.ensureJoined(
    () => check.find('products', productId)!.primaryArtifactId === primaryArtifactId,
    'alias.primaryMismatch',
  );
}
