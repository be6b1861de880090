interface Timed {
  time: number;
}

export interface KeyframeSegment<Keyframe> {
  before: Keyframe;
  after: Keyframe;
  /** From 0 to 1 between the two. */
  progress: number;
}

/** The keyframes around a time; outside of all, the nearest one on both sides. They are sorted, and at least one. */
export function keyframeSegment<Keyframe extends Timed>(
  time: number,
  keyframes: readonly Keyframe[],
): KeyframeSegment<Keyframe> {
  let low = 0;
  let high = keyframes.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (keyframes[middle]!.time >= time) high = middle;
    else low = middle + 1;
  }
  const before = keyframes[Math.max(0, low - 1)]!;
  const after = keyframes[Math.min(low, keyframes.length - 1)]!;
  const progress = before === after ? 0 : (time - before.time) / (after.time - before.time);
  return { before, after, progress };
}
