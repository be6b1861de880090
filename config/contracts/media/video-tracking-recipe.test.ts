/*
 * Runs the recipe and settings normalizers on small inputs and compares whole results or exact
 * sentences. One clockwise square feeds one valid target, and two helpers spread changes over it,
 * so that a refused case differs from a sound recipe mainly in the part under test. Accepted
 * recipes are compared as JSON text, which makes the order of the fields part of the check;
 * refused ones are compared by their full message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeVideoTrackingRecipe, normalizeVideoTrackingSettings } from './video-tracking-recipe.ts';

const SQUARE = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
];
const start = { time: 0, quad: SQUARE };
const target = { id: 'a', label: ' 车 ', mode: 'plane', keyframes: [start], layers: [{ type: 'blur' }] };
/**
 * Changes replace whole fields: keyframes given here take the place of the sound one instead of
 * joining it.
 */
const withTarget = (changes: object) => ({ version: 1, targets: [{ ...target, ...changes }] });
const atStart = (quad: unknown) => withTarget({ keyframes: [{ time: 0, quad }] });

test('a recipe is filled in, in one order', () => {
  // In capitals, to show that the digest is lowered. The version stands last in the input and
  // first in the result.
  const sourceSha256 = 'AB'.repeat(32);
  const normalized = normalizeVideoTrackingRecipe({ targets: [target], sourceSha256, version: 1 });
  assert.equal(
    JSON.stringify(normalized),
    `{"version":1,"sourceSha256":"${sourceSha256.toLowerCase()}","lostPolicy":"fail","targets":[{"id":"a","label":"车","mode":"plane","keyframes":[{"time":0,"quad":[[0,0],[1,0],[1,1],[0,1]],"visible":true}],"layers":[{"type":"blur","enabled":true,"area":[0,0,1,1],"opacity":1,"amount":1}],"occludes":[],"maskStrokes":[]}],"motion":{"mode":"none","zoom":1.1,"aspect":"source"}}`,
  );
  // A second pass must change nothing, or a stored recipe would differ as text from itself
  // normalized again.
  assert.equal(JSON.stringify(normalizeVideoTrackingRecipe(normalized)), JSON.stringify(normalized));
});

test('a recipe that does not hold is refused in the words for its fault', () => {
  // Also covers corners on one line: (0,0), (0.5,0), (1,0) give a turn of 0.5 × 0 − 0 × 0.5 = 0.
  const crossing = '四角必须顺时针排列，且不能交叉或重叠。';
  const nothing = '请添加局部效果或启用防抖/主体跟随，不会复制原视频冒充处理。';
  const cases: [recipe: object, sentence: string][] = [
    [{ version: 1, targets: Array(11).fill(target) }, '请设置 1 至 10 个独立跟踪对象。'],
    [{ ...withTarget({}), speed: 1 }, '跟踪方案包含无效设置。'],
    [atStart([SQUARE[0], SQUARE[2], SQUARE[1], SQUARE[3]]), crossing],
    [atStart(SQUARE.toReversed()), crossing],
    [
      atStart([
        [0, 0],
        [0.5, 0],
        [1, 0],
        [0, 1],
      ]),
      crossing,
    ],
    [
      atStart([
        [0, 0],
        [2, 0],
        [1, 1],
        [0, 1],
      ]),
      '跟踪坐标超出允许范围。',
    ],
    [
      withTarget({ keyframes: [{ ...start, time: 0.5 }] }),
      '每个跟踪对象都需要起始帧四角；后续可设置隐藏和重新捕获。',
    ],
    [withTarget({ keyframes: [start, start] }), '校正关键帧时间必须递增且不能重复。'],
    [withTarget({ layers: [] }), nothing],
    [withTarget({ layers: [{ type: 'blur', opacity: 0 }] }), nothing],
    [withTarget({ layers: [{ type: 'blur', amount: 0.05 }] }), '效果强度超出允许范围。'],
    [withTarget({ occludes: ['a'] }), '前景遮挡关系无效。'],
    [withTarget({ occludes: ['b'] }), '前景遮挡引用了不存在的对象。'],
    [{ ...withTarget({}), motion: { mode: 'follow', targetId: 'b' } }, '请选择用于防抖或跟随的对象。'],
  ];
  for (const [recipe, message] of cases) {
    assert.throws(() => normalizeVideoTrackingRecipe(recipe), { message });
  }
  // Passes without any layer, because stabilizing alone already changes the picture.
  const steady = { ...withTarget({ layers: [] }), motion: { mode: 'stabilize', targetId: 'a' } };
  assert.equal(normalizeVideoTrackingRecipe(steady).motion.zoom, 1.1);
});

test('settings name a recipe or hold one, never both', () => {
  const trackingRecipeAssetId = 'asset:plan';
  assert.deepEqual(normalizeVideoTrackingSettings({ trackingRecipeAssetId, other: 1 }), {
    trackingRecipeAssetId,
  });
  assert.throws(
    () => normalizeVideoTrackingSettings({ trackingRecipeAssetId, trackingRecipe: {} }),
    /不能同时指定/,
  );
  // Without an argument neither key is there, so undefined reaches the recipe check and is refused
  // there.
  assert.throws(() => normalizeVideoTrackingSettings(), /^Error: 跟踪方案包含无效设置。$/);
});
