/*
 * Checks what a model can do: its modes with their inputs and outputs, its controls, and the
 * presets that fill those controls. The order matters, because presets are held against controls
 * that must have been checked already. References to LoRAs lead out of the profile, so they are
 * checked even where the rest is skipped.
 */
import { isNonBlank, isObject, type JsonObject, listOf } from '../../json-values.ts';
import * as s from '../../schema.ts';
import { controlValue, type ModelControl, requireControls } from '../model-controls.ts';
import { type RegistryCheck, type RegistryRecord, registryFailure, settledRecords } from './check.ts';
import { isDistinctList, isRecordId, RECORD_ID } from './record-values.ts';

/**
 * After the dot come 1 to 48 characters, the first a lower-case letter: 'video.extend' passes,
 * 'video.Extend' and 'text.extend' don't.
 */
const ACTION_ID = /^(?:image|audio|video|3d)\.[a-z][a-z-]{0,47}$/;
const MAX_PRESET_OPTIONS = 16;

const OUTPUT = s.record({ kind: RECORD_ID, role: RECORD_ID });
/** What a mode takes, and how many of it. */
const SLOT = s.where(
  s.record({ id: RECORD_ID, ...OUTPUT.members, minimum: s.count, maximum: s.count }),
  ({ minimum, maximum }) => maximum >= minimum,
);

export type ModeOutput = s.Of<typeof OUTPUT>;
export type ModeInputSlot = s.Of<typeof SLOT>;

export function requireCapabilityProfile(profile: RegistryRecord, check: RegistryCheck): void {
  // The profile's own content is settled, but whether the LoRAs it names exist depends on the
  // other records, so that is asked again.
  if (settledRecords.has(profile)) {
    for (const mode of profile.modes as readonly RegistryRecord[]) requireDefaultLoras(mode, check);
    return;
  }
  const { audioTask, modes, controls } = profile;
  check.ensure([undefined, 'speech', 'music'].includes(audioTask as string), 'capability.audioTask');
  check.ensureRecords(modes, 'capability.modes');
  for (const mode of modes) requireMode(mode, check);
  requireControls(controls, registryFailure);
  // All controls are checked before the first preset, which looks them up by id and tests its
  // values against them.
  for (const mode of modes) requireControls(mode.controls, registryFailure);
  requirePresets(profile.parameterPresets, controls, check);
  for (const mode of modes) {
    // A preset of a mode may set the shared controls and those of its own mode; one of the profile
    // sees only the shared ones.
    const seen = [...controls, ...(mode.controls as readonly ModelControl[])];
    requirePresets(mode.parameterPresets, seen, check);
  }
}

function requireMode(mode: RegistryRecord, check: RegistryCheck): void {
  const { operation, preferredForPromptEffects: isPreferred, inputs, outputs } = mode;
  check.ensure(isNonBlank(mode.label), 'mode.label');
  check.ensure(isRecordId(operation), 'mode.operation');
  // Only true or nothing is accepted, so an explicit false fails here, unlike in the preference
  // below. True also needs a generating mode with a reference slot that takes at least one input.
  check.ensure(
    mode.allowEmptyPrompt === undefined || (mode.allowEmptyPrompt === true && generatesFrom(mode)),
    'mode.allowEmptyPrompt',
  );
  requireDefaultLoras(mode, check);
  check.ensure(
    isPreferred === undefined ||
      isPreferred === false ||
      (isPreferred === true && generatesFrom(mode, 'video')),
    'mode.preferredForPromptEffects',
  );
  check.ensure(
    mode.mediaActionId === undefined ||
      (typeof mode.mediaActionId === 'string' && ACTION_ID.test(mode.mediaActionId)),
    'mode.mediaActionId',
  );
  check.ensureRecords(inputs, 'mode.inputs');
  check.ensure(Array.isArray(outputs) && outputs.length > 0, 'mode.outputs');
  // Each slot must also have a maximum no lower than its minimum: 1 to 1 passes, 2 to 1 fails.
  check.ensure(inputs.every(SLOT.test), 'mode.input');
  check.ensure((outputs as unknown[]).every(OUTPUT.test), 'mode.output');
}

function requireDefaultLoras({ defaultLoras }: RegistryRecord, check: RegistryCheck): void {
  check.ensure(defaultLoras === undefined || isDistinctList(defaultLoras), 'mode.defaultLoras');
  for (const id of listOf(defaultLoras)) check.ensureReference('loras', id, 'mode.defaultLora');
}

/** Asked before the slots are checked, so it takes them as they come. */
const generatesFrom = ({ operation, inputs }: JsonObject, kind?: string): boolean =>
  operation === 'generate' &&
  listOf(inputs).some(
    (slot) =>
      isObject(slot) &&
      slot.role === 'reference' &&
      Number(slot.maximum) > 0 &&
      (kind === undefined || slot.kind === kind),
  );

function requirePresets(groups: unknown, controls: readonly ModelControl[], check: RegistryCheck): void {
  if (groups === undefined) return;
  check.ensureRecords(groups, 'parameterPresets');
  for (const { label, options } of groups) {
    check.ensure(isNonBlank(label), 'parameterPresets.label');
    check.ensureRecords(options, 'parameterPresets.options');
    // A group holds 1 to 16 options.
    check.ensure(options.length > 0 && options.length <= MAX_PRESET_OPTIONS, 'parameterPresets.options');
    for (const option of options) requirePresetOption(option, controls, check);
  }
}

function requirePresetOption(
  { label, parameters }: RegistryRecord,
  controls: readonly ModelControl[],
  check: RegistryCheck,
): void {
  check.ensure(isNonBlank(label), 'parameterPresets.option.label');
  check.ensure(isObject(parameters) && Object.keys(parameters).length > 0, 'parameterPresets.parameters');
  for (const [id, value] of Object.entries(parameters)) {
    // The first control with the id counts, so a shared one comes before one of the mode.
    const control = controls.find((each) => each.id === id);
    // A preset can't set a control that is hidden or takes its value from the configuration.
    check.ensure(
      control !== undefined && !control.hidden && control.valueSource !== 'configuration',
      'parameterPresets.control',
    );
    // Called only to see whether it throws; its result is dropped, and its error is replaced by a
    // registry failure like those of the other rules.
    try {
      controlValue(control, value);
    } catch {
      throw registryFailure('parameterPresets.value');
    }
  }
}
