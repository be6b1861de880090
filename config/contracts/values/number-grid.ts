const TOLERANCE = 1e-7;

/** Whether a distance is a whole number of steps, as far as decimal fractions can tell. */
export function isOnGrid(distance: number, step: number): boolean {
  const steps = distance / step;
  return Math.abs(steps - Math.round(steps)) <= TOLERANCE;
}

export const within = (value: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, value));

/** Seconds to the millisecond: what sums and quotients add behind that means nothing. */
export const toMilliseconds = (seconds: number): number => Math.round(seconds * 1000) / 1000;
