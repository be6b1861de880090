// The poles of a panorama, where it is mended, and how wide around them.
import type { JsonObject } from '../../json-values.ts';
import { refused } from './checks.ts';
import { IMAGE_PROCESSING, type PanoramaRange } from './table.ts';

/**
 * Keyed by unknown so that a setting of any type can be looked up as it came; what is no key gives
 * undefined and is refused below.
 */
const POLES: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['both', ['zenith', 'nadir']],
  ['zenith', ['zenith']],
  ['nadir', ['nadir']],
]);
const WIDEST_HALF_VIEW = 80;

export function panoramaFields(settings: JsonObject): JsonObject {
  const { projectionDirectory, defaultRange, ranges } = IMAGE_PROCESSING.panoramaRepair;
  const { panoramaRepairPole = 'both', panoramaRepairRange = defaultRange } = settings;
  const poles = POLES.get(panoramaRepairPole);
  if (!poles) throw refused('panorama_poles_unknown');
  // Own keys only: a name such as "toString" would otherwise find something inherited and pass for
  // a range.
  const range =
    typeof panoramaRepairRange === 'string' && Object.hasOwn(ranges, panoramaRepairRange)
      ? ranges[panoramaRepairRange]
      : undefined;
  if (!range) throw refused('panorama_range_unknown');
  if (!isSound(range)) throw refused('panorama_range_damaged');
  // The list is copied so that no recipe shares the array in POLES.
  return { projectionDirectory, ...range, poles: [...poles] };
}

/**
 * The angles must nest: feather inside radius, radius inside half the view. For 4, 20 and 60
 * degrees that is 0 < 4 < 20 < 30 < 80. NaN fails each comparison.
 */
function isSound({ patchSize, fieldOfView, radiusDegrees, featherDegrees }: PanoramaRange): boolean {
  return (
    Number.isInteger(patchSize) &&
    patchSize >= 8 &&
    patchSize <= 1024 &&
    featherDegrees > 0 &&
    featherDegrees < radiusDegrees &&
    radiusDegrees < fieldOfView / 2 &&
    fieldOfView / 2 < WIDEST_HALF_VIEW
  );
}
