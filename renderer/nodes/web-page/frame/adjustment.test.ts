/*
 * Checks that computed translate values become pairs of pixels, percentages being taken of a 200
 * by 60 box: calc(-50% + 8px) gives -100 + 8 = -92.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { translationOf } from './adjustment.ts';

test('a part of a page is moved from where its page put it', () => {
  const cases: [computed: string, x: number, y: number][] = [
    ['none', 0, 0],
    ['10px', 10, 0],
    ['-1.5px 2e-3px', -1.5, 0.002],
    ['-50% -50%', -100, -30],
    ['calc(-50% + 8px) calc(10% - 2px)', -92, 4],
  ];
  for (const [computed, ...place] of cases) {
    assert.deepEqual(translationOf(computed, { width: 200, height: 60 }), place, computed);
  }
});
