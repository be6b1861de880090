/*
 * Checks one execution profile: its runtime selection and policy, the artifacts its templates
 * depend on, the template bindings and the frame mapping. References are asked on every call,
 * because they depend on the registry around the profile, while rules about the profile alone are
 * skipped once it is settled. The first broken rule throws, so the order of the steps decides
 * which field is reported. The camera rules answer true or false and leave the choice of the field
 * to their caller.
 */
import { hasOnly, isObject, type JsonObject, listOf } from '../../json-values.ts';
import { holds } from '../../schema.ts';
import { FRAME_MAPPING } from '../frame-mapping.ts';
import { validateWorkflowMediaActionCapabilities } from '../media-products.ts';
import type { ExecutionProfile } from '../model-product.ts';
import { type ModelRuntimePolicy, validateModelRuntimePolicy } from '../runtime/runtime-policy.ts';
import { validateStoryboardCameraConditioning } from '../storyboard/camera-conditioning.ts';
import {
  modelProductTemplateArtifactDependencies,
  modelProductTemplateBindings,
} from '../template-binding.ts';
import { type RegistryCheck, type RegistryRecord, settledRecords } from './check.ts';
import { isDistinctList, isRecordId } from './record-values.ts';

const NODE_PARAMETER_POLICIES: readonly unknown[] = [
  'declared-defaults-with-explicit-overrides',
  'declared-defaults-on-product-change',
];
const CAMERA_BY_TEXT = 'trained-angle-text-conditioning';
const CAMERA_FORMAT = 'trained-camera-descriptor-v1';

export function requireExecutionProfile(profile: RegistryRecord, check: RegistryCheck): void {
  requireRuntimeSelection(profile, check);
  const isSettled = settledRecords.has(profile);
  requireRuntimePolicy(profile.runtimePolicy, isSettled, check);
  check.ensure(isRecordId(profile.backend) && isRecordId(profile.adapterId), 'execution.backend/adapterId');
  // The mere presence of either key is refused, so `runtimeVerified: false` fails as well.
  check.ensure(
    !Object.hasOwn(profile, 'runtimeVerified') && !Object.hasOwn(profile, 'ready'),
    'execution.runtimeClaim',
  );
  // This runs for a settled profile too: the same record may now sit in a registry that lacks one
  // of these artifacts.
  for (const binding of modelProductTemplateBindings(profile as unknown as ExecutionProfile)) {
    for (const { role, artifactId } of modelProductTemplateArtifactDependencies(binding)) {
      check.ensure(isRecordId(role), 'execution.templateArtifactRole');
      check.ensureReference('artifacts', artifactId, 'execution.templateArtifactId');
    }
  }
  // The remaining rules read nothing but the profile, so their answer cannot change with the
  // registry around it.
  if (isSettled) return;
  const { templateBindings: bindings, frameMapping } = profile;
  if (isObject(bindings)) {
    for (const binding of Object.values(bindings)) {
      if (isObject(binding)) requireBinding(binding, bindings, check);
    }
  }
  check.ensure(frameMapping === undefined || holds(FRAME_MAPPING, frameMapping), 'execution.frameMapping');
}

function requireRuntimeSelection({ runtimeSelection, backend }: RegistryRecord, check: RegistryCheck): void {
  if (runtimeSelection === undefined) return;
  // The id is tested here as well as in the reference check below, so a malformed id is reported
  // for the whole selection and only an unknown artifact under the longer field.
  check.ensure(
    hasOnly(runtimeSelection, ['strategy', 'artifactId']) &&
      runtimeSelection.strategy === 'model-package' &&
      isRecordId(runtimeSelection.artifactId) &&
      backend === 'comfyui',
    'execution.runtimeSelection',
  );
  check.ensureReference('artifacts', runtimeSelection.artifactId, 'execution.runtimeSelection.artifactId');
}

function requireRuntimePolicy(value: unknown, isSettled: boolean, check: RegistryCheck): void {
  if (value === undefined) return;
  // A settled policy is used as it stands. Any other goes through its validator first, which may
  // throw under a code of its own, as it does for an empty list of requirements.
  const policy = isSettled ? (value as ModelRuntimePolicy) : validateModelRuntimePolicy(value);
  const { requirements, alternatives = [], configurationFit } = policy;
  for (const { artifactId } of requirements) {
    check.ensureReference('artifacts', artifactId, 'execution.runtimePolicy.artifactId');
  }
  for (const { productId } of alternatives) {
    check.ensureReference('products', productId, 'execution.runtimePolicy.alternativeProductId');
  }
  // The fit is optional; without it the chain gives undefined and the loop runs over an empty
  // list.
  for (const id of configurationFit?.recipes.flatMap(({ loraIds }) => loraIds) ?? []) {
    check.ensureReference('loras', id, 'execution.runtimePolicy.configurationFit.loraId');
  }
}

