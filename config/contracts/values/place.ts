// Where something may stand on a canvas.
import type { Point } from '../canvas-document.ts';
import { isFiniteNumber, isObject } from '../json-values.ts';

export const MAX_COORDINATE = 1_000_000;

export function isPlace(value: unknown): value is Point {
  return (
    isObject(value) && [value.x, value.y].every((at) => isFiniteNumber(at) && Math.abs(at) <= MAX_COORDINATE)
  );
}
