/*
 * Checks the size of the sheet, the headings and the camera distance against numbers that can be
 * worked out by hand. Failures are told apart by their Chinese message, so a new wording has to be
 * changed here too. Presets are spread copies of the default one, which stays as it is for the
 * other tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  headingDegrees,
  MODEL_STORYBOARD_DEFAULT_PRESET,
  modelStoryboardCameraDistance,
  modelStoryboardCameraYaws,
  modelStoryboardSheetSize,
} from './multi-view-preset.ts';

const PRESET = MODEL_STORYBOARD_DEFAULT_PRESET;
const CAMERA = { label: 'a', offsetDegrees: 0 };
const cameras = (count: number) => Array.from({ length: count }, () => CAMERA);
const AT = { x: 0, y: 0, z: 0 };

test('a sheet has room for every camera, and a size that can be made', () => {
  assert.deepEqual(modelStoryboardSheetSize(), { width: 1024, height: 576 });
  // Five cameras in two columns need three rows, the last one half empty: 3 * 288 = 864.
  assert.deepEqual(modelStoryboardSheetSize({ ...PRESET, cameras: cameras(5) }), {
    width: 1024,
    height: 864,
  });
  // Each value is just within its own limit, but together they make a sheet 8 * 4096 = 32768
  // pixels wide, which is over 8192.
  const huge = { ...PRESET, columns: 8, cell: { width: 4096, height: 4096 }, cameras: cameras(36) };
  assert.throws(() => modelStoryboardSheetSize(huge), /多视角图片超过安全尺寸/);
  const unsound = [
    { ...PRESET, columns: 9 },
    { ...PRESET, cameras: cameras(37) },
    { ...PRESET, cell: { width: 0.5, height: 1 } },
    { ...PRESET, cameras: [{ ...CAMERA, label: ' ' }] },
    { ...PRESET, cameras: [{ ...CAMERA, verticalAngle: 91 }] },
    { ...PRESET, cameras: [{ ...CAMERA, shotSize: 'far' }] },
  ];
  for (const preset of unsound) assert.throws(() => modelStoryboardSheetSize(preset), /多视角预设无效/);
});

test('the side from which the model is looked at is its front', () => {
  // Seen from +x the heading is 90 degrees whatever the height, and the last camera comes to 90 +
  // 270 = 360, which is written as 0.
  const yaws = modelStoryboardCameraYaws({ x: 5, y: 2, z: 0 }, AT);
  assert.deepEqual(yaws.map(headingDegrees), [90, 180, 270, 0]);
  assert.throws(() => modelStoryboardCameraYaws({ x: 0, y: 5, z: 0 }, AT), /请先将预览转到模型正面/);
  assert.throws(() => modelStoryboardCameraYaws({ x: Number.NaN, y: 5, z: 0 }, AT), /模型机位参数无效/);
  // Rounding gives -0 here, and the strict comparison would tell that from 0.
  assert.equal(headingDegrees(-0.00001), 0);
});

test('the whole model fits into a cell, also into a narrow one', () => {
  const bounds = { min: { x: -1, y: -1, z: -1 }, max: { x: 1, y: 1, z: 1 } };
  const wide = modelStoryboardCameraDistance(bounds, 40, 16 / 9);
  // Half the diagonal of the cube is √3 and half of 40 degrees is π / 9. With the margin that
  // makes about 5.824.
  assert.equal(wide.toFixed(3), ((Math.sqrt(3) / Math.sin(Math.PI / 9)) * 1.15).toFixed(3));
  assert.ok(modelStoryboardCameraDistance(bounds, 40, 0.5) > wide);
  assert.throws(() => modelStoryboardCameraDistance(bounds, 180, 1), /模型机位参数无效/);
  assert.throws(() => modelStoryboardCameraDistance({ min: AT, max: AT }, 40, 1), /模型范围无效/);
});
