// What a workflow declares about the image actions that it performs.
import { hasOnly, isNonBlank, isNonEmptyText, isObject, withoutAbsent } from '../json-values.ts';
import { validateAudioCapabilities } from './audio-controls.ts';
import { type AudioControlDefinition, isPlainText } from './declared-controls.ts';
import { type MediaControlCapabilities, validateMediaCapabilities } from './media-controls.ts';

export interface ImageActionCapability
  extends Pick<MediaControlCapabilities, 'ratios' | 'resolutions' | 'dimensions'> {
  /**
   * Must be one of the declared ratios, so it cannot stand without that list.
   */
  readonly defaultRatio?: string;
  readonly defaultResolution?: string;
  /** How a camera angle reaches the workflow. */
  readonly cameraControl?: (typeof CAMERA_CONTROLS)[number];
  readonly projectionControl?: (typeof PROJECTION_CONTROLS)[number];
  readonly projectionChoices?: readonly { readonly value: 'equirectangular'; readonly label: string }[];
  /**
   * Accepted only with projected-reference-conditioning, and only when the projection choices hold
   * the same value.
   */
  readonly defaultProjection?: string;
  readonly sourceParameterId?: string;
  /** The view of the source picture. */
  readonly sourceControls?: readonly AudioControlDefinition[];
  readonly conditioningInputs?: readonly {
    readonly node_id: string;
    readonly parameter: string;
    readonly classType: string;
  }[];
  /** Shown beside the settings of the action. */
  readonly notice?: string;
}

const CAMERA_CONTROLS = [
  'prompt-guided',
  'trained-angle-text-conditioning',
  'numeric-pose-conditioning',
] as const;
const PROJECTION_CONTROLS = ['prompt-guided', 'projected-reference-conditioning'] as const;
/**
 * The only keys that source controls may use; each such control must be a number with a default
 * and a step.
 */
export const SOURCE_VIEW = ['sourceHorizontalFov', 'sourceYaw', 'sourcePitch'];
const FIELDS = [
  'ratios',
  'resolutions',
  'dimensions',
  'defaultRatio',
  'defaultResolution',
  'cameraControl',
  'projectionControl',
  'projectionChoices',
  'defaultProjection',
  'sourceParameterId',
  'sourceControls',
  'conditioningInputs',
  'notice',
];
/**
 * Lower-case words joined by single hyphens: "image.camera-angle" passes, while "image.2d" and
 * "image.a--b" do not.
 */
const ACTION_ID = /^image\.[a-z]+(?:-[a-z]+)*$/;
const MAX_ACTIONS = 32;

/** Throws at the first fault: the codes of controls and sizes are their own. */
export function requireImageActions(actions: unknown): void {
  // Leaving the actions out is fine, but an empty object is not: the count below must lie between
  // 1 and 32.
  if (actions === undefined) return;
  ensure(isObject(actions));
  const entries = Object.entries(actions);
  ensure(entries.length >= 1 && entries.length <= MAX_ACTIONS);
  for (const [id, capability] of entries) {
    ensure(ACTION_ID.test(id));
    requireAction(capability);
  }
}

function ensure(holds: boolean): asserts holds {
  if (!holds) throw new Error('MEDIA_PRODUCT_CONFIGURATION_INVALID');
}

function requireAction(value: unknown): void {
  ensure(hasOnly(value, FIELDS));
  const { ratios, resolutions, dimensions, cameraControl, projectionControl, notice } = value;
  // Only the three size fields are handed on, with absent ones dropped, so the shared image rules
  // for ratios, resolutions and dimensions hold here as well.
  validateMediaCapabilities(withoutAbsent({ ratios, resolutions, dimensions }), 'image');
  ensure(isOneOf([undefined, ...CAMERA_CONTROLS], cameraControl));
  ensure(isOneOf([undefined, ...PROJECTION_CONTROLS], projectionControl));
  const { projectionChoices = [], conditioningInputs = [], sourceControls = [] } = value;
  ensure(Array.isArray(projectionChoices) && projectionChoices.every(isProjectionChoice));
  // The raw field is tested because the default above hides whether it was given. An absent field
  // passes, while an explicit empty list has length 0 and fails; a given choice also needs a
  // projection control.
  ensure(value.projectionChoices === undefined || projectionChoices.length === 1);
  ensure(value.projectionChoices === undefined || projectionControl !== undefined);

  const { defaultResolution, defaultRatio, defaultProjection, sourceParameterId } = value;
  const isProjected = projectionControl === 'projected-reference-conditioning';
  // A default without a list to choose from fails too, since isOneOf answers false when the first
  // argument is not an array.
  ensure(defaultResolution === undefined || isOneOf(resolutions, defaultResolution));
  ensure(defaultRatio === undefined || isOneOf(ratios, defaultRatio));
  ensure(
    defaultProjection === undefined ||
      (isProjected && projectionChoices.some((choice) => choice.value === defaultProjection)),
  );
  ensure(
    sourceParameterId === undefined ||
      (isProjected &&
        typeof sourceParameterId === 'string' &&
        /^[A-Za-z][A-Za-z0-9]*$/.test(sourceParameterId)),
  );
  // Source controls first pass the general rules for declared controls, then the narrower ones in
  // the loop. An absent field arrives here as an empty list and runs no iteration.
  for (const control of validateAudioCapabilities({ controls: sourceControls })!.controls!) {
    ensure(control.type === 'number' && SOURCE_VIEW.includes(control.key));
    ensure(control.default !== undefined && control.step !== undefined);
  }
  ensure(Array.isArray(conditioningInputs) && conditioningInputs.length <= 16);
  ensure(conditioningInputs.every(isConditioningInput));
  // Guided means that the prompt alone carries the camera angle: the camera control is absent or
  // "prompt-guided", and no projected reference is used.
  const isGuided = isOneOf([undefined, 'prompt-guided'], cameraControl) && !isProjected;
  // An action that is not guided needs at least one conditioning input, because its angle or
  // reference has to reach some node. A guided one may leave the field out, but an explicit empty
  // list is refused in both cases.
  ensure(conditioningInputs.length > 0 || (isGuided && value.conditioningInputs === undefined));
  ensure(notice === undefined || (isNonBlank(notice) && isPlainText(notice, 2000)));
}

/**
 * Undefined matches when the list itself holds undefined, which is how the callers make a control
 * optional.
 */
const isOneOf = (values: unknown, value: unknown): boolean => Array.isArray(values) && values.includes(value);

/** There is one projection, so there is one choice. */
const isProjectionChoice = (choice: unknown): choice is { value: 'equirectangular' } =>
  hasOnly(choice, ['value', 'label']) &&
  choice.value === 'equirectangular' &&
  isNonBlank(choice.label) &&
  choice.label.length <= 120;

const isConditioningInput = (input: unknown): boolean =>
  isObject(input) &&
  isNonEmptyText(input.node_id) &&
  isNonEmptyText(input.parameter) &&
  isNonBlank(input.classType) &&
  input.classType.length <= 256;
