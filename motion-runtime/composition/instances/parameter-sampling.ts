// What a component is given at a time: its parameters with their keyframes, its children, and what it works out from them.
import { isObject } from '../../../config/contracts/json-values.ts';
import { type ProControlStateEntry, proControlKey } from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import { mapAnimationTime } from '../timing/animation-loop.ts';
import { evaluateEasing } from '../timing/easing.ts';
import { keyframeSegment } from '../timing/keyframe-segment.ts';
import { interpolateValue } from '../values/interpolate-value.ts';
import {
  type InstanceBinding,
  type InstanceProps,
  isComponentParameter,
  type ParameterAnimation,
  type ParameterSetting,
} from './component-definition.ts';
import { childBindings } from './instance-binding.ts';

/**
 * Works out the props of an instance for one moment. `instanceProps` binds child components,
 * samples the other parameters, and lets computed ones run last over the result. For each sampled
 * parameter one source of keyframes is chosen: a control value first, then the saved tracks, then
 * the default animation if nothing is saved. `trackValue` reads the chosen track and falls back to
 * the static value when it has no keyframes.
 */
export type ControlValues = ReadonlyMap<string, ProControlStateEntry>;

export function instanceProps(
  binding: InstanceBinding,
  time: number,
  controlValues: ControlValues,
  document?: MotionProDocument,
): InstanceProps {
  const { definition, saved } = binding;
  // Names that aren't declared pass through from here, and for them the parent's props win over
  // saved values. Declared ones are overwritten below, where `staticValue` puts the saved value
  // first.
  const props: InstanceProps = { ...saved?.values, ...binding.props };
  for (const [name, setting] of Object.entries(definition.parameters)) {
    if (isComponentParameter(setting)) {
      const children = childBindings(binding, name, setting, document);
      props[name] = setting.kind === 'component' ? children[0] : children;
    } else props[name] = sampleParameter(binding, name, time, controlValues);
  }
  const sampleNumber = (name: string, at: number) =>
    Number(sampleParameter(binding, name, at, controlValues));
  // Order matters: each result is written into `props`, so a later entry sees those before it.
  // `sampleNumber` reads from the binding instead and doesn't see them.
  for (const { parameter, evaluate } of definition.computed ?? []) {
    props[parameter] = evaluate(props, { time, sampleNumber });
  }
  return props;
}

export function sampleParameter(
  binding: InstanceBinding,
  name: string,
  time: number,
  controlValues: ControlValues,
): unknown {
  const { definition, saved, path } = binding;
  const setting = settingOf(binding, name);
  const base = staticValue(binding, name);
  const kept =
    definition.id && controlValues.size > 0
      ? controlValues.get(proControlKey(path, definition.id, name))
      : undefined;
  // A control value ends the search, so saved tracks aren't consulted. Its keyframes are joined
  // with those of the source.
  if (kept) return trackValue(keptAnimation(setting, kept), time, kept.value ?? base);
  if (!saved) return withEffectTracks(setting, trackValue(setting?.defaultAnimation, time, base), time);
  // Once there is a record, a parameter without a track in it stands still at its static value;
  // the default animation is not brought back.
  const track = Object.hasOwn(saved.tracks, name) ? saved.tracks[name] : undefined;
  return withEffectTracks(setting, trackValue(track as ParameterAnimation | undefined, time, base), time);
}

export const settingOf = ({ definition }: InstanceBinding, name: string): ParameterSetting | undefined =>
  Object.hasOwn(definition.parameters, name) ? definition.parameters[name] : undefined;

/** Without keyframes. */
export function staticValue(binding: InstanceBinding, name: string): unknown {
  const { props, saved } = binding;
  // Being present is enough here, so a saved null counts. Among the props below, null gives way to
  // the default.
  if (saved && Object.hasOwn(saved.values, name)) return saved.values[name];
  const setting = settingOf(binding, name);
  return props[name] ?? setting?.default ?? setting?.initial;
}

/** Older packages keep their own keyframes over those of the source: one of the same time takes its place. */
export function keptAnimation(
  setting: ParameterSetting | undefined,
  kept?: ProControlStateEntry,
): ParameterAnimation {
  const { keyframes = [], loop } = setting?.defaultAnimation ?? {};
  const byTime = new Map(keyframes.map((keyframe) => [keyframe.time, keyframe]));
  // Fields merge one by one: `{ time: 1, value: 10, easing }` with a kept `{ time: 1, value: 20 }`
  // gives value 20 and the source's easing.
  for (const key of kept?.keys ?? []) byTime.set(key.time, { ...byTime.get(key.time), ...key });
  return { keyframes: [...byTime.values()].sort((one, other) => one.time - other.time), loop };
}

function trackValue(track: ParameterAnimation | undefined, time: number, base: unknown): unknown {
  const keyframes = track?.keyframes ?? [];
  if (keyframes.length === 0) return base;
  const { before, after, progress } = keyframeSegment(mapAnimationTime(time, track?.loop), keyframes);
  // Outside of all keyframes, both are the nearest one.
  if (before === after) return before.value;
  // The easing of the earlier keyframe shapes the way to the next one.
  return interpolateValue(before.value, after.value, evaluateEasing(before.easing, progress));
}

/** Each effect of a stack may have keyframes of its own. */
function withEffectTracks(setting: ParameterSetting | undefined, value: unknown, time: number): unknown {
  if (setting?.kind !== 'effects' || !Array.isArray(value)) return value;
  return value.map((effect) => {
    if (!isObject(effect)) return effect;
    const sampled = { ...effect };
    const params: Record<string, unknown> = isObject(effect.params) ? { ...effect.params } : {};
    for (const [name, track] of Object.entries(isObject(effect.tracks) ? effect.tracks : {})) {
      // A track named `intensity` writes to the effect itself, one named `radius` to its `params`.
      // Both are copies, so the sampled values don't flow back into the stack they came from.
      const holder = name === 'enabled' || name === 'intensity' ? sampled : params;
      holder[name] = trackValue(track as ParameterAnimation, time, holder[name]);
    }
    return { ...sampled, params };
  });
}
