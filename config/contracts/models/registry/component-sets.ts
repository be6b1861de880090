/*
 * Checks the parts of one component set and works out which artifacts may fill each part. Each
 * component passes its own check before the roles are compared, so the comparison can rely on
 * well-formed objects. The candidate list also serves the check of products, which asks a runtime
 * requirement for each exchangeable weight.
 */
import { isObject, listOf } from '../../json-values.ts';
import type { RegistryCheck, RegistryRecord } from './check.ts';
import { isRecordId } from './record-values.ts';

const MAX_CANDIDATES = 8;

export function requireComponentSet({ components }: RegistryRecord, check: RegistryCheck): void {
  check.ensure(Array.isArray(components), 'components');
  for (const component of components as unknown[]) requireComponent(component, check);
  const roles = (components as { role: string }[]).map(({ role }) => role);
  // Components may share a role while none of them has alternatives; a single one with
  // alternatives makes every role in the set unique.
  check.ensure(
    new Set(roles).size === roles.length || !listOf(components).some(hasAlternatives),
    'component.duplicateRole',
  );
}

/** The artifacts that may fill a component, the main one first. */
export const candidatesOf = (component: unknown): unknown[] =>
  isObject(component) ? [component.artifactId, ...listOf(component.alternativeArtifactIds)] : [];

export const hasAlternatives = (component: unknown): boolean => candidatesOf(component).length > 1;

function requireComponent(component: unknown, check: RegistryCheck): void {
  check.ensure(isObject(component) && isRecordId(component.role), 'component.role');
  check.ensureReference('artifacts', component.artifactId, 'component.artifactId');
  const { alternativeArtifactIds: alternatives } = component;
  if (alternatives === undefined) return;
  const candidates = candidatesOf(component);
  // The main artifact counts towards the limit, so at most seven alternatives fit, and repeating
  // the main one among them is a duplicate.
  check.ensure(
    Array.isArray(alternatives) &&
      alternatives.length > 0 &&
      candidates.length <= MAX_CANDIDATES &&
      new Set(candidates).size === candidates.length,
    'component.alternativeArtifactIds',
  );
  for (const id of alternatives) check.ensureReference('artifacts', id, 'component.alternativeArtifactId');
  // The lookups can drop undefined because every candidate's reference has been ensured above.
  check.ensureJoined(() => {
    const artifacts = candidates.map((id) => check.find('artifacts', id)!);
    const { role, componentKind } = artifacts[0]!;
    return (
      isRecordId(componentKind) &&
      role !== 'model' &&
      role !== 'lora' &&
      artifacts.every((each) => each.role === role && each.componentKind === componentKind)
    );
  }, 'component.alternativeKind');
}
