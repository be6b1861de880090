// The settings that adapters, providers and workflows declare in their own files. A declaration is passed on as it stands;
// what looks at one of its controls reads it into the form that all settings of a model have.
import { hasOnly, isObject, isTextUpTo, type JsonObject, pick } from '../json-values.ts';
import * as s from '../schema.ts';
import {
  CONTROL_VALUE,
  type ControlValues,
  isControlValue,
  type ModelControl,
  takesValue,
} from './model-controls.ts';

const MAX_CONTROLS = 16;
const MAX_TEXT_LENGTH = 4096;
const CONTROL_KEY = /^[a-z][a-zA-Z0-9_]{0,47}$/;
const UNSAFE_KEYS = ['constructor', 'prototype'];
const RESERVED_KEYS = ['speed', 'pitch', 'emotion', 'duration', ...UNSAFE_KEYS];
/** Tabs and line breaks are its only control characters. */
const PLAIN_TEXT = '^[^\\u0000-\\u0008\\u000b\\u000c\\u000e-\\u001f\\u007f]*$';
const plainText = new RegExp(PLAIN_TEXT);

const LABEL = s.labelUpTo(80);
/** ComfyUI alone knows more than thirty samplers, and packages of nodes add theirs. */
export const MAX_CHOICES = 256;
const OPTION = s.closed({ value: LABEL, label: LABEL });
const OPTIONS = s.where(
  s.list(OPTION, 1, MAX_CHOICES),
  (options) => new Set(options.map(({ value }) => value)).size === options.length,
);
const SCALE = { minimum: s.number, maximum: s.number, step: s.optional(s.number), unit: s.optional(LABEL) };
const RANGE = s.closed(SCALE);

const NAMES = {
  key: s.where(s.text, (key) => CONTROL_KEY.test(key) && !RESERVED_KEYS.includes(key)),
  label: LABEL,
};
const USE = {
  presentation: s.optional(s.oneOf('primary', 'advanced')),
  default: s.optional(CONTROL_VALUE),
  /** The control counts only while the switch of that key has this value. */
  when: s.optional(s.closed({ key: s.text, value: s.flag })),
};
/** By the types that a declaration may have, with the members in the order of the normal form. */
const FORMS = {
  number: s.record({
    ...NAMES,
    // Only a cloud workflow's own controls are of the type "integer"; no declaration is.
    type: s.oneOf('number', 'integer'),
    ...SCALE,
    integer: s.optional(s.flag),
    ...USE,
  }),
  select: s.record({ ...NAMES, type: s.oneOf('select'), options: OPTIONS, ...USE }),
  text: s.record({
    ...NAMES,
    type: s.oneOf('text'),
    maxLength: s.wholeBetween(1, MAX_TEXT_LENGTH),
    ...USE,
  }),
  boolean: s.record({ ...NAMES, type: s.oneOf('boolean'), ...USE }),
};
const FIELDS = Object.values(FORMS).flatMap(({ members }) => Object.keys(members));

export type AudioControlRange = s.Of<typeof RANGE>;
export type AudioControlOption = s.Of<typeof OPTION>;
type NumberDefinition = s.Of<typeof FORMS.number>;
export type AudioControlDefinition = s.Of<(typeof FORMS)[keyof typeof FORMS]>;

/** The control as all settings of a model are said. */
export function declaredControl(definition: AudioControlDefinition): ModelControl {
  const { key: id, label, presentation, default: initial, when } = definition;
  const common = { id, label, presentation, default: initial, when };
  switch (definition.type) {
    case 'number':
    case 'integer': {
      const { minimum, maximum, step, unit, integer } = definition;
      return { ...common, type: integer ? 'integer' : definition.type, minimum, maximum, step, unit };
    }
    case 'select':
      return { ...common, type: 'string', choices: definition.options };
    case 'text':
      return { ...common, type: 'string', maxLength: definition.maxLength, pattern: PLAIN_TEXT };
    default:
      return { ...common, type: 'boolean' };
  }
}

