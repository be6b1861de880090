/*
 * Runs picture settings through the recipe normaliser and holds the results to exact texts, exact
 * refusals and exact sizes. Small builders make strokes, bindings and hints that are well formed
 * by default, so that a row can spoil a single thing. The tables then feed the normaliser one row
 * at a time, and the outpaint rows go on from the recipe to the geometry computed from it. The
 * texts include the order of fields, because recipes are compared as text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeImageAnnotationSelection } from './annotation-selection.ts';
import { imageExtensionOutputGeometry, type OutpaintFields } from './outpaint.ts';
import { normalizeImageProcessingSettings as recipe } from './recipe.ts';

const SHA = 'a'.repeat(64);
/**
 * x runs from 0 to 99 and starts again, so even a stroke of 4000 points stays inside the picture
 * and can fail by its number of points alone.
 */
const stroke = (mode: string, count = 1) => ({
  mode,
  size: 20,
  points: Array.from({ length: count }, (_, index) => ({ x: index % 100, y: 5 })),
});
const binding = (...strokes: object[]) => ({
  version: 1,
  sourceAssetId: 'asset:a',
  sourceSha256: SHA,
  baseMaskAssetId: 'asset:m',
  baseMaskSha256: SHA,
  maskKind: 'continuous-mask',
  strokes,
});
const STATE = { assetId: 'asset:s', sha256: SHA };
/**
 * The points all lie in one place, for only their number and label matter here.
 */
const hints = (label: string, count = 1) => ({
  version: 1,
  points: Array.from({ length: count }, () => ({ x: 1, y: 2, label })),
});
const refining = (selection: object) => ({ foregroundRefine: true, foregroundSelection: selection });
const TEXT = { prompt: '换成红色' };

// Texts are written without the version that they share. A row with unsorted or extra keys, such
// as the point { y: 2, x: 1, p: 3 }, shows that fields are put in order and unknown ones dropped.
test('equal settings give the same text, and a recipe is settings for itself', () => {
  const cases: [id: string, settings: object, text: string][] = [
    ['image.remove-bg', { prompt: ' ' }, '"operation":"remove-background","removeBgEdge":"clean"}'],
    ['image.layers', { layerMode: 'foreground-background' }, '"operation":"foreground-background"}'],
    [
      'image.layers',
      { includeElementBackground: true, layerMode: 'elements', prompt: ' 猫 ', foregroundRefine: false },
      '"operation":"element-layers","layerMode":"elements","prompt":"猫","includeElementBackground":true,"foregroundRefine":false}',
    ],
    [
      'image.layers',
      { layerMode: 'elements', includeElementBackground: true },
      '"operation":"element-layers","layerMode":"elements","prompt":""}',
    ],
    ['image.erase', { erasePreset: 'remove-background' }, '"operation":"remove-background"}'],
    [
      'image.erase',
      { maskStrokes: [{ points: [{ y: 2, x: 1, p: 3 }], size: 8, mode: 'erase' }] },
      '"operation":"erase","eraseMaskPadding":4,"maskStrokes":[{"mode":"erase","size":8,"points":[{"x":1,"y":2}]}]}',
    ],
    [
      'image.outpaint',
      {},
      '"operation":"outpaint","outpaintLeft":10,"outpaintRight":10,"outpaintTop":10,"outpaintBottom":10,"outpaintScale":1,"outpaintAspect":"free","outpaintResolution":"source"}',
    ],
    [
      'image.annotation-composite',
      {},
      '"operation":"annotation-composite","cropX":10,"cropY":10,"cropWidth":80,"cropHeight":80,"guidanceColor":"#ff3b30"}',
    ],
    [
      'image.panorama-repair',
      {},
      '"operation":"panorama-repair","projectionDirectory":"panorama-repair","patchSize":1024,"fieldOfView":60,"radiusDegrees":20,"featherDegrees":4,"poles":["zenith","nadir"]}',
    ],
  ];
  for (const [id, settings, text] of cases) {
    // Compared as strings, since a deep comparison would let a changed order of fields through.
    assert.equal(JSON.stringify(recipe(id, settings)), `{"version":1,${text}`);
  }
  // The recipe of the reference stage, version included, serves as settings for the composite
  // stage. Only the operation is set aside, as it names the stage and has to differ.
  const brushed = { ...TEXT, annotationSelectionMode: 'brush', maskStrokes: [stroke('erase')] };
  const { operation: _, ...reference } = recipe('image.annotation-reference', brushed);
  const { operation: __, ...composite } = recipe('image.annotation-composite', reference);
  assert.equal(JSON.stringify(composite), JSON.stringify(reference));
});

