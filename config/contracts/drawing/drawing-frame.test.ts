/*
 * Samples one moving box at chosen moments and compares its pose with values worked out by hand,
 * for the easings and for times outside the drawing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultDrawingScene, drawingFrame, normalizeDrawingScene } from '../drawingAnimation.ts';

/** A box that moves from the left to 100 and stands there from the second second on. */
const moving = (easing: string, ends: object = {}) =>
  normalizeDrawingScene({
    ...defaultDrawingScene(),
    layers: [
      {
        id: 'box',
        name: '',
        type: 'rect',
        width: 10,
        height: 10,
        keyframes: [
          { time: 0, x: 0, y: 0, opacity: 0, easing },
          { time: 1, x: 100, y: 0, ...ends },
        ],
      },
    ],
  });

test('the earlier keyframe shapes the way to the next', () => {
  // Progress times 100 is x: smooth at 0.25 gives 0.0625 * 2.5 = 0.15625. Time -1 counts as 0, and
  // 99 as the end of the drawing, after the last keyframe. hold jumps only when that keyframe is
  // reached.
  const cases: [easing: string, time: number, x: number][] = [
    ['linear', 0.5, 50],
    ['linear', -1, 0],
    ['linear', 99, 100],
    ['smooth', 0.25, 15.625],
    ['ease-in', 0.5, 12.5],
    ['ease-out', 0.5, 87.5],
    ['back-in', 0.5, -8.76975],
    ['back-out', 0.5, 108.76975],
    ['bounce-out', 0.5, 76.5625],
    ['elastic-out', 0, 0],
    ['elastic-out', 0.5, 101.5625],
    ['hold', 0.999, 0],
    ['hold', 1, 100],
  ];
  for (const [easing, time, x] of cases) {
    const [layer] = drawingFrame(moving(easing), time);
    assert.ok(Math.abs(layer!.x - x) < 1e-9, `${easing} at ${time}: ${layer!.x}`);
  }
});

test('an easing that goes beyond its end leaves scale and opacity within their bounds', () => {
  // Halfway, back-out is already at about 1.088, so unclamped values would pass their ends.
  const [layer] = drawingFrame(moving('back-out', { scale: 4 }), 0.5);
  assert.equal(layer!.opacity, 1);
  assert.equal(layer!.scale, 4);
});
