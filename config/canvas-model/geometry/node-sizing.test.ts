/*
 * Runs one table of media sizes through both the node footprint and the ratio label, so a row
 * shows what the two make of the same input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaAspectRatio } from '../../contracts/values/aspect-ratio.ts';
import { computeNodeSize } from './node-sizing.ts';

test('media nodes are 350 wide and as high as their media, within bounds', () => {
  // 1920 x 1080 gives 196.9, rounded to 197; 700 x 201 gives 100.5, rounded up to 101; 4000 x 1000
  // gives 87.5, raised to 100.
  const cases: [unknown, unknown, number | undefined, string | undefined][] = [
    [1920, 1080, 197, '16:9'],
    [1080, 1920, 622, '9:16'],
    [700, 201, 101, '700:201'],
    [4000, 1000, 100, '4:1'],
    [100, 1000, 900, '1:10'],
    [1366.5, 768, 197, undefined],
    [2 ** 53, 2 ** 53, 350, undefined],
    ['1920', 1080, undefined, undefined],
    [1920, 0, undefined, undefined],
    [1920, Number.POSITIVE_INFINITY, undefined, undefined],
  ];
  for (const [width, height, nodeHeight, ratio] of cases) {
    // An undefined height makes the whole expected size undefined.
    const size = nodeHeight && { width: 350, height: nodeHeight };
    assert.deepEqual(computeNodeSize(width, height), size, `${width} x ${height}`);
    assert.equal(mediaAspectRatio(width, height), ratio);
  }
});
