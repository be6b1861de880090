import assert from 'node:assert/strict';
import { test } from 'node:test';
import { centred } from './windows.ts';

test('a window without a place of its own stands in the middle, and never above or beside the screen', () => {
  const area = { x: 0, y: 30, width: 1280, height: 690 };
  const cases: [width: number, height: number, x: number, y: number][] = [
    [1000, 600, 140, 75],
    [1280, 800, 0, 30],
    [2000, 500, 0, 125],
  ];
  for (const [width, height, x, y] of cases) {
    assert.deepEqual(centred({ width, height }, area), { x, y, width, height });
  }
});
