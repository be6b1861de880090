// Where something may stand on a canvas.
import { isFiniteNumber, isObject } from '../json-values.ts';
import { between } from '../schema.ts';

/** In pixels, around the middle of the canvas. */
export const MAX_COORDINATE = 1_000_000;
export const COORDINATE = between(-MAX_COORDINATE, MAX_COORDINATE);

export function isPlace(value: unknown): value is Record<'x' | 'y', number> {
  return (
    isObject(value) && [value.x, value.y].every((at) => isFiniteNumber(at) && Math.abs(at) <= MAX_COORDINATE)
  );
}
