// Where each followed object was in each frame of a video, as the tracking program writes it down.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';

export interface VideoTrackingTrace {
  version: 1;
  sourceSha256: string;
  recipeSha256: string;
  fps: number;
  sourceSize: [width: number, height: number];
  recipe: { targets: { id: string; label: string }[] };
  /**
   * The list index equals the frame number, and each frame holds one place for each target of the
   * recipe. isTrace enforces both.
   */
  frames: { frame: number; time: number; targets: TrackedTarget[] }[];
  summary?: unknown;
}

export interface TrackedTarget {
  id: string;
  /** Fractions of the picture; top left, top right, bottom right, bottom left. */
  quad: [x: number, y: number][];
  /** "hidden" and "lost" are not shown. */
  state: string;
}

/**
 * In seconds. At 30 fps frame 1 belongs at 0.03333, so a time rounded to 0.033 still passes, while
 * 0.035 does not.
 */
const TOLERANCE = 0.001;

/**
 * Returns the very object it was given once isTrace has accepted it. Nothing is copied, filled in
 * or corrected, and any mismatch ends in the same failure.
 */
export function validateTrackingTrace(
  trace: unknown,
  provenance: { sourceSha256?: unknown; recipeSha256?: unknown },
): VideoTrackingTrace {
  if (isTrace(objectOf(trace), provenance)) return trace as VideoTrackingTrace;
  throw failure('tracking_data_incomplete');
}

function isTrace(
  trace: JsonObject,
  { sourceSha256, recipeSha256 }: { sourceSha256?: unknown; recipeSha256?: unknown },
): boolean {
  const { version, fps, sourceSize, recipe, frames } = trace;
  const { targets } = objectOf(recipe);
  // Both hashes must equal those of the provenance, so that a well-formed trace of another video
  // or recipe is refused too.
  const isBound = version === 1 && trace.sourceSha256 === sourceSha256 && trace.recipeSha256 === recipeSha256;
  // A rate above zero also keeps the division by fps further down finite.
  if (!isBound || !isFiniteNumber(fps) || fps <= 0 || fps > 120) return false;
  const isSide = (side: unknown) => Number.isInteger(side) && Number(side) >= 16 && Number(side) <= 16_384;
  if (!Array.isArray(sourceSize) || sourceSize.length !== 2 || !sourceSize.every(isSide)) return false;
  // Neither list may be empty. 18,000 frames are ten minutes at 30 fps.
  if (!isListUpTo(targets, 10) || !isListUpTo(frames, 18_000)) return false;
  const isNamed = (target: unknown) =>
    isObject(target) && typeof target.id === 'string' && typeof target.label === 'string';
  // A repeated id makes the set smaller than the list, which the next line refuses.
  const ids = new Set(targets.map((target) => objectOf(target).id));
  if (!targets.every(isNamed) || ids.size !== targets.length) return false;
  return frames.every((each, index) => {
    const { frame, time, targets: places } = objectOf(each);
    // Frames start at 0 and leave no gap. Each time is compared with index / fps rather than with
    // the frame before, so small errors can't add up.
    const isInTime = frame === index && isFiniteNumber(time) && Math.abs(time - index / fps) <= TOLERANCE;
    if (!isInTime || !Array.isArray(places) || places.length !== ids.size || !places.every(isPlace))
      return false;
    // Equal size and being a subset together mean that each target occurs exactly once. With
    // targets a and b, the places a, a give a set of one and are refused.
    const named = new Set(places.map(({ id }) => id));
    return named.size === ids.size && named.isSubsetOf(ids);
  });
}

const isListUpTo = (value: unknown, most: number): value is unknown[] =>
  Array.isArray(value) && value.length > 0 && value.length <= most;

/**
 * Four corners of two finite numbers each. They need not lie between 0 and 1, so an object that
 * reaches beyond the picture passes.
 */
const isPlace = (place: unknown): boolean => {
  const { quad } = objectOf(place);
  const isCorner = (corner: unknown) =>
    Array.isArray(corner) && corner.length === 2 && corner.every(isFiniteNumber);
  return Array.isArray(quad) && quad.length === 4 && quad.every(isCorner);
};