function requireBinding(binding: JsonObject, bindings: JsonObject, check: RegistryCheck): void {
  const { reuseMode, nodeParameterPolicy, requiredLoraIds } = binding;
  if (reuseMode !== undefined) {
    // A binding that reuses another may hold nothing but reuseMode, and its target must have a
    // workflowId. That rules out chains and loops: when `text-to-image` reuses itself, the target
    // found is the same object, which has no workflowId. The own-property test keeps inherited
    // names from being taken for modes.
    const reused =
      isRecordId(reuseMode) && Object.hasOwn(bindings, reuseMode) ? bindings[reuseMode] : undefined;
    check.ensure(
      hasOnly(binding, ['reuseMode']) && isObject(reused) && typeof reused.workflowId === 'string',
      'execution.reuseMode',
    );
  }
  check.ensure(
    nodeParameterPolicy === undefined || NODE_PARAMETER_POLICIES.includes(nodeParameterPolicy),
    'execution.nodeParameterPolicy',
  );
  check.ensure(
    requiredLoraIds === undefined ||
      (isDistinctList(requiredLoraIds) && requiredLoraIds.length > 0 && requiredLoraIds.every(isRecordId)),
    'execution.requiredLoraIds',
  );
  // A key that is present with the value undefined still goes to the validator; only a missing key
  // skips it.
  check.ensure(
    !Object.hasOwn(binding, 'mediaActionCapabilities') ||
      passes(() => validateWorkflowMediaActionCapabilities(binding.mediaActionCapabilities)),
    'execution.mediaActionCapabilities',
  );
  const { storyboardGrid } = binding;
  check.ensure(
    !isObject(storyboardGrid) ||
      storyboardGrid.cameraConditioning === undefined ||
      followsCamera(binding, 'image.storyboard-grid', storyboardGrid.cameraConditioning),
    'execution.storyboardCameraConditioning',
  );
  // A binding without any sign of a single camera passes here; one sign is enough to make all the
  // camera rules apply.
  check.ensure(!hasSingleCamera(binding) || isSingleCamera(binding), 'execution.singleCameraConditioning');
}

/** The action says that it follows trained angles, needs the weights that learned them, and declares their grid. */
function followsCamera(binding: JsonObject, action: string, declaration: unknown): boolean {
  const actions = binding.mediaActionCapabilities;
  // Only an own member counts as a declared action, so a name inherited from the object prototype
  // does not.
  const capability = isObject(actions) && Object.hasOwn(actions, action) ? actions[action] : undefined;
  return (
    listOf(binding.requiredLoraIds).length > 0 &&
    isObject(capability) &&
    capability.cameraControl === CAMERA_BY_TEXT &&
    passes(() => validateStoryboardCameraConditioning(declaration))
  );
}

/**
 * Each sign counts alone, so that a half-declared camera is caught: a lone parameter entry with
 * the camera format has no cameraParameterId and then fails the full test.
 */
const hasSingleCamera = ({ cameraConditioning, cameraParameterId, parameterBindings }: JsonObject): boolean =>
  cameraConditioning !== undefined ||
  cameraParameterId !== undefined ||
  listOf(parameterBindings).some((entry) => isObject(entry) && entry.format === CAMERA_FORMAT);

function isSingleCamera(binding: JsonObject): boolean {
  const { cameraParameterId: id, consumedParameters, parameterBindings } = binding;
  const entries = listOf(parameterBindings);
  // Exactly one entry may feed the camera format into the prompt. Two would pass a test for mere
  // presence, hence the count below.
  const conditioned = entries.filter(
    (entry) => isObject(entry) && entry.controlId === 'prompt' && entry.format === CAMERA_FORMAT,
  );
  return (
    entries.every(isObject) &&
    isRecordId(id) &&
    listOf(consumedParameters).includes(id) &&
    conditioned.length === 1 &&
    followsCamera(binding, 'image.multi-angle', binding.cameraConditioning)
  );
}

/**
 * Turns a validator that throws into a yes or no. Its own error is dropped so that the caller's
 * field is told, and its return value is ignored.
 */
function passes(check: () => unknown): boolean {
  try {
    check();
    return true;
  } catch {
    return false;
  }
}
