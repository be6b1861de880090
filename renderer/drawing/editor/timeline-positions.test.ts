/*
 * Checks how times, positions and frame numbers map onto each other, mostly on the default scene
 * of 3 seconds at 24 frames, whose last position is 72.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { keepsMark, markFrame } from './revision-marks.ts';
import { labelledPositions, lastPosition, positionAt, typedPosition } from './timeline-positions.ts';

const scene = defaultDrawingScene();

test('the timeline reaches the very end, whatever the frame rate', () => {
  assert.equal(lastPosition(scene), 72);
  // A tenth of a frame leaves only position 0.
  assert.equal(lastPosition({ duration: 0.1, fps: 1 }), 0);
  // 0.7 × 30 is a trace below 21.
  assert.equal(lastPosition({ duration: 0.7, fps: 30 }), 21);
  assert.equal(positionAt(scene, 99), 72);
});

test('the ruler names more frames as it grows', () => {
  assert.deepEqual(labelledPositions(scene, 1), [0, 18, 36, 54, 72]);
  // At zoom 8 the step is 72 / 32 = 2.25, rounded up to 3; at zoom 1 it is 72 / 4 = 18.
  assert.equal(labelledPositions(scene, 8)[1], 3);
  assert.deepEqual(labelledPositions({ duration: 0.1, fps: 1 }, 1), [0]);
});

test('a typed frame is brought into the drawing', () => {
  const cases: [string, number | undefined][] = [
    ['500', 73],
    ['0', 1],
    ['2.6', 3],
    ['', undefined],
    ['-', undefined],
  ];
  // Empty text must give null, although Number('') would be 0 and end up as frame 1.
  for (const [text, shown] of cases) {
    assert.deepEqual(typedPosition(scene, text), shown ? { position: shown - 1, shown } : null, text);
  }
});

test('marks stand on frames of the film, and go with what they were made for', () => {
  // Position 72 is the end itself; the 72 frames count from 0 to 71, so a mark made there goes on
  // 71.
  assert.deepEqual(markFrame(scene, 3), { frame: 71, time: 71 / 24 });
  const place = { x: 0, y: 0 };
  const at = (time: number) => ({ time, frame: time * 24, start: place, end: place });
  const shorter = { ...scene, duration: 2 };
  assert.deepEqual(
    [1.9, 2].map((time) => keepsMark(scene, shorter, at(time))),
    [true, false],
  );
  assert.equal(keepsMark(scene, { ...scene, width: 640 }, at(1)), false);
});
