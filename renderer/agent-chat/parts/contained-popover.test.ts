/*
 * Checks containedIn with a panel that reaches beyond the page's right edge, so that both boxes
 * and the margin count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { containedIn } from './contained-popover.ts';

test('a popover stays within its panel, beginning first', () => {
  const page = { left: 0, top: 0, right: 1000, bottom: 600 };
  const panel = { left: 700, top: 40, right: 1100, bottom: 600 };
  const room = containedIn(panel, page);
  assert.deepEqual([room.width, room.height], [284, 544]);
  const box = (left: number, top: number, width: number, height: number) => ({
    left,
    top,
    right: left + width,
    bottom: top + height,
  });
  assert.deepEqual(room.shiftFor(box(720, 60, 100, 100)), { x: 0, y: 0 });
  assert.deepEqual(room.shiftFor(box(950, 580, 100, 100)), { x: -58, y: -88 });
  // 400 is wider than the room's 284, so the left edges are aligned: 708 - 800 = -92.
  assert.deepEqual(room.shiftFor(box(800, 60, 400, 100)), { x: -92, y: 0 });
  assert.equal(containedIn({ ...panel, right: 712 }, page).width, 0);
});
