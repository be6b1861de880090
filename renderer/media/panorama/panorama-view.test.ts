/*
 * Checks the panorama's view arithmetic by worked numbers: dragging with its pitch limit, the
 * direction looked in, and the field of view that the wheel narrows or widens.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  panoramaDirection,
  panoramaDragView,
  panoramaFieldOfView,
  panoramaWheelZoom,
} from './panorama-view.ts';

test('the picture follows the pointer, up to the poles', () => {
  const start = { yaw: 0, pitch: 0 };
  assert.deepEqual(panoramaDragView(start, -200, 0, 300), { yaw: 50, pitch: 0 });
  assert.deepEqual(panoramaDragView({ yaw: -350, pitch: 0 }, 200, -1000, 300), { yaw: -40, pitch: -85 });
  // Adding 0 turns -0 into 0, which the strict deepEqual would otherwise tell apart; the last part
  // of rounded(0, 0) is such a -0.
  const rounded = (yaw: number, pitch: number) =>
    panoramaDirection(yaw, pitch).map((each) => Math.round(each * 1000) / 1000 + 0);
  assert.deepEqual(rounded(0, 0), [-1, 0, 0]);
  assert.deepEqual(rounded(90, 90), [0, 0.996, -0.087]);
});

test('the wheel comes closer, within limits', () => {
  assert.deepEqual([1, 4, 0.5, 100].map(panoramaFieldOfView), [75, 18.75, 110, 18.75]);
  assert.equal(panoramaFieldOfView(panoramaWheelZoom(1, 100)).toFixed(1), '82.9');
  assert.equal(panoramaWheelZoom(3.9, -1000), 4);
});
