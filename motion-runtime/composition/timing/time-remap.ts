// Curves of plain numbers, as they tell which moment of a component is shown when.
import { evaluateEasing } from './easing.ts';
import { keyframeSegment } from './keyframe-segment.ts';

/** The part `from` … `to` of an easing; `scale` is the change that the whole easing would make. */
export interface CurveSlice {
  from: number;
  to: number;
  scale: number;
  easing: unknown;
}

export interface NumericKeyframe {
  time: number;
  value: number;
  easing?: unknown;
  curveSlice?: CurveSlice;
}

export type Ease = (easing: unknown, progress: number) => number;

/** Before the first keyframe its value holds, after the last one the last. Without keyframes the time itself is the answer. */
export function sampleKeyframeTrack(
  time: number,
  keyframes: readonly NumericKeyframe[],
  ease: Ease = evaluateEasing,
): number {
  if (keyframes.length === 0) return time;
  const { before, after, progress } = keyframeSegment(time, keyframes);
  if (before === after) return before.value;
  const { curveSlice: slice } = before;
  const change = after.value - before.value;
  if (!slice) return before.value + change * ease(before.easing, progress);
  // A straight line, and what this part of the curve strays from its own chord.
  const at = (place: number) => ease(slice.easing, place);
  const low = at(slice.from);
  const high = at(slice.to);
  const here = at(slice.from + (slice.to - slice.from) * progress);
  return before.value + change * progress + slice.scale * (here - low - (high - low) * progress);
}

/** Which moment a remap shows at a time. */
export const evaluateTimeRemap = (
  remap: { keyframes: readonly NumericKeyframe[] } | null | undefined,
  time: number,
): number => sampleKeyframeTrack(time, remap?.keyframes ?? []);

/** The same between two keyframes that follow each other. */
export const evaluateTimeRemapSegment = (
  before: NumericKeyframe,
  after: NumericKeyframe,
  time: number,
): number => sampleKeyframeTrack(time, [before, after]);
