/*
 * Checks popover placement as plain geometry, with anchors and window sizes given as numbers, so
 * no page is needed. Comparisons are partial: each case names just the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { computePopoverPlacement } from './popover-placement.ts';

const anchor = (top: number, bottom: number, left = 100, width = 120) => ({
  left,
  width,
  right: left + width,
  top,
  bottom,
});
const window = { width: 1000, height: 600 };

test('a popover opens where there is room, and never outside the window', () => {
  // The numbers show a gap of 4 to the anchor and a margin of 8 to the window. An anchor ending at
  // 493 leaves 600 − 493 − 4 − 8 = 95 below; `bottom` counts from the lower edge, 600 − 560 + 4 =
  // 44.
  const cases = [
    { name: 'below', at: anchor(100, 130), expect: { side: 'bottom', top: 134, maxHeight: 248 } },
    {
      name: 'above, near the bottom',
      at: anchor(560, 590),
      expect: { side: 'top', bottom: 44, maxHeight: 248 },
    },
    {
      name: 'below, with little room on both sides',
      at: anchor(102, 493),
      expect: { side: 'bottom', maxHeight: 95 },
    },
    {
      name: 'below, though above is preferred and too low',
      at: anchor(107, 288),
      options: { preferredSide: 'top' as const },
      expect: { side: 'bottom' },
    },
    { name: 'moved in from the right', at: anchor(0, 20, 950), expect: { left: 872, width: 120 } },
  ];
  for (const { name, at, options, expect } of cases) {
    assert.partialDeepStrictEqual(computePopoverPlacement(at, window, options), expect, name);
  }
});

test('an anchor wider than the window gives what is left between the margins', () => {
  // 200 less a margin of 8 on both sides leaves 184.
  const placement = computePopoverPlacement(anchor(0, 20, -50, 300), { width: 200, height: 600 });
  assert.partialDeepStrictEqual(placement, { width: 184, left: 8 });
});
