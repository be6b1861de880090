// Where an edge that is dragged stays: at other edges, at the playhead, at markers and at the beginning.
import { clipsOf, endOf, type Film } from './film.ts';

export const edgesOf = (film: Film, without: ReadonlySet<string> = new Set()): number[] => [
  0,
  ...clipsOf(film)
    .filter(({ id }) => !without.has(id))
    .flatMap((clip) => [clip.startTime, endOf(clip)]),
];

/** How far the nearest place is from any of these times; nothing where none is near enough. */
export function snapBy(
  times: readonly number[],
  places: readonly number[],
  reach: number,
): number | undefined {
  let best: number | undefined;
  for (const time of times) {
    for (const place of places) {
      const distance = place - time;
      if (Math.abs(distance) <= reach && (best === undefined || Math.abs(distance) < Math.abs(best)))
        best = distance;
    }
  }
  return best;
}
