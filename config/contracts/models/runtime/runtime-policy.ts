// The reviewed facts about what a product's weights need of the machine.
import profiles from '../../../comfy-runtime-profiles.json' with { type: 'json' };
import {
  isAbsentOr,
  isBoolean,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
} from '../../json-values.ts';
import type { ModelRuntimePolicy } from '../model-product.ts';

type Test = (value: unknown) => boolean;

const reviewedProfileIds: ReadonlySet<unknown> = new Set(
  (profiles.profiles as readonly { id: string; replaces?: readonly string[] }[]).flatMap(
    ({ id, replaces = [] }) => [id, ...replaces],
  ),
);

export function validateModelRuntimePolicy(policy: unknown): ModelRuntimePolicy {
  if (!isPolicy(policy)) throw new Error('MODEL_RUNTIME_POLICY_INVALID');
  return policy as unknown as ModelRuntimePolicy;
}

const isControlValue: Test = (value) => isText(value) || isFiniteNumber(value) || isBoolean(value);
const matches =
  (pattern: RegExp): Test =>
  (value) =>
    isText(value) && pattern.test(value);
const optional =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value);
const listOf =
  (test: Test, minimum = 0, maximum = Infinity): Test =>
  (value) =>
    Array.isArray(value) && value.length >= minimum && value.length <= maximum && value.every(test);
/** A record whose members pass; it may have others. */
function recordOf(members: Readonly<Record<string, Test>>): Test {
  const tests = Object.entries(members);
  return (value) => isObject(value) && tests.every(([name, test]) => test(value[name]));
}

const isVersionPart: Test = (value) => Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 99;

const isRequirement: Test = (value) =>
  recordOf({
    artifactId: isText,
    format: isText,
    operations: listOf(matches(/^[a-z][a-z0-9_]{0,95}$/), 0, 16),
    loaders: optional(listOf(matches(/^[a-zA-Z][a-zA-Z0-9_]{0,95}$/), 0, 16)),
    backends: optional(listOf(matches(/^[a-z][a-z0-9-]{0,63}$/), 1, 8)),
    minimumComputeCapability: optional(listOf(isVersionPart, 2, 2)),
  })(value) && hasOwnScale(value as JsonObject);

/** Only one maker counts its devices this way. */
const hasOwnScale = ({ minimumComputeCapability, backends }: JsonObject): boolean =>
  minimumComputeCapability === undefined ||
  (Array.isArray(backends) && backends.length === 1 && backends[0] === 'nvidia-cuda');

const isRecipe = recordOf({
  id: isText,
  label: isText,
  loraIds: listOf(isText),
  expectations: listOf(
    recordOf({
      classType: isText,
      parameter: isText,
      oneOf: listOf(isControlValue, 1, 16),
      transform: optional(matches(/^sigma-(?:intervals|sequence)$/)),
    }),
    1,
    16,
  ),
  reason: isText,
  minimumComfyVersion: optional((value) => versionOf(value) !== undefined),
  strengths: optional((value) => isObject(value) && Object.values(value).every(isFiniteNumber)),
});

const isPolicy = recordOf({
  schemaVersion: (value) => value === 1,
  reviewedProfileId: optional((value) => reviewedProfileIds.has(value)),
  disablePinnedMemoryOnWindowsRocm: (value) => isAbsentOr(value, isBoolean),
  requirements: listOf(isRequirement, 1, 32),
  sources: listOf(recordOf({ url: matches(/^https:\/\//), sourceKind: isText, versionScope: isText }), 1, 16),
  alternatives: optional(listOf(recordOf({ productId: isText, label: isText, reason: isText }))),
  tuning: optional(
    listOf(
      recordOf({
        parameter: isText,
        value: isControlValue,
        reason: isText,
        automatic: isBoolean,
        requiresOperations: listOf(isText, 1),
      }),
    ),
  ),
  notes: optional(listOf(isText)),
  hardwareGuidance: optional(
    recordOf({
      backends: listOf(isText, 1, 8),
      scope: isText,
      referenceVramGiB: optional((value) => isFiniteNumber(value) && value > 0),
    }),
  ),
  configurationFit: optional(recordOf({ recipes: listOf(isRecipe, 1, 16), attentionAdvice: isText })),
});

const VERSION = /^(\d+)\.(\d+)(?:\.(\d+))?(?:\+[^\s]+)?$/;

/** "0.3" is 0.3.0; what follows a "+" doesn't count. */
export function versionOf(value: unknown): readonly number[] | undefined {
  const parts = isText(value) ? VERSION.exec(value) : null;
  return parts ? [1, 2, 3].map((index) => Number(parts[index] ?? 0)) : undefined;
}

export function isVersionAtLeast(version: unknown, minimum: unknown): boolean {
  const [given, needed] = [versionOf(version), versionOf(minimum)];
  if (!given || !needed) return false;
  const differing = given.findIndex((part, index) => part !== needed[index]);
  return differing < 0 || given[differing]! > needed[differing]!;
}
