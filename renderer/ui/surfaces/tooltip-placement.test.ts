/*
 * Checks the order in which sides are tried, and the case where none is left, in a window of 800
 * by 600.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { tooltipPosition } from './tooltip-placement.ts';

const box = (left: number, top: number, width = 30, height = 30) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});
const window = { width: 800, height: 600 };
const size = { width: 300, height: 24 };

test('a tooltip takes the first side where it fits whole', () => {
  // Centred: (400 + 430 - 300) / 2 = 265. Above: 300 - 24 - 6 = 270.
  const middle = box(400, 300);
  assert.deepEqual(tooltipPosition(middle, middle, size, window), { side: 'top', left: 265, top: 270 });
  const atTop = box(400, 4);
  assert.deepEqual(tooltipPosition(atTop, atTop, size, window), { side: 'bottom', left: 265, top: 40 });
  // Left would start at -302, so the opposite side is taken; the centred top of 7 is raised to 8.
  const corner = box(4, 4);
  assert.deepEqual(tooltipPosition(corner, corner, size, window, 'left'), {
    side: 'right',
    left: 40,
    top: 8,
  });
  const toolbar = box(300, 300, 300, 60);
  assert.deepEqual(tooltipPosition(middle, toolbar, size, window, 'bottom'), {
    side: 'bottom',
    left: 265,
    top: 366,
  });
});

test('a tooltip that fits nowhere is not shown', () => {
  const host = box(400, 300);
  // Between the margins there are 784 pixels, one too few.
  assert.equal(tooltipPosition(host, host, { width: 785, height: 24 }, window), undefined);
  const whole = box(0, 0, 800, 600);
  assert.equal(tooltipPosition(whole, whole, size, window), undefined);
});
