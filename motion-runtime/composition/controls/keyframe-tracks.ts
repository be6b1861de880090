// Keyframes of one parameter, or of any other thing that changes with time.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MotionKeyframe } from '../../../config/contracts/motion/pro-document.ts';
import type { ParameterAnimation } from '../instances/component-definition.ts';
import { type AnimationLoop, isAnimationLoop } from '../timing/animation-loop.ts';
import { isParameterEasing } from '../timing/easing.ts';
import type { CommandContext } from './command-context.ts';

export interface KeyframeTrack {
  keyframes: MotionKeyframe[];
  loop?: AnimationLoop;
}

type Checked = (value: unknown) => unknown;

export const newKeyframe = (time: number, value: unknown, easing: unknown = 'linear'): MotionKeyframe => ({
  id: crypto.randomUUID(),
  time,
  value,
  easing,
});

export const sortTrack = ({ keyframes }: KeyframeTrack): void =>
  void keyframes.sort((one, other) => one.time - other.time);

/** Nothing when none is given. */
export function easingOf(given: unknown, { easing }: Pick<CommandContext, 'easing'>): unknown {
  if (given !== undefined && !easing(given)) throw new Error('控件关键帧缓动无效。');
  return given;
}

/** There is one keyframe at a time; one that stands there already keeps its name. */
export function setKeyframe(track: KeyframeTrack, time: number, value: unknown, easing?: unknown): void {
  const kept = track.keyframes.find((keyframe) => keyframe.time === time);
  if (kept) Object.assign(kept, { value }, easing !== undefined && { easing });
  const set = kept ?? newKeyframe(time, value, easing);
  track.keyframes = [...track.keyframes.filter((keyframe) => keyframe.time !== time), set];
  sortTrack(track);
}

export function keyframeAt(
  track: KeyframeTrack,
  { keyframeId }: JsonObject,
  time: () => number,
): MotionKeyframe {
  const isMeant = keyframeId === undefined ? at(time()) : ({ id }: MotionKeyframe) => id === keyframeId;
  const found = track.keyframes.find(isMeant);
  if (!found) throw new Error('控件关键帧已不存在。');
  return found;
}

const at =
  (time: number) =>
  (keyframe: MotionKeyframe): boolean =>
    keyframe.time === time;

export function removeKeyframe(track: KeyframeTrack, command: JsonObject, time: () => number): void {
  const removed = keyframeAt(track, command, time);
  track.keyframes = track.keyframes.filter((keyframe) => keyframe !== removed);
}

/** Its time stays. */
export function editKeyframe(
  track: KeyframeTrack,
  command: JsonObject,
  time: () => number,
  context: Pick<CommandContext, 'easing'>,
  checked: Checked,
): void {
  const edited = keyframeAt(track, command, time);
  if (Object.hasOwn(command, 'value')) edited.value = checked(command.value);
  const easing = easingOf(command.easing, context);
  if (easing !== undefined) edited.easing = easing;
}

export function setLoop(track: KeyframeTrack, loop: unknown): void {
  if (loop === null) delete track.loop;
  else if (isAnimationLoop(loop)) track.loop = { start: loop.start, end: loop.end, mode: loop.mode };
  else throw new Error('控件循环区间无效。');
}

/** The track that a component has from the start, with keyframes of its own. Nothing when it has none. */
export function trackOf(animation: ParameterAnimation | undefined): KeyframeTrack | undefined {
  if (!animation?.keyframes.length) return undefined;
  const keyframes = animation.keyframes.map(({ time, value, easing }) =>
    newKeyframe(time, value, isParameterEasing(easing) ? easing : 'linear'),
  );
  const { loop } = animation;
  return { keyframes, ...(isAnimationLoop(loop) && { loop: { ...loop } }) };
}

export type TrackHolder = Record<string, KeyframeTrack>;

const RESERVED = ['__proto__', 'constructor', 'prototype'];

/** Does the change to the named track, which is made for it, and taken away when nothing is left of it. */
export function changeTrack(tracks: TrackHolder, name: string, change: (track: KeyframeTrack) => void): void {
  if (RESERVED.includes(name)) throw new Error('控件关键帧通道无效。');
  const track = Object.hasOwn(tracks, name) ? tracks[name]! : { keyframes: [] };
  tracks[name] = track;
  change(track);
  if (track.keyframes.length === 0 && !track.loop) delete tracks[name];
}
