/*
 * Runs a table of cases through `snapParameterValue`: rounding to the grid, stopping at its last
 * place, a maximum off the grid, unusable steps and floating-point noise.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { snapParameterValue } from './parameter-value.ts';

test('a value stays on the grid and within the range', () => {
  // With 10 in 0 to 10 by 3, the last index is floor(10 / 3) = 3, so the result is 9 and not 10.
  const cases: [value: number, moves: number, min: number, max: number, step: number, expected: number][] = [
    [0.3, 0, 0, 1, 0.25, 0.25],
    [0.25, 1, 0, 1, 0.25, 0.5],
    [0.25, -1, 0, 1, 0.25, 0],
    [0.1, 1, 0, 1, 0.05, 0.15],
    [10, 0, 0, 10, 3, 9],
    [9, 1, 0, 10, 3, 9],
    [0.3, 0, 0, 0.3, 0.1, 0.3],
    [3.4, 0, 0, 10, 0, 3],
    [3.4, 0, 0, 10, -2, 3],
    [Number.NaN, 0, 2, 10, 1, 2],
    [0, 1, 0, 1e-6, 1e-7, 1e-7],
    [1.5, 0, 0.5, 9, 1, 1.5],
  ];
  for (const [value, moves, min, max, step, expected] of cases) {
    const name = `${value} by ${moves} in ${min} to ${max} by ${step}`;
    assert.equal(snapParameterValue(value, moves, min, max, step), expected, name);
  }
});
