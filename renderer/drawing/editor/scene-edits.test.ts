/*
 * Runs the scene edits in chains from one default scene of 960 by 540 and checks the keyframes,
 * points and pointer hits that come out. The tests can share `sheet` and `boxed` because an edit
 * returns a new scene and leaves the given one alone. An edit that has nothing to change must
 * return the very same object, which the strict assert.equal checks by identity.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultDrawingScene, drawingFrame } from '../../../config/contracts/drawingAnimation.ts';
import { layerUnder } from './layer-hit.ts';
import {
  beginStroke,
  continueStroke,
  FIRST_PEN,
  newLayer,
  withDuration,
  withLayerPatch,
  withNewLayer,
  withStroke,
  withValuesAt,
} from './scene-edits.ts';

const sheet = defaultDrawingScene();
const box = newLayer(sheet, 'rect', 'Box', '');
const boxed = withNewLayer(sheet, box);

test('a change holds from its moment on and leaves the rest as it was', () => {
  const eased = withValuesAt(boxed, box.id, 0, { x: 100, easing: 'hold' });
  const moved = withValuesAt(eased, box.id, 2, { x: 300, rotation: 40 });
  // 0.00005 lies within the 0.0001 that counts as one time, so y goes into the keyframe at 0 and
  // no third one appears. The keyframe at 2 stores a whole pose of its own and keeps y at 270.
  const again = withValuesAt(moved, box.id, 0.00005, { y: 50 });
  const [first, second, ...more] = again.layers[0]!.keyframes;
  assert.deepEqual([first!.time, first!.x, first!.y, first!.easing], [0, 100, 50, 'hold']);
  assert.deepEqual([second!.time, second!.x, second!.y, second!.easing], [2, 300, 270, 'linear']);
  assert.equal(more.length, 0);
  assert.equal(withValuesAt(boxed, 'gone', 1, { x: 0 }), boxed);
});

test('a shorter drawing keeps its layers where they are at its new end', () => {
  const moved = withValuesAt(boxed, box.id, 3, { x: 0 });
  const cues = [{ kind: 'chime' as const, time: 2.5, gain: 1 }];
  // The box moves from x 480 at 0 towards 0 at 3. The cut replaces the keyframe at 3 with one at 2
  // that holds the pose shown then, and the cue at 2.5 goes.
  const shorter = withDuration({ ...moved, cues }, 2);
  assert.deepEqual(drawingFrame(shorter, 2)[0]!.x, drawingFrame(moved, 2)[0]!.x);
  assert.deepEqual([shorter.layers[0]!.keyframes.length, shorter.cues], [2, []]);
});

test('a stroke takes no point too near the last one, none outside the sheet, and needs two', () => {
  const begun = beginStroke({ x: 10, y: 10 });
  // Exactly 2 pixels on still counts as near.
  assert.equal(continueStroke(begun, { x: 12, y: 10 }), begun);
  assert.equal(withStroke(sheet, begun, 'Line', FIRST_PEN), sheet);
  const drawn = withStroke(sheet, continueStroke(begun, { x: 2000, y: -5 }), 'Line', FIRST_PEN);
  const [line] = drawn.layers;
  assert.ok(line?.type === 'path');
  assert.deepEqual(line.points, [
    [10, 10],
    [960, 0],
  ]);
  const half = withLayerPatch(drawn, line.id, { width: 480 }).layers[0]!;
  assert.deepEqual(half.type === 'path' && half.points[1], [480, 0]);
});

test('the pointer finds what it sees: turned, thin, round, and nothing that is hidden', () => {
  // The box of 200 by 160 now reaches 200 pixels up and down from its centre but only 160 to each
  // side, so 190 below hits and 170 to the right misses.
  const turned = withValuesAt(boxed, box.id, 0, { rotation: 90, scale: 2 });
  const cases: [x: number, y: number, hit: boolean][] = [
    [480, 270 + 190, true],
    [480 + 170, 270, false],
  ];
  for (const [x, y, hit] of cases)
    assert.equal(layerUnder(turned, 0, { x, y }, 4) === box.id, hit, `${x} ${y}`);
  const round = withNewLayer(sheet, newLayer(sheet, 'ellipse', '', ''));
  // This point is inside the ellipse's box, which begins at (380, 190), but outside its curve.
  assert.equal(layerUnder(round, 0, { x: 385, y: 195 }, 4), undefined);
  const stroke = continueStroke(beginStroke({ x: 0, y: 100 }), { x: 900, y: 100 });
  const lined = withStroke(boxed, stroke, '', { color: '#000000', strokeWidth: 1 });
  assert.equal(layerUnder(lined, 0, { x: 300, y: 103 }, 4), stroke.id);
  assert.equal(layerUnder(lined, 0, { x: 300, y: 106 }, 4), undefined);
  assert.equal(
    layerUnder(withValuesAt(boxed, box.id, 0, { opacity: 0 }), 0, { x: 480, y: 270 }, 4),
    undefined,
  );
});
