// Between two keyframes of any kind of parameter.
import { isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';
import { GEOMETRY_NUMBERS, isGeometryValue } from './geometry.ts';

export const TRANSFORM_NUMBERS = ['x', 'y', 'scaleX', 'scaleY', 'rotation'] as const;

const COLOUR = /^#[\da-f]{6}$/i;

/** What has no middle keeps the first value until the end is reached. */
export function interpolateValue(a: unknown, b: unknown, p: number): unknown {
  if (typeof a === 'number' && typeof b === 'number') return a + (b - a) * p;
  // Goes member by member, so a list may mix kinds: [0, 'a'] and [10, 'b'] give [5, 'a'] at 0.5.
  if (Array.isArray(a) && Array.isArray(b) && a.length === b.length) {
    return a.map((value, index) => interpolateValue(value, b[index], p));
  }
  // Has to come before isTransform: a box has those five numbers too and would be cut down to
  // them, losing its unit and size. The first box supplies unit and aspectLocked.
  if (isGeometryValue(a) && isGeometryValue(b)) {
    return a.unit === b.unit ? { ...a, ...between(a, b, p, GEOMETRY_NUMBERS) } : ended(a, b, p);
  }
  // Just the five numbers come back; further members of either value are dropped.
  if (isTransform(a) && isTransform(b)) return between(a, b, p, TRANSFORM_NUMBERS);
  if (isColour(a) && isColour(b)) return colourBetween(a, b, p);
  return ended(a, b, p);
}

const ended = (a: unknown, b: unknown, p: number): unknown => (p < 1 ? a : b);

type Transform = Record<(typeof TRANSFORM_NUMBERS)[number], number>;

const isTransform = (value: unknown): value is Transform =>
  isObject(value) && TRANSFORM_NUMBERS.every((name) => isFiniteNumber(value[name]));

/**
 * Progress isn't limited here, so an easing that overshoots carries the numbers along: 0 to 10 at
 * 1.2 gives 12.
 */
const between = <Name extends string>(
  a: Record<Name, number>,
  b: Record<Name, number>,
  p: number,
  names: readonly Name[],
) => Object.fromEntries(names.map((name) => [name, a[name] + (b[name] - a[name]) * p]));

const isColour = (value: unknown): value is string => typeof value === 'string' && COLOUR.test(value);

function colourBetween(a: string, b: string, p: number): string {
  const channels = [1, 3, 5].map((place) => {
    const [from, to] = [a, b].map((colour) => Number.parseInt(colour.slice(place, place + 2), 16)) as [
      number,
      number,
    ];
    // An easing may go beyond its ends.
    const channel = Math.min(255, Math.max(0, from + (to - from) * p));
    // Each channel needs two digits, or the colour would change its length: 5 becomes 05.
    return Math.round(channel).toString(16).padStart(2, '0');
  });
  return `#${channels.join('')}`;
}
