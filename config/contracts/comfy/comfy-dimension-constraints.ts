// Whole numbers that a model accepts as width and height, and the nearest ones to what was wanted.
import { failure } from '../failure.ts';

/**
 * Steps are counted from min, or from 0 without one: with min 64 and step 32, 96 fits and 80
 * doesn't.
 */
export interface IntegerConstraint {
  min?: number;
  max?: number;
  step?: number;
}

export interface Dimensions {
  width: number;
  height: number;
}

const LONGEST_EDGES: Readonly<Record<string, number>> = { '1K': 1024, '2K': 2048, '4K': 4096, '8K': 8192 };
const SMALLEST_EDGE = 64;
const RATIO_STEP = 8;

export function onGrid(value: unknown, { min, max, step }: IntegerConstraint): value is number {
  if (typeof value !== 'number' || !Number.isInteger(value)) return false;
  if ((min !== undefined && value < min) || (max !== undefined && value > max)) return false;
  return step === undefined || (value - (min ?? 0)) % step === 0;
}

/** At most four, the closest first; none for a value far outside the limits. */
export function nearby(value: number, constraint: IntegerConstraint): number[] {
  if (!Number.isFinite(value)) return [];
  const { min: base = 0, step = 1 } = constraint;
  // The last step at or below the value. For 1000 with min 64 and step 32 it is step 29, or 992;
  // the candidates 960, 992, 1024 and 1056 are then sorted by distance, and of two equally near
  // the smaller comes first.
  const centre = Math.floor((value - base) / step);
  const distance = (candidate: number) => Math.abs(candidate - value);
  return [-1, 0, 1, 2]
    .map((offset) => base + (centre + offset) * step)
    .filter((candidate) => onGrid(candidate, constraint))
    .sort((one, other) => distance(one) - distance(other) || one - other);
}

/** The accepted pair that looks most like the wanted one: close in size and in shape. */
export function dimensionSuggestion(
  width: number,
  height: number,
  widthConstraint: IntegerConstraint,
  heightConstraint: IntegerConstraint,
): Dimensions | undefined {
  // The scores divide by these numbers and take a logarithm, so zero, negative and NaN sizes have
  // to stop here.
  if (!(Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0)) return undefined;
  const area = width * height;
  // Scores up to 16 pairs, lower being better. Errors are relative to the wanted edge, and the
  // logarithm makes too wide and too narrow count alike. The small share for the area mainly
  // separates close pairs.
  const pairs = nearby(width, widthConstraint).flatMap((w) =>
    nearby(height, heightConstraint).map((h) => ({
      width: w,
      height: h,
      score:
        ((w - width) / width) ** 2 +
        ((h - height) / height) ** 2 +
        0.25 * Math.log(w / h / (width / height)) ** 2 +
        (0.01 * Math.abs(w * h - area)) / area,
    })),
  );
  // No pairs, as when one edge is far outside its limits, leave best undefined.
  const [best] = pairs.sort(
    (one, other) => one.score - other.score || one.width * one.height - other.width * other.height,
  );
  return best && { width: best.width, height: best.height };
}

/**
 * The longer edge is kept as given and only the shorter one is rounded to 8: 3:2 at 1024 gives
 * 682.67, so 680. At 256, 1:8 would give 32, which is raised to 64.
 */
export function mediaRatioDimensions(ratio = '1:1', longEdge = 512): Dimensions {
  const [across = Number.NaN, down = Number.NaN] = ratio.split(':').map(Number);
  // Catches a missing part, NaN and 0 alike, so a ratio such as "wide" gives a square.
  if (!across || !down) return { width: longEdge, height: longEdge };
  const short = (share: number) =>
    Math.max(SMALLEST_EDGE, Math.round((longEdge * share) / RATIO_STEP) * RATIO_STEP);
  return across >= down
    ? { width: longEdge, height: short(down / across) }
    : { width: short(across / down), height: longEdge };
}

export function mediaResolutionLongestEdge(resolution: string): number {
  // Asks for own keys only, so that a word like "constructor" doesn't find an inherited member.
  // The case counts: "2k" is refused.
  const edge = Object.hasOwn(LONGEST_EDGES, resolution) ? LONGEST_EDGES[resolution] : undefined;
  if (edge === undefined) {
    throw failure('picture_resolution_unknown');
  }
  return edge;
}
