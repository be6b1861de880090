// What a model or provider accepts of the settings of a sound, and what a request may carry for them. The page, the host and
// the server ask the same rules, so that what one accepted is never refused by the next.
import { hasOnly, isFiniteNumber, type JsonObject, objectOf, withoutAbsent } from '../json-values.ts';
import {
  type AudioControlDefinition,
  type AudioControlOption,
  type AudioControlRange,
  audioControlActive,
  audioControlValuesWellFormed,
  declaredControl,
  declaredControls,
  declaredOptions,
  declaredRange,
  ensureDeclared,
} from './declared-controls.ts';
import { type ControlValues, type ModelControl, takesValue } from './model-controls.ts';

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

const CAPABILITY_FIELDS = ['inlineDirections', 'speed', 'pitch', 'duration', 'emotion', 'controls'];
const NEUTRAL = { speed: 1, pitch: 0 } as const;
const NEUTRAL_LABELS = { speed: '语速', pitch: '音高' } as const;
const NEUTRAL_EMOTIONS: readonly unknown[] = ['neutral', 'natural'];

/** The declaration in its normal form, sharing nothing with what was given. */
export function validateAudioCapabilities(value: unknown): AudioControlCapabilities | undefined {
  if (value === undefined) return undefined;
  ensureDeclared(hasOnly(value, CAPABILITY_FIELDS));
  const { inlineDirections, speed, pitch, duration, emotion, controls } = value;
  ensureDeclared(inlineDirections === undefined || typeof inlineDirections === 'boolean');
  return withoutAbsent({
    inlineDirections,
    speed: supported(speed, positiveRange),
    pitch: supported(pitch, declaredRange),
    duration: supported(duration, positiveRange),
    emotion: supported(emotion, emotions),
    controls: controls === undefined ? undefined : declaredControls(controls),
  });
}

const supported = <T>(value: unknown, check: (value: unknown) => T): T | false | undefined =>
  value === undefined || value === false ? value : check(value);

function positiveRange(value: unknown): AudioControlRange {
  const range = declaredRange(value);
  ensureDeclared(range.minimum > 0);
  return range;
}

function emotions(value: unknown): { options: AudioControlOption[] } {
  ensureDeclared(hasOnly(value, ['options']));
  return { options: declaredOptions(value.options) };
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
  const values = objectOf(settings.audioControls) as ControlValues;
  const controls = controlsOf(capabilities);
  const entries = Object.entries(values);
  const kept = entries.filter(([key, value]) => {
    const control = offeredControl(controls, key, values);
    return control && takesValue(control, value);
  });
  if (kept.length < entries.length) patch.audioControls = Object.fromEntries(kept);
  return patch;
}

function controlValuesIssue(values: unknown, capabilities?: AudioControlCapabilities): string | undefined {
  if (!audioControlValuesWellFormed(values)) return '当前模型参数无效。';
  const controls = controlsOf(capabilities);
  for (const [key, value] of Object.entries(values ?? {})) {
    const control = offeredControl(controls, key, values);
    if (control && takesValue(control, value)) continue;
    return control?.minimum === undefined
      ? `当前执行模型不支持参数 ${key} 或其数值。`
      : `参数 ${key} 不在当前模型支持的范围或步长内。`;
  }
  return undefined;
}

const controlsOf = ({ controls = [] }: AudioControlCapabilities = {}): ModelControl[] =>
  controls.map(declaredControl);

const offeredControl = (controls: readonly ModelControl[], key: string, values?: ControlValues) =>
  controls.find((control) => control.id === key && audioControlActive(control, values, controls));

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
