// The sound controls that a model or provider accepts, and what a request may carry for them. The page, the host and the
// server ask the same rules, so that what one accepted is never refused by the next.
import {
  hasControlCharacter,
  hasOnly,
  isFiniteNumber,
  isObject,
  isTextUpTo,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../json-values.ts';
import { isOnGrid } from '../values/number-grid.ts';

export interface AudioControlRange {
  readonly minimum: number;
  readonly maximum: number;
  readonly step?: number;
  readonly unit?: string;
}

export interface AudioControlOption {
  readonly value: string;
  readonly label: string;
}

export type AudioControlValue = string | number | boolean;
export type AudioControlValues = Readonly<Record<string, AudioControlValue>>;

/** A control of the model's own. */
export type AudioControlDefinition = AudioControlCommon &
  // Only a cloud workflow's own controls are of the type "integer"; no declaration is.
  (
    | ({ readonly type: 'number' | 'integer'; readonly integer?: boolean } & AudioControlRange)
    | { readonly type: 'select'; readonly options: readonly AudioControlOption[] }
    | { readonly type: 'text'; readonly maxLength: number }
    | { readonly type: 'boolean' }
  );

interface AudioControlCommon {
  readonly key: string;
  readonly label: string;
  readonly presentation?: 'primary' | 'advanced';
  readonly default?: AudioControlValue;
  /** The control counts only while the switch of that key has this value. */
  readonly when?: { readonly key: string; readonly value: boolean };
}

/** `false` says that a setting isn't supported; so does leaving it out. */
export interface AudioControlCapabilities {
  /** Understands directions in square brackets within the spoken text. */
  readonly inlineDirections?: boolean;
  /** 1 is normal. */
  readonly speed?: false | AudioControlRange;
  /** In semitones. */
  readonly pitch?: false | AudioControlRange;
  /** In seconds. */
  readonly duration?: false | AudioControlRange;
  readonly emotion?: false | { readonly options: readonly AudioControlOption[] };
  readonly controls?: readonly AudioControlDefinition[];
}

/** What the checks read of a request, or of an audio node's data. */
export interface AudioSettings {
  readonly speed?: unknown;
  readonly pitch?: unknown;
  readonly emotion?: unknown;
  readonly duration?: unknown;
  readonly controls?: unknown;
  readonly audioControls?: unknown;
}

const MAX_CONTROLS = 16;
const MAX_OPTIONS = 32;
const MAX_TEXT_LENGTH = 4096;
const CONTROL_KEY = /^[a-z][a-zA-Z0-9_]{0,47}$/;
const UNSAFE_KEYS = ['constructor', 'prototype'];
const RESERVED_KEYS = ['speed', 'pitch', 'emotion', 'duration', ...UNSAFE_KEYS];
// biome-ignore lint/suspicious/noControlCharactersInRegex: refusing them is its purpose
const FORBIDDEN_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

const RANGE_FIELDS = ['minimum', 'maximum', 'step', 'unit'] as const;
const DEFINITION_FIELDS = [
  'key',
  'label',
  'type',
  ...RANGE_FIELDS,
  'integer',
  'options',
  'maxLength',
  'presentation',
  'default',
  'when',
];
const CAPABILITY_FIELDS = ['inlineDirections', 'speed', 'pitch', 'duration', 'emotion', 'controls'];
const NEUTRAL = { speed: 1, pitch: 0 } as const;
const NEUTRAL_LABELS = { speed: '语速', pitch: '音高' } as const;
const NEUTRAL_EMOTIONS: readonly unknown[] = ['neutral', 'natural'];

/** The declaration in its normal form, sharing nothing with what was given. */
export function validateAudioCapabilities(value: unknown): AudioControlCapabilities | undefined {
  if (value === undefined) return undefined;
  ensure(hasOnly(value, CAPABILITY_FIELDS));
  const { inlineDirections, speed, pitch, duration, emotion, controls } = value;
  ensure(inlineDirections === undefined || typeof inlineDirections === 'boolean');
  return withoutAbsent({
    inlineDirections,
    speed: supported(speed, positiveRange),
    pitch: supported(pitch, range),
    duration: supported(duration, positiveRange),
    emotion: supported(emotion, emotions),
    controls: controls === undefined ? undefined : definitions(controls),
  });
}

export function audioControlValueValid(control: AudioControlDefinition, value: unknown): boolean {
  switch (control.type) {
    case 'number':
    case 'integer':
      return (
        isWithin(control, value) &&
        ((control.type === 'number' && !control.integer) || Number.isSafeInteger(value)) &&
        (control.step === undefined || isOnGrid(value - control.minimum, control.step))
      );
    case 'select':
      return control.options.some((option) => option.value === value);
    case 'text':
      return isPlainText(value, control.maxLength);
    default:
      return typeof value === 'boolean';
  }
}

/** Whether the switch that a control hangs on is set for it: by these values, else by its default. */
export function audioControlActive(
  { when }: AudioControlDefinition,
  values: AudioControlValues | undefined,
  capabilities: AudioControlCapabilities | undefined,
): boolean {
  if (!when) return true;
  const given = own(values, when.key) ?? definitionOf(capabilities, when.key)?.default;
  return given === when.value;
}

/** Looks at the shape alone; whether a model offers these controls is not its question. */
export function audioControlValuesWellFormed(values: unknown): values is AudioControlValues | undefined {
  if (values === undefined) return true;
  if (!isObject(values)) return false;
  const entries = Object.entries(values);
  return (
    entries.length <= MAX_CONTROLS &&
    entries.every(([key, value]) => CONTROL_KEY.test(key) && !UNSAFE_KEYS.includes(key) && isValue(value))
  );
}

/** What keeps this request from running, as the sentence that people read. */
export function audioControlInputIssue(
  settings: AudioSettings,
  capabilities?: AudioControlCapabilities,
): string | undefined {
  for (const name of ['speed', 'pitch'] as const) {
    if (!isNeutralOrWithin(name, settings, capabilities))
      return `${NEUTRAL_LABELS[name]}不在当前执行模型支持的范围内。`;
  }
  const { emotion, duration } = settings;
  if (emotion && !NEUTRAL_EMOTIONS.includes(emotion) && !offersEmotion(capabilities, emotion))
    return '当前执行模型不支持已选情绪。';
  if (capabilities?.duration && isGiven(duration) && !isWithin(capabilities.duration, duration))
    return '时长不在当前执行模型支持的范围内。';
  return controlValuesIssue(settings.controls ?? settings.audioControls, capabilities);
}

/** What to lay over a node's data so that the model supports it. A field without a value is to be removed. */
export function audioControlResetPatch(
  settings: AudioSettings,
  capabilities?: AudioControlCapabilities,
): JsonObject {
  const patch: JsonObject = {};
  for (const name of ['speed', 'pitch'] as const) {
    if (isNeutralOrWithin(name, settings, capabilities)) continue;
    const { minimum, maximum } = capabilities?.[name] || { minimum: -Infinity, maximum: Infinity };
    patch[name] = Math.min(Math.max(minimum, NEUTRAL[name]), maximum);
  }
  const { emotion, duration } = settings;
  if (emotion && !offersEmotion(capabilities, emotion)) patch.emotion = undefined;
  if (capabilities?.duration && !isWithin(capabilities.duration, duration))
    patch.duration = capabilities.duration.minimum;
  const values = objectOf(settings.audioControls);
  const entries = Object.entries(values);
  const kept = entries.filter(([key, value]) => {
    const control = definitionOf(capabilities, key);
    return control && isActive(control, values, capabilities) && audioControlValueValid(control, value);
  });
  if (kept.length < entries.length) patch.audioControls = Object.fromEntries(kept);
  return patch;
}

function controlValuesIssue(values: unknown, capabilities?: AudioControlCapabilities): string | undefined {
  if (!audioControlValuesWellFormed(values)) return '当前模型参数无效。';
  for (const [key, value] of Object.entries(values ?? {})) {
    const control = definitionOf(capabilities, key);
    const isOffered = control && isActive(control, values, capabilities);
    if (isOffered && audioControlValueValid(control, value)) continue;
    return isOffered && 'minimum' in control
      ? `参数 ${key} 不在当前模型支持的范围或步长内。`
      : `当前执行模型不支持参数 ${key} 或其数值。`;
  }
  return undefined;
}

const isActive = (
  control: AudioControlDefinition,
  values: unknown,
  capabilities?: AudioControlCapabilities,
) => audioControlActive(control, values as AudioControlValues | undefined, capabilities);

const isGiven = (value: unknown): boolean => value !== undefined && value !== null;

const isWithin = ({ minimum, maximum }: AudioControlRange, value: unknown): value is number =>
  isFiniteNumber(value) && value >= minimum && value <= maximum;

function isNeutralOrWithin(
  name: keyof typeof NEUTRAL,
  settings: AudioSettings,
  capabilities?: AudioControlCapabilities,
): boolean {
  const value = settings[name] ?? NEUTRAL[name];
  const offered = capabilities?.[name];
  return offered ? isWithin(offered, value) : value === NEUTRAL[name];
}

const offersEmotion = (capabilities: AudioControlCapabilities | undefined, emotion: unknown): boolean =>
  (capabilities?.emotion || undefined)?.options.some(({ value }) => value === emotion) ?? false;

const definitionOf = (capabilities: AudioControlCapabilities | undefined, key: string) =>
  capabilities?.controls?.find((control) => control.key === key);

const own = (values: AudioControlValues | undefined, key: string): AudioControlValue | undefined =>
  values && Object.hasOwn(values, key) ? values[key] : undefined;

function isValue(value: unknown): boolean {
  return typeof value === 'boolean' || isFiniteNumber(value) || isPlainText(value, MAX_TEXT_LENGTH);
}

/** Tabs and line breaks are its only control characters. */
export const isPlainText = (value: unknown, maxLength: number): boolean =>
  isTextUpTo(value, maxLength) && !FORBIDDEN_CHARACTERS.test(value);

// The checks of a declaration. They answer the normal form of what they are given, or throw.

function ensure(holds: boolean): asserts holds {
  if (!holds) throw new Error('AUDIO_CONTROL_CAPABILITIES_INVALID');
}

const supported = <T>(value: unknown, check: (value: unknown) => T): T | false | undefined =>
  value === undefined || value === false ? value : check(value);

function range(value: unknown): AudioControlRange {
  ensure(hasOnly(value, RANGE_FIELDS));
  const { minimum, maximum, step, unit } = value;
  ensure(isFiniteNumber(minimum) && isFiniteNumber(maximum) && maximum >= minimum);
  ensure(step === undefined || (isFiniteNumber(step) && step > 0 && step <= maximum - minimum));
  ensure(unit === undefined || isLabel(unit));
  return { minimum, maximum, ...withoutAbsent({ step, unit }) };
}

function positiveRange(value: unknown): AudioControlRange {
  const checked = range(value);
  ensure(checked.minimum > 0);
  return checked;
}

function emotions(value: unknown): { options: AudioControlOption[] } {
  ensure(hasOnly(value, ['options']));
  return { options: optionList(value.options) };
}

function optionList(value: unknown): AudioControlOption[] {
  ensure(Array.isArray(value) && value.length > 0 && value.length <= MAX_OPTIONS);
  const options = value.map((option: unknown) => {
    ensure(hasOnly(option, ['value', 'label']) && isLabel(option.value) && isLabel(option.label));
    return { value: option.value, label: option.label };
  });
  ensure(new Set(options.map((option) => option.value)).size === options.length);
  return options;
}

function definitions(value: unknown): AudioControlDefinition[] {
  ensure(Array.isArray(value) && value.length <= MAX_CONTROLS);
  const controls = value.map(definition);
  ensure(new Set(controls.map(({ key }) => key)).size === controls.length);
  for (const { when } of controls) {
    const gate = when && controls.find(({ key }) => key === when.key);
    ensure(!when || (gate?.type === 'boolean' && gate.default !== undefined));
  }
  return controls;
}

function definition(value: unknown): AudioControlDefinition {
  ensure(hasOnly(value, DEFINITION_FIELDS));
  const { key, label, type, integer, presentation, when } = value;
  ensure(typeof key === 'string' && CONTROL_KEY.test(key) && !RESERVED_KEYS.includes(key) && isLabel(label));
  const ofType = typeFields(type, value);
  ensure(integer === undefined || (type === 'number' && typeof integer === 'boolean'));
  ensure(!integer || ['minimum', 'maximum', 'step'].every((name) => isAbsentOrWhole(ofType[name])));
  ensure(presentation === undefined || presentation === 'primary' || presentation === 'advanced');
  const control = {
    key,
    label,
    type,
    ...ofType,
    ...withoutAbsent({ integer, presentation, default: value.default }),
  } as AudioControlDefinition;
  ensure(value.default === undefined || audioControlValueValid(control, value.default));
  if (when === undefined) return control;
  ensure(type !== 'boolean' && hasOnly(when, ['key', 'value']));
  ensure(typeof when.key === 'string' && typeof when.value === 'boolean');
  return { ...control, when: { key: when.key, value: when.value } };
}

function typeFields(type: unknown, value: JsonObject): JsonObject {
  switch (type) {
    case 'number':
      return { ...range(withoutAbsent(Object.fromEntries(RANGE_FIELDS.map((name) => [name, value[name]])))) };
    case 'select':
      return { options: optionList(value.options) };
    case 'text': {
      const { maxLength } = value;
      ensure(
        Number.isSafeInteger(maxLength) && Number(maxLength) >= 1 && Number(maxLength) <= MAX_TEXT_LENGTH,
      );
      return { maxLength };
    }
    default:
      ensure(type === 'boolean');
      return {};
  }
}

const isAbsentOrWhole = (value: unknown): boolean => value === undefined || Number.isSafeInteger(value);

const isLabel = (value: unknown): value is string =>
  isTextUpTo(value, 80) && value !== '' && value.trim() === value && !hasControlCharacter(value);
