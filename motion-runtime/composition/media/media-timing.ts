// Which moment of a film or an animated picture belongs to a time of the composition.
export interface MediaTiming {
  startFrom?: number;
  playbackRate?: number;
  holdAt?: number;
  loop?: boolean;
}

/** In seconds. */
export function resolveVideoTime(
  time: number,
  { startFrom = 0, playbackRate = 1, holdAt }: MediaTiming,
): number {
  return holdAt ?? startFrom + time * playbackRate;
}
