/*
 * Checks easings, value interpolation, keyframe tracks and springs under node:test. Tables of
 * inputs are run through the functions, and the results are compared directly or, for easings and
 * a settled spring, within a small tolerance. The cases lean towards the edges, such as progress
 * beyond 0 to 1, malformed easings, lists of unequal length and times outside the keyframes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { geometryValue } from '../values/geometry.ts';
import { interpolateValue } from '../values/interpolate-value.ts';
import { evaluateEasing } from './easing.ts';
import { spring } from './spring.ts';
import { sampleKeyframeTrack } from './time-remap.ts';

test('easings stay within their ends, and what is none runs evenly', () => {
  // The last two are no easings, as NaN spoils a curve and 'constructor' is only an inherited
  // name, so 0.3 comes back unchanged.
  const cases: [unknown, number, number][] = [
    ['hold', 0.999, 0],
    ['hold', 1, 1],
    ['step-start', 0, 1],
    ['smooth', 1.3, 1],
    ['power4-out', -0.2, 0],
    ['expo-in-out', 0.5, 0.5],
    [[0.25, 0.1, 0.25, 1], 0, 0],
    [[0.25, 0.1, 0.25, 1], 1, 1],
    [{ x1: 0.5, y1: 0.5, x2: 0.5, y2: 0.5 }, 0.5, 0.5],
    [[0.25, 0.1, Number.NaN, 1], 0.3, 0.3],
    ['constructor', 0.3, 0.3],
  ];
  for (const [easing, progress, expected] of cases) {
    assert.ok(Math.abs(evaluateEasing(easing, progress) - expected) < 0.00001, `${easing} ${progress}`);
  }
});

test('values of one kind have a middle, others change at the end', () => {
  const box = geometryValue({ x: 0, width: 10 });
  const place = { x: 0, y: 0, scaleX: 1, scaleY: 1, rotation: 0 };
  // Black to white is 127.5 per channel at the middle, which rounds to 80 in hex. Unequal lists
  // and boxes of different units have no middle.
  const cases: [unknown, unknown, number, unknown][] = [
    ['#000000', '#FFFFFF', 0.5, '#808080'],
    ['#000000', '#ffffff', 1.2, '#ffffff'],
    ['left', 'right', 0.99, 'left'],
    ['left', 'right', 1, 'right'],
    [[0, 'a'], [10, 'b'], 0.5, [5, 'a']],
    [[0], [10, 20], 0.5, [0]],
    [place, { ...place, x: 10, more: 1 }, 0.5, { ...place, x: 5 }],
    [box, { ...box, x: 10, aspectLocked: true }, 0.5, { ...box, x: 5 }],
    [box, { ...box, x: 10, unit: 'composition-percent' }, 0.5, box],
  ];
  for (const [from, to, progress, expected] of cases) {
    assert.deepEqual(interpolateValue(from, to, progress), expected, JSON.stringify([from, to]));
  }
});

test('a track holds its ends; without keyframes it is the time itself', () => {
  const keyframes = [
    { time: 1, value: 10 },
    { time: 3, value: 20, easing: 'hold' },
    { time: 4, value: 0 },
  ];
  // 2 lies halfway from 10 to 20; 3.9 still gives 20, because the easing of the keyframe before it
  // applies.
  const at = [0, 1, 2, 3, 3.9, 9].map((time) => sampleKeyframeTrack(time, keyframes));
  assert.deepEqual(at, [10, 10, 15, 20, 20, 0]);
  assert.equal(sampleKeyframeTrack(7, []), 7);
});

test('a spring sets off where it stands and comes to rest, whatever its damping', () => {
  // With stiffness 100 and mass 1, damping 20 is critical: 4 and 10 swing, 60 creeps.
  for (const damping of [4, 10, 20, 60]) {
    const options = { from: 5, to: 9, damping };
    assert.deepEqual([spring(-1, options), spring(0, options)], [5, 5]);
    assert.ok(Math.abs(spring(30, options) - 9) < 0.001, `damping ${damping}`);
  }
});