test('the first fault is told in its own words', () => {
  // The box reaches from x to x + width, in percent: 50 + 50.001 ends at 100.001 and is refused.
  const box = (x: number, width: number) => ({ ...hints('erase'), box: { x, y: 0, width, height: 5 } });
  const edge = { foregroundEdgeRefinement: { version: 1 } };
  // Some rows depend on the order or the defaults of the checks. The long string for maskStrokes
  // is told as too large, not as missing strokes, because the size is measured first. 4000 and 97
  // points are refused as a sum over both strokes. A cropX of 30 meets the default width of 80 and
  // ends at 110.
  const cases: [id: string, settings: object, sentence: string][] = [
    ['image.upscale', {}, '未声明此图片动作。'],
    ['toString', {}, '未声明此图片动作。'],
    ['image.remove-bg', TEXT, '此本地工具按蒙版和边界处理；文字替换请使用模型重绘。'],
    ['image.remove-bg', { removeBgEdge: 'soft' }, '边缘处理无效。'],
    ['image.layers', { layerMode: 'elements', foregroundRefine: true }, '逐元素拆分不能混用旧主体蒙版'],
    ['image.remove-bg', { foregroundCorrections: { ...binding(), url: 1 } }, '含未声明字段：url。'],
    [
      'image.remove-bg',
      { foregroundRefine: true, foregroundCorrections: binding(stroke('keep')) },
      '请绑定已有主体选区',
    ],
    ['image.remove-bg', refining(hints('erase')), '首次对象识别需要保留提示点或对象选框。'],
    ['image.remove-bg', refining(hints('keep', 65)), '对象选区最多使用 64 个稀疏提示点。'],
    ['image.remove-bg', refining(box(50, 50.001)), '对象选框须在原图范围内。'],
    ['image.remove-bg', { ...refining(hints('keep')), ...edge }, '边缘细化必须沿用当前已保存的原生选区'],
    ['image.erase', {}, '请先在图片上涂抹要处理的区域。'],
    ['image.erase', { maskStrokes: [stroke('erase', 4000), stroke('keep', 97)] }, '蒙版点数过多。'],
    ['image.erase', { maskStrokes: 'x'.repeat(262_144) }, '蒙版过大，请减少笔划。'],
    ['image.outpaint', { outpaintScale: 1.25 }, '扩展比例无效。'],
    ['image.outpaint', { outpaintAspect: '101:1' }, '扩展画幅无效。'],
    ['image.outpaint', { outpaintLeft: 51 }, '扩展边界超出范围。'],
    ['image.annotation-reference', {}, '请填写标记区域的编辑要求。'],
    ['image.annotation-composite', { cropX: 30 }, '标记区域需位于图片内。'],
    ['image.panorama-repair', { panoramaRepairPole: 'top' }, '请选择顶部、底部或两者。'],
  ];
  for (const [id, settings, sentence] of cases) {
    // The code and the opening words are common to all refusals, so the sentence is what tells one
    // fault from another. It is also the message of the assertion, which names the row that
    // failed.
    assert.throws(
      () => recipe(id, settings),
      (error: Error & { code?: string }) =>
        error.code === 'IMAGE_PROCESSING_SETTINGS_INVALID' &&
        error.message.startsWith(`图片处理：`) &&
        error.message.includes(sentence),
      sentence,
    );
  }
  // The same "erase" hint that is refused above as a first selection passes once a saved state
  // comes with it.
  recipe('image.remove-bg', refining({ ...hints('erase'), state: STATE }));
  // An excess of 1e-10 is taken for rounding and passes, unlike the 0.001 above.
  recipe('image.remove-bg', refining(box(50, 50 + 1e-10)));
});

test('an extended picture has these sizes', () => {
  // Left out, each margin would be 10 percent. They are set to zero so that the scale or the
  // aspect alone decides the size.
  const none = { outpaintLeft: 0, outpaintRight: 0, outpaintTop: 0, outpaintBottom: 0 };
  // For a picture of 1000 by 800, margins of 10 percent give 1200 by 960 with the picture at 100,
  // 80. At 2K everything grows by 2048 / 1200: the picture's edges fall at 170.67 and 1877.33, and
  // 1877 - 171 is the 1706 expected, where rounding the width itself would give 1707. For 16:9,
  // 800 * 16 / 9 = 1422.2 becomes 1423, and half of the added 423 becomes 211.
  const cases: [settings: object, canvas: number[], inner: number[]][] = [
    [{}, [1200, 960, 100, 80, 1200, 960], [100, 80, 1000, 800]],
    [{ outpaintResolution: '2K' }, [1200, 960, 100, 80, 2048, 1638], [171, 137, 1706, 1365]],
    [{ ...none, outpaintScale: 1.5 }, [1500, 1200, 250, 200, 1500, 1200], [250, 200, 1000, 800]],
    [{ ...none, outpaintAspect: '16:9' }, [1423, 800, 211, 0, 1423, 800], [211, 0, 1000, 800]],
  ];
  for (const [settings, canvas, inner] of cases) {
    const fields = recipe('image.outpaint', settings) as unknown as OutpaintFields;
    const geometry = imageExtensionOutputGeometry(1000, 800, fields);
    const { width, height, left, top, outputWidth, outputHeight } = geometry;
    assert.deepEqual([width, height, left, top, outputWidth, outputHeight], canvas);
    // This also fixes the order of the keys in inner: left, top, width, height.
    assert.deepEqual(Object.values(geometry.inner), inner);
    // Only the 2K row changes the size of the picture itself, so it alone expects resampling.
    assert.equal(geometry.sourceResampled, inner[2] !== 1000);
  }
});

test('a selection holds only what selects', () => {
  const selection = { cropX: 1, cropY: 2, cropWidth: 3, cropHeight: 4 };
  assert.deepEqual(normalizeImageAnnotationSelection(selection), selection);
  // A prompt is a valid setting of the annotation tools, yet it selects nothing and is refused
  // here.
  assert.throws(() => normalizeImageAnnotationSelection({ ...selection, ...TEXT }), /未声明字段/);
});
