// The reviewed facts about what a product's weights need of the machine.
import profiles from '../../../comfy-runtime-profiles.json' with { type: 'json' };
import { isText } from '../../json-values.ts';
import * as s from '../../schema.ts';
import { CONTROL_VALUE } from '../model-controls.ts';

/**
 * Holds the ids that profiles replace as well as their own, so a policy that still names a
 * replaced profile stays valid.
 */
const reviewedProfileIds: ReadonlySet<string> = new Set(
  (profiles.profiles as readonly { id: string; replaces?: readonly string[] }[]).flatMap(
    ({ id, replaces = [] }) => [id, ...replaces],
  ),
);

/**
 * An empty operations list is allowed and means that no kernel route can be judged. Backends, in
 * contrast, must name at least one when given: leaving the member out is how a rule says that it
 * doesn't restrict them.
 */
const REQUIREMENT = s.record({
  artifactId: s.text,
  format: s.text,
  operations: s.list(s.textLike(/^[a-z][a-z0-9_]{0,95}$/), 0, 16),
  loaders: s.optional(s.list(s.textLike(/^[a-zA-Z][a-zA-Z0-9_]{0,95}$/), 0, 16)),
  backends: s.optional(s.list(s.textLike(/^[a-z][a-z0-9-]{0,63}$/), 1, 8)),
  /** Its major and minor number. */
  minimumComputeCapability: s.optional(s.list(s.wholeBetween(0, 99), 2, 2)),
});

/** A combination that the model's author recommends. */
const RECIPE = s.record({
  id: s.text,
  label: s.text,
  loraIds: s.list(s.text),
  expectations: s.list(
    s.record({
      classType: s.text,
      parameter: s.text,
      oneOf: s.list(CONTROL_VALUE, 1, 16),
      transform: s.optional(s.oneOf('sigma-intervals', 'sigma-sequence')),
    }),
    1,
    16,
  ),
  reason: s.text,
  minimumComfyVersion: s.optional(s.where(s.text, (version) => versionOf(version) !== undefined)),
  strengths: s.optional(s.byName(s.number)),
});

const TUNING = s.record({
  parameter: s.text,
  value: CONTROL_VALUE,
  reason: s.text,
  automatic: s.flag,
  requiresOperations: s.list(s.text, 1),
});

/**
 * The conditions that reach across members or into other data are attached with s.where: the
 * profile id must be a reviewed one, and each requirement must pass hasOwnScale.
 */
const POLICY = s.record({
  schemaVersion: s.oneOf(1),
  reviewedProfileId: s.optional(s.where(s.text, (id) => reviewedProfileIds.has(id))),
  disablePinnedMemoryOnWindowsRocm: s.optional(s.flag),
  requirements: s.list(s.where(REQUIREMENT, hasOwnScale), 1, 32),
  sources: s.list(
    s.record({ url: s.textLike(/^https:\/\//), sourceKind: s.text, versionScope: s.text }),
    1,
    16,
  ),
  alternatives: s.optional(s.list(s.record({ productId: s.text, label: s.text, reason: s.text }))),
  tuning: s.optional(s.list(TUNING)),
  notes: s.optional(s.list(s.text)),
  hardwareGuidance: s.optional(
    s.record({
      backends: s.list(s.text, 1, 8),
      scope: s.text,
      referenceVramGiB: s.optional(s.where(s.number, (size) => size > 0)),
    }),
  ),
  configurationFit: s.optional(s.record({ recipes: s.list(RECIPE, 1, 16), attentionAdvice: s.text })),
});

/**
 * The types are derived from the schemas, so a member changed above changes the check and the type
 * together.
 */
export type RuntimeRequirement = s.Of<typeof REQUIREMENT>;
export type RuntimeTuning = s.Of<typeof TUNING>;
export type ConfigurationRecipe = s.Of<typeof RECIPE>;
export type ModelRuntimePolicy = s.Of<typeof POLICY>;

export const validateModelRuntimePolicy = (policy: unknown): ModelRuntimePolicy =>
  s.required(POLICY, policy, 'MODEL_RUNTIME_POLICY_INVALID');

/** Only one maker counts its devices this way. */
function hasOwnScale({ minimumComputeCapability, backends = [] }: RuntimeRequirement): boolean {
  // A minimum without backends fails too, because the default list is empty. So does
  // ['nvidia-cuda', 'amd-rocm'], where the number would mean nothing for the second.
  return minimumComputeCapability === undefined || (backends.length === 1 && backends[0] === 'nvidia-cuda');
}

/**
 * Anchored at both ends: "0.3.10+cu121" matches, while "v0.3.10" and "0.3.10-rc1" don't.
 */
const VERSION = /^(\d+)\.(\d+)(?:\.(\d+))?(?:\+[^\s]+)?$/;

/** "0.3" is 0.3.0; what follows a "+" doesn't count. */
export function versionOf(value: unknown): readonly number[] | undefined {
  // A value that isn't text is treated like text that doesn't match: the result is undefined, not
  // an exception.
  const parts = isText(value) ? VERSION.exec(value) : null;
  return parts ? [1, 2, 3].map((index) => Number(parts[index] ?? 0)) : undefined;
}

export function isVersionAtLeast(version: unknown, minimum: unknown): boolean {
  // The first differing part decides, compared as a number: for 0.3.10 against 0.3.9 that is index
  // 2, and 10 > 9 holds, where comparing text would say the opposite. Equal versions give -1 and
  // pass. If either side can't be read the answer is false, so an unknown version doesn't satisfy
  // a minimum.
  const [given, needed] = [versionOf(version), versionOf(minimum)];
  if (!given || !needed) return false;
  const differing = given.findIndex((part, index) => part !== needed[index]);
  return differing < 0 || given[differing]! > needed[differing]!;
}