export const audioControlValueValid = (definition: AudioControlDefinition, value: unknown): boolean =>
  takesValue(declaredControl(definition), value);

/** Whether the switch that a control hangs on is set for it: by these values, else by its default. */
export function audioControlActive(
  { when }: Pick<ModelControl, 'when'>,
  values: ControlValues | undefined,
  controls: readonly ModelControl[],
): boolean {
  if (!when) return true;
  const given = values && Object.hasOwn(values, when.key) ? values[when.key] : undefined;
  return (given ?? controls.find(({ id }) => id === when.key)?.default) === when.value;
}

/** Looks at the shape alone; whether a model offers these controls is not its question. */
export function audioControlValuesWellFormed(values: unknown): values is ControlValues | undefined {
  if (values === undefined) return true;
  if (!isObject(values)) return false;
  const entries = Object.entries(values);
  return (
    entries.length <= MAX_CONTROLS &&
    entries.every(([key, value]) => CONTROL_KEY.test(key) && !UNSAFE_KEYS.includes(key) && isValue(value))
  );
}

const isValue = (value: unknown): boolean =>
  isControlValue(value) && (typeof value !== 'string' || isPlainText(value, MAX_TEXT_LENGTH));

export const isPlainText = (value: unknown, maxLength: number): boolean =>
  isTextUpTo(value, maxLength) && plainText.test(value);

// The checks of a declaration. They answer the normal form of what they are given, sharing nothing with it, or throw.

export function ensureDeclared(holds: boolean): asserts holds {
  if (!holds) throw new Error('AUDIO_CONTROL_CAPABILITIES_INVALID');
}

export function declaredRange(value: unknown): AudioControlRange {
  ensureDeclared(s.holds(RANGE, value) && isScale(value));
  return pick(value, Object.keys(SCALE) as (keyof typeof SCALE)[]) as AudioControlRange;
}

export function declaredOptions(value: unknown): AudioControlOption[] {
  ensureDeclared(s.holds(OPTIONS, value));
  return value.map(({ value: chosen, label }) => ({ value: chosen, label }));
}

export function declaredControls(value: unknown): AudioControlDefinition[] {
  ensureDeclared(Array.isArray(value) && value.length <= MAX_CONTROLS);
  const controls = value.map(checkedDefinition);
  ensureDeclared(new Set(controls.map(({ key }) => key)).size === controls.length);
  for (const { when } of controls) {
    const gate = when && controls.find(({ key }) => key === when.key);
    ensureDeclared(!when || (gate?.type === 'boolean' && gate.default !== undefined));
  }
  return controls;
}

function checkedDefinition(value: unknown): AudioControlDefinition {
  ensureDeclared(hasOnly(value, FIELDS) && Object.hasOwn(FORMS, String(value.type)));
  const form = FORMS[value.type as keyof typeof FORMS];
  ensureDeclared(s.holds<AudioControlDefinition>(form, value));
  // Members of another type are let go, but for this one.
  ensureDeclared(isNumber(value) ? isNumberScale(value) : Object(value).integer === undefined);
  ensureDeclared(value.default === undefined || audioControlValueValid(value, value.default));
  ensureDeclared(value.type !== 'boolean' || value.when === undefined);
  const { options, when } = value as Partial<Extract<AudioControlDefinition, { type: 'select' }>>;
  const named: JsonObject = pick(value, Object.keys(form.members) as (keyof AudioControlDefinition)[]);
  if (named.options) named.options = declaredOptions(options);
  if (when) named.when = { key: when.key, value: when.value };
  return named as unknown as AudioControlDefinition;
}

const isNumber = (control: AudioControlDefinition): control is NumberDefinition => control.type === 'number';

const isScale = ({ minimum, maximum, step }: AudioControlRange): boolean =>
  maximum >= minimum && (step === undefined || (step > 0 && step <= maximum - minimum));

const isNumberScale = (control: NumberDefinition): boolean =>
  isScale(control) &&
  (!control.integer ||
    [control.minimum, control.maximum, control.step ?? 1].every((each) => Number.isSafeInteger(each)));
