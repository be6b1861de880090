// Places of the film that somebody wants to find again.
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { newId } from '../../../config/contracts/plugins/clip-project/timeline-clips.ts';

export interface Marker extends JsonObject {
  readonly id: string;
  readonly time: number;
  readonly label: string;
}

/**
 * Records without a finite time are left out, and a label that is missing becomes text. Sorting
 * works on the new list, so the one in the project keeps its order.
 */
export const markersOf = ({ markers }: JsonObject): Marker[] =>
  listOf(markers)
    .filter(isObject)
    .filter(({ time }) => isFiniteNumber(time))
    .map((marker) => ({ ...marker, label: textOf(marker.label) }) as Marker)
    .sort((one, other) => one.time - other.time);

/**
 * Stored in the order given; markersOf sorts when reading.
 */
export const withMarkers = (project: JsonObject, markers: readonly Marker[]): JsonObject => ({
  ...project,
  markers,
});

/** One there goes, and where there is none comes one. */
export function toggledMarker(project: JsonObject, time: number, frame: number): JsonObject {
  const markers = markersOf(project);
  // Within half a frame counts as the same place: with frames of 0.04, a marker at 2.01 goes for
  // time 2, one at 2.03 stays. Several that near go together.
  const others = markers.filter((marker) => Math.abs(marker.time - time) >= frame / 2);
  const isTaken = others.length < markers.length;
  return withMarkers(
    project,
    isTaken ? others : [...others, { id: newId('marker', undefined), time, label: '' }],
  );
}
