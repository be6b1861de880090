/*
 * Exercises the storyboard settings from the shape of the grid to the source they are drawn from,
 * without a browser or a renderer. Most cases build settings through one function and read them
 * back through another, such as a resize followed by the shot plan, so they fail when the two stop
 * agreeing on what is stored. Refusals are matched by a fragment of the message or by the failure
 * code. Identity checks hold the rule that settings which need no repair, or can't have one, come
 * back as the same object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { compileStoryboardCameraConditioning } from '../../../config/contracts/models/storyboard/camera-conditioning.ts';
import { multiAngleViewInstruction } from './multi-angle-view.ts';
import { setStoryboardCellRatio, storyboardConfiguration, storyboardGridLayout } from './storyboard-grid.ts';
import { buildStoryboardPlan, ownStoryboardSettings, storyboardSheetSize } from './storyboard-plan.ts';
import {
  resizeStoryboardShots,
  storyboardCells,
  storyboardShotPlan,
  updateStoryboardShot,
} from './storyboard-shots.ts';
import { requireStoryboardImageSource, requireStoryboardModelSource } from './storyboard-source.ts';

test('the shape of a cell decides the shape of the sheet', () => {
  const ratioOf = (storyboardCellRatio: string, columns: number, rows: number) =>
    storyboardGridLayout({ storyboardCellRatio, columns, rows }).ratio;
  // A decimal side must still give whole numbers: 4.5:1 for the sheet becomes 9:2. Equal counts of
  // columns and rows leave the ratio as it was.
  assert.deepEqual([ratioOf('1.5:1', 3, 1), ratioOf('16:9', 2, 2)], ['9:2', '16:9']);
  const sized = (cellRatio: string, columns: number, rows: number) => {
    // No size is stored, so the usual edge of 512 applies: units of 512 for 1:1 and 32 for 16:9.
    const next = setStoryboardCellRatio({ columns, rows }, cellRatio);
    return [next.storyboardOutputWidth, next.storyboardOutputHeight];
  };
  assert.deepEqual(
    [sized('1:1', 3, 2), sized('16:9', 2, 2)],
    [
      [1536, 1024],
      [1024, 576],
    ],
  );
  assert.throws(() => storyboardGridLayout({ columns: storyboardConfiguration.maximumColumns + 1 }));
});

test('a sheet in pixels has whole cells and the ratio that was asked for', () => {
  const sheet = (storyboardOutputWidth: number, storyboardOutputHeight: number, more = {}) =>
    storyboardSheetSize(
      buildStoryboardPlan({ columns: 2, rows: 2, storyboardOutputWidth, storyboardOutputHeight, ...more }),
    );
  // 562 is not exactly 16:9 at this width but lies within the tolerance, and 281 pixels for each
  // row are whole.
  assert.deepEqual(sheet(1000, 562), { width: 1000, height: 562 });
  // An odd width can't be shared by two columns.
  assert.throws(() => sheet(1001, 562), /正整数倍/);
  // The cells are whole here, so it is the ratio that fails.
  assert.throws(() => sheet(1000, 500), /画幅不一致/);
  // The sheet size alone would pass; the stored cell width is checked all the same.
  assert.throws(() => sheet(1000, 562, { storyboardCellWidth: 63 }), /64 至 4096/);
  // With no sheet size, the usual width and the ratio decide the cell.
  const { cell, cameras } = buildStoryboardPlan({ columns: 2, rows: 1, storyboardRatio: '2:1' });
  assert.deepEqual([cell, cameras.at(-1)?.label], [{ width: 512, height: 512 }, '镜头2']);
});

test('a model that was trained on angles can take each shot', () => {
  const phrase = (angle: number) => ({ angle, text: `at ${angle}` });
  const declaration = {
    format: 'descriptor-grid-v1',
    quantization: 'nearest',
    prefix: '<sks> ',
    azimuths: [phrase(0), phrase(90)],
    elevations: [phrase(0)],
    distances: { wide: 'wide shot', medium: 'medium shot', close: 'close-up' },
    source: { url: 'https://example.org/angles', revision: 'a'.repeat(40) },
  };
  // 80 lies nearer to the declared 90 than to 0, and the space after "a cat" must not reach the
  // prompt.
  const shot = { description: 'a cat ', angle: 80, verticalAngle: 0, shotSize: 'close' };
  const { shots } = storyboardCells(updateStoryboardShot({ columns: 1, rows: 1 }, 1, 1, shot));
  const { prompt } = compileStoryboardCameraConditioning(shots[0]!, declaration);
  // The words come from creativePrompt, without the camera sentence, because the phrases in front
  // already say it.
  assert.equal(prompt, '<sks> at 90 at 0 close-up\na cat');
});

test('what is asked of a whole storyboard is asked of each picture in it', () => {
  // Only the second cell is written to; the first keeps its suggested shot and must still receive
  // the shared words.
  const settings = updateStoryboardShot({ columns: 2, rows: 1, prompt: '水彩' }, 1, 2, { description: '猫' });
  const { shots } = storyboardCells(settings);
  assert.ok(shots.every(({ prompt }) => prompt.endsWith('。水彩')));
  assert.equal(shots[1]?.creativePrompt, '猫。水彩');
});

test('a grid that shrinks and grows again keeps its shots', () => {
  const written = updateStoryboardShot({ columns: 2, rows: 2 }, 2, 2, { description: 'the end' });
  // One cell is left in the grid, yet the shot at row 2, column 2 stays in the settings for the
  // growth below to find.
  const small = resizeStoryboardShots(written, 1, 1);
  assert.equal(storyboardShotPlan(small).length, 1);
  assert.equal(storyboardShotPlan(resizeStoryboardShots(small, 2, 2)).at(-1)?.description, 'the end');
  // Changing the count without resizing leaves row 1, column 3 with no shot, and a gap isn't
  // filled in silently.
  assert.throws(() => storyboardShotPlan({ ...written, columns: 3 }), /缺少镜头/);
  const [shot] = storyboardShotPlan(written);
  // The same shot twice claims one cell twice, which is refused before the grid is looked at.
  assert.throws(() => storyboardShotPlan({ storyboardShots: [shot, shot] }), /位置重复/);
});

test('what another tool or an earlier run has left holds up no storyboard', () => {
  const sheetOf = (settings: JsonObject, isSizedByModel = false) => {
    // The result is planned again, so a repair that yields no usable sheet throws here.
    const own = ownStoryboardSettings(settings, isSizedByModel);
    const { width, height } = storyboardSheetSize(buildStoryboardPlan(own));
    return [own.columns, own.rows, width, height];
  };
  const ran = { columns: 3, rows: 3, storyboardOutputWidth: 1536, storyboardOutputHeight: 864 };
  // Sound settings must come back as the same object.
  assert.equal(ownStoryboardSettings(ran, false), ran);
  // 1536 does not divide by 5, so the size gives way and the grid stays: 5 × 512 is 2560, and 16:9
  // makes the height 1440.
  assert.deepEqual(sheetOf({ ...ran, columns: 5 }), [5, 3, 2560, 1440]);
  // A picture can be cut into more cells than a storyboard has.
  assert.deepEqual(sheetOf({ columns: 8, rows: 8 }), [3, 3, 1536, 864]);
  const written = { ...updateStoryboardShot({ columns: 2, rows: 2 }, 1, 1, { description: 'a fox' }) };
  // Shots exist for 2 × 2 only, so dropping the size can't help. The repaired grid adds the four
  // missing shots and keeps the written one.
  const wider = ownStoryboardSettings({ ...written, columns: 4 }, false);
  assert.deepEqual(
    [storyboardShotPlan(wider).length, storyboardShotPlan(wider)[0]?.description],
    [8, 'a fox'],
  );
  // This size would fit, but the model decides it and so it must go.
  assert.ok(!('storyboardOutputWidth' in ownStoryboardSettings(ran, true)));
  // No candidate can mend a ratio that isn't one, so the settings come back untouched.
  const hopeless = { storyboardRatio: 'wide' };
  assert.equal(ownStoryboardSettings(hopeless, false), hopeless);
});

test('a view is named by the side from which it is seen', () => {
  // Values at or near the limits: 210 wraps to -150 and is seen from the left, 200 wraps to -160
  // and counts as behind, 15 is still level while 16 is not, and 22.5 already belongs to the
  // three-quarter view.
  const cases: [horizontal: number, vertical: number, words: string][] = [
    [210, 0, 'left rear three-quarter view, eye level'],
    [200, 15, 'rear view, viewed from directly behind, eye level'],
    [-180, 16, 'rear view, viewed from directly behind, high angle looking down'],
    [22.5, -16, 'right front three-quarter view, low angle looking up'],
  ];
  for (const [angle, verticalAngle, words] of cases) {
    const text = multiAngleViewInstruction({ angle, verticalAngle, prompt: ' at night ' });
    assert.ok(text.includes(`: ${words}.`) && text.endsWith('。at night'), text);
    // The sentence about the hidden surface must appear exactly with the rear view. "left rear
    // three-quarter view" doesn't start with "rear" and must go without it.
    assert.equal(text.includes('hidden opposite surface'), words.startsWith('rear'));
  }
});

test('a storyboard is drawn only from the source that it was planned for', () => {
  const code = 'STORYBOARD_IMAGE_SOURCE_RESELECT_REQUIRED';
  // With empty settings the kind is a picture and the default asset is used.
  assert.deepEqual(requireStoryboardImageSource({}, 'asset:a'), { kind: 'image', assetId: 'asset:a' });
  for (const storyboardSourceKind of ['sketch', 'model']) {
    const settings = { storyboardSourceKind, storyboardSourceAssetId: 'asset:a' };
    // Sketch and model give the same code, though the reasons differ.
    assert.throws(() => requireStoryboardImageSource(settings), { code });
  }
  // No source kind means a picture, so the model must both be named here and list that picture as
  // its origin.
  const settings = { storyboardSourceAssetId: 'asset:a', storyboardModelAssetId: 'asset:m' };
  const model = (assetId: string) => ({
    kind: '3d',
    label: 'cat.glb',
    provenance: { sourceReferences: [{ assetId }] },
  });
  assert.equal(requireStoryboardModelSource(settings, 'asset:m', model('asset:a')).assetId, 'asset:a');
  // The model is the one named; only its origin differs, so the last check is the one that refuses
  // it.
  assert.throws(() => requireStoryboardModelSource(settings, 'asset:m', model('asset:b')), /来源记录/);
});
