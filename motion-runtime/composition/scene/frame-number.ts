/** Times are fractions that may lie a hair below their frame. */
const HAIR = 0.0000001;

export const frameAt = (time: number, fps: number): number => Math.floor(time * fps + HAIR);

/** The time since a start. Where the next one begins the last one has ended, to the frame. */
export function timeSince(start: number, time: number): number {
  const since = time - start;
  return Math.abs(since) < HAIR ? 0 : since;
}

export const isWithin = (since: number, duration?: number): boolean =>
  since >= 0 && (duration === undefined || since < duration - HAIR);
