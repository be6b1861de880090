const TOLERANCE = 1e-7;

/** Whether a distance is a whole number of steps, as far as decimal fractions can tell. */
export function isOnGrid(distance: number, step: number): boolean {
  const steps = distance / step;
  return Math.abs(steps - Math.round(steps)) <= TOLERANCE;
}
