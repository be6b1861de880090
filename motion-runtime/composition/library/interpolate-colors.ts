import { cssColour } from '../values/css-colour.ts';
import { checkRanges, interpolate } from './interpolate.ts';

/** Any colours of the style sheets; the answer is one too. Beyond the range its ends hold. */
export function interpolateColors(
  input: number,
  inputRange: readonly number[],
  colours: readonly string[],
): string {
  checkRanges(inputRange, colours);
  const parts = colours.map(cssColour);
  const [red, green, blue, alpha] = ([0, 1, 2, 3] as const).map((channel) =>
    interpolate(
      input,
      inputRange,
      parts.map((part) => part[channel]),
      { extrapolateLeft: 'clamp', extrapolateRight: 'clamp' },
    ),
  ) as [number, number, number, number];
  return `rgba(${Math.round(red)}, ${Math.round(green)}, ${Math.round(blue)}, ${Number(alpha.toFixed(3))})`;
}
