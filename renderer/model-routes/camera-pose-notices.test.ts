/*
 * Checks how wanted camera angles become notices about the angles a model takes, and where in a
 * product's bindings the grid of those angles is found. The first test hands a small grid over
 * directly; the second looks it up by mode and action.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CameraGrid } from '../../config/contracts/models/storyboard/camera-conditioning.ts';
import type { NodeModelProduct } from '../media-actions/generation-model-option.ts';
import { cameraPoseNotices, storyboardCameraConditioning } from './camera-pose-notices.ts';

const phrases = (...angles: number[]) => angles.map((angle) => ({ angle, text: `at ${angle}` }));
const grid: CameraGrid = {
  format: 'descriptor-grid-v1',
  quantization: 'nearest',
  prefix: 'seen',
  azimuths: phrases(0, 45, 90),
  elevations: phrases(-30, 0, 30),
  distances: { wide: 'far', medium: 'near', close: 'close' },
  source: { url: 'https://example.test/grid', revision: 'a'.repeat(40) },
};

test('a view that the model can’t take is told with the one it takes', () => {
  const single = (angle: unknown, verticalAngle?: number) =>
    cameraPoseNotices(grid, { angle, verticalAngle }, true);
  // 30 is 15 away from 45 but 30 away from 0, so it moves to 45. The vertical angle is left out,
  // counts as 0 and stays.
  assert.deepEqual(single(30), ['水平30°→45°']);
  assert.deepEqual(single(45, 0), []);
  assert.deepEqual(single('wide'), []);
  // The first shot lies on the grid, and the one at 700° brings no notice either.
  const storyboardShots = [
    { row: 1, column: 1, angle: 0, verticalAngle: 0 },
    { row: 2, column: 3, angle: 80, verticalAngle: 20 },
    { row: 2, column: 4, angle: 700, verticalAngle: 0 },
  ];
  const notices = cameraPoseNotices(grid, { storyboardShots }, false);
  assert.deepEqual(notices, ['第2行第3列水平80°→90°，垂直20°→30°']);
  assert.deepEqual(cameraPoseNotices(undefined, { storyboardShots }, false), []);
});

test('the angles are those of the selected mode, for the tool that asks', () => {
  // The board has its grid one level deeper, where actions other than the multi-angle one look.
  // Without azimuths the damaged grid fails validation, which comes out as undefined.
  const product = {
    executionProfile: {
      templateBindings: {
        view: { cameraConditioning: grid },
        board: { storyboardGrid: { cameraConditioning: grid } },
        damaged: { cameraConditioning: { ...grid, azimuths: [] } },
      },
    },
  } as unknown as NodeModelProduct;
  const found = (modeId: string, action: string) =>
    storyboardCameraConditioning(product, { modeId }, action) !== undefined;
  assert.equal(found('view', 'image.multi-angle'), true);
  assert.equal(found('view', 'image.storyboard-grid'), false);
  assert.equal(found('board', 'image.storyboard-grid'), true);
  assert.equal(found('damaged', 'image.multi-angle'), false);
  assert.equal(found('missing', 'image.multi-angle'), false);
});
