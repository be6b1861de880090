// Which moment of a film or an animated picture belongs to a time of the composition.
export interface MediaTiming {
  startFrom?: number;
  playbackRate?: number;
  holdAt?: number;
  loop?: boolean;
}

/** In seconds. */
export const resolveVideoTime = (
  time: number,
  { startFrom = 0, playbackRate = 1, holdAt }: MediaTiming = {},
): number => holdAt ?? startFrom + time * playbackRate;

/** Always within the length, also before the beginning. */
export const aroundLoop = (time: number, length: number): number => ((time % length) + length) % length;
