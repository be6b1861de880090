/*
 * Pins the numbers with which frames are grown, shaped and pushed back into a picture of 1600 by
 * 1200.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { frameAround, frameOver } from './part-frame.ts';

const PHOTO = { width: 1600, height: 1200 };
const OLDER = ['1:1', '3:2', '2:3'];

test('a service sees what is marked and some of what is around it, in a shape that it paints', () => {
  // Its longer side asks for 180 + 2 · 54 = 288, but 0.4 of the shorter side of the picture is
  // 480, which wins. Centred, x would be 1140; it moves to 1120 so that the right edge ends at
  // 1600.
  const cup = { x: 1290, y: 790, width: 180, height: 180 };
  const { ratio, ...frame } = frameAround(cup, PHOTO, OLDER);
  assert.equal(ratio, '1:1');
  assert.deepEqual(frame, { x: 1120, y: 640, width: 480, height: 480 });

  const shelf = { x: 100, y: 1000, width: 900, height: 150 };
  const wide = frameAround(shelf, PHOTO, OLDER);
  assert.equal(wide.ratio, '3:2');
  assert.ok(wide.x >= 0 && wide.x <= 100 && wide.x + wide.width >= 1000);
  assert.equal(wide.y + wide.height, 1200, 'it ends where the picture ends');
});

test('it leaves the picture only where no shape fits into it', () => {
  const whole = { x: 0, y: 0, ...PHOTO };
  // 3:2 needs 1800 across to hold all 1200 down, so 100 hang over on either side.
  assert.deepEqual(frameOver(whole, PHOTO, OLDER), {
    x: -100,
    y: 0,
    width: 1800,
    height: 1200,
    ratio: '3:2',
  });
  assert.deepEqual(frameOver(whole, PHOTO, [...OLDER, '4:3']), { ...whole, ratio: '4:3' });
});
