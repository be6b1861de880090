import type { Size } from '../canvas-document.ts';
import { isFiniteNumber, isPositiveWhole, type JsonObject, objectOf, textOf } from '../json-values.ts';

export const USUAL_RATIOS = ['1:1', '4:3', '3:4', '3:2', '2:3', '16:9', '9:16'];
/** Noted for a picture that nobody has measured yet. */
export const UNMEASURED_RATIO = '16:9';

/** The exact ratio, never a near preset; nothing for sizes that are not whole pixels. */
export function mediaAspectRatio(width: unknown, height: unknown): string | undefined {
  if (!isPositiveWhole(width) || !isPositiveWhole(height)) return undefined;
  const divisor = greatestCommonDivisor(width, height);
  return `${width / divisor}:${height / divisor}`;
}

function greatestCommonDivisor(a: number, b: number): number {
  return b === 0 ? a : greatestCommonDivisor(b, a % b);
}

/** The ratio that the data of a node ask for, which they may hold under either name; empty without one. */
export function ratioAskedFor({ aspectRatio, ratio, mediaDimensions }: Readonly<JsonObject>): string {
  const { width, height } = objectOf(mediaDimensions);
  // Whoever chooses one writes it under both names.
  const isMeasuredSince = !ratio && aspectRatio === UNMEASURED_RATIO && isFiniteNumber(width);
  const own = isMeasuredSince && isFiniteNumber(height) ? nearestRatio({ width, height }) : undefined;
  return own ?? (textOf(aspectRatio) || textOf(ratio));
}

/** The one of these that is asked for, or comes next to what the picture measures; empty where there is nothing to go by. */
export function ratioAmong(ratios: readonly string[], data: Readonly<JsonObject>): string {
  const asked = ratioAskedFor(data);
  const { across: width, down: height } = sidesOfRatio(asked) ?? {};
  if (ratios.includes(asked) || !width || !height) return asked;
  return nearestRatio({ width, height }, ratios) ?? asked;
}

export function nearestRatio(
  { width, height }: Size,
  ratios: readonly string[] = USUAL_RATIOS,
): string | undefined {
  const distance = (ratio: string) => {
    const { across, down } = sidesOfRatio(ratio) ?? { across: 0, down: 1 };
    return Math.abs(Math.log((across / down) * (height / width)));
  };
  return ratios.toSorted((one, other) => distance(one) - distance(other))[0];
}

/** The two sides of a text like "16:9"; nothing for any other text. */
export function sidesOfRatio(ratio: unknown): { across: number; down: number } | undefined {
  const sides = typeof ratio === 'string' ? /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(ratio) : null;
  const [across, down] = [Number(sides?.[1]), Number(sides?.[2])];
  return across > 0 && down > 0 ? { across, down } : undefined;
}
