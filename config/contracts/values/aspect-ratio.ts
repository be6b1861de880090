import { isPositiveWhole, type JsonObject, textOf } from '../json-values.ts';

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
export const ratioAskedFor = ({ aspectRatio, ratio }: Readonly<JsonObject>): string =>
  textOf(aspectRatio) || textOf(ratio);

/** The two sides of a text like "16:9"; nothing for any other text. */
export function sidesOfRatio(ratio: unknown): { across: number; down: number } | undefined {
  const sides = typeof ratio === 'string' ? /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(ratio) : null;
  const [across, down] = [Number(sides?.[1]), Number(sides?.[2])];
  return across > 0 && down > 0 ? { across, down } : undefined;
}
