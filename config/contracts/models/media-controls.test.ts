/*
 * Pins down how media declarations are checked, how a model narrows its executor's offer, how
 * sizes and seeds are computed and which message a request hears. The fixtures below are shared
 * and spread into the cases, so a case shows mainly what it changes. Declarations go through the
 * validator first, and the request test then uses its normal form. Random sources are fixed
 * functions, which makes the drawn seeds predictable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  mediaControlInputIssue,
  mediaDimensionsForRatio,
  resolveGenerationSeed,
  validateMediaCapabilities,
} from './media-controls.ts';

const dimensions = { minimum: 256, maximum: 2048, multipleOf: 64, defaultLongestEdge: 1024 };
const seed = { minimum: 0, maximum: 4294967295, step: 1, integer: true, default: 0 };
const steps = {
  key: 'steps',
  label: 'Steps',
  type: 'number',
  integer: true,
  minimum: 1,
  maximum: 50,
  default: 8,
};
const strength = { key: 'strength', label: 'Strength', type: 'number', minimum: 0, maximum: 1, default: 1 };

test('a declaration is held to what can be made', () => {
  // The code is the prefix of the expected error and tells which validator refused; undefined
  // means that the declaration comes back equal. The ratio 4:1 just fits, as 1024 / 4 is the
  // minimum of 256, while 5:1 gives 204.8, which rounds to 192 on the grid of 64.
  const cases: [code: string | undefined, declaration: object][] = [
    [undefined, { dimensions, ratios: ['4:1'], seed }],
    ['MEDIA', { dimensions, ratios: ['5:1'] }],
    ['MEDIA', { dimensions: { ...dimensions, defaultLongestEdge: 1000 } }],
    ['MEDIA', { dimensions: { ...dimensions, minimumPixels: 9, maximumPixels: 8 } }],
    ['MEDIA', { ratios: ['16:9', '16:9'] }],
    ['MEDIA', { ratios: ['0:1'] }],
    ['MEDIA', { enableAudio: true }],
    ['MEDIA', { seed: { ...seed, default: undefined } }],
    ['AUDIO', { seed: { ...seed, when: { key: 'a', value: true } } }],
    ['AUDIO', { seed: null }],
    ['MEDIA', { promptMaxLength: 65537 }],
    ['MEDIA', { conditionedDenoising: { steps: 'steps', strength: 'strength', minimum: 1 } }],
  ];
  for (const [code, declaration] of cases) {
    const check = () => validateMediaCapabilities(declaration, 'image');
    if (code) assert.throws(check, { message: `${code}_CONTROL_CAPABILITIES_INVALID` });
    else assert.deepEqual(check(), declaration);
  }
});

test('a model may narrow what its executor offers, never widen it', () => {
  const ceilings = { ratios: ['1:1', '16:9'], controls: [steps, strength], dimensions, promptMaxLength: 900 };
  const under = (declaration?: unknown, most: object = ceilings) =>
    validateMediaCapabilities(declaration, 'image', most);
  assert.deepEqual(under(), ceilings);
  // Without integer and default, the narrowed control shows that both are filled in from the
  // executor's control.
  const { integer, default: _, ...plain } = steps;
  assert.deepEqual(under({ ratios: ['1:1'], controls: [{ ...plain, maximum: 20 }, strength] }), {
    ...ceilings,
    ratios: ['1:1'],
    controls: [{ ...steps, maximum: 20 }, strength],
  });
  // Each entry asks for something beyond the ceilings or drops a control, and must fail with the
  // mismatch code.
  const wider: unknown[] = [
    null,
    { ratios: ['4:3'] },
    { resolutions: ['2K'] },
    { controls: [steps] },
    { controls: [{ ...steps, maximum: 51 }, strength] },
    { controls: [{ ...steps, type: 'text', maxLength: 5 }, strength] },
    { dimensions: { ...dimensions, multipleOf: 32 } },
    { promptMaxLength: 901 },
    { seed },
  ];
  for (const declaration of wider) {
    assert.throws(() => under(declaration), { message: 'MEDIA_CONTROL_EXECUTOR_CONTRACT_MISMATCH' });
  }
  // Ceilings that declare no controls cannot be narrowed at all, even by an empty declaration.
  assert.throws(() => under({}, { ratios: ['1:1'] }), {
    message: 'MEDIA_CONTROL_EXECUTOR_CONTRACT_MISMATCH',
  });
});

test('the size of a ratio lies on the pixel grid of the model', () => {
  // For 3:2 the short side is 682.67, or 10.67 steps of 64, so it rounds to 11 steps and 704.
  const sizes = { '16:9': [1024, 576], '9:16': [576, 1024], '3:2': [1024, 704], '21:9': [1024, 448] };
  for (const [ratio, [width, height]] of Object.entries(sizes)) {
    assert.deepEqual(mediaDimensionsForRatio({ dimensions }, ratio), { width, height });
  }
  assert.equal(mediaDimensionsForRatio({ dimensions }, '16'), undefined);
});

test('a request hears the first thing that its model does not take', () => {
  const capabilities = validateMediaCapabilities(
    {
      ratios: ['16:9', '9:16'],
      duration: { minimum: 1, maximum: 10 },
      controls: [steps, strength],
      dimensions: { ...dimensions, maximumPixels: 1024 * 1024 },
      seed,
      promptMaxLength: 20,
      conditionedDenoising: { steps: 'steps', strength: 'strength', minimum: 3 },
    },
    'video',
  );
  // A steps value inside controls wins over the one beside it. A width of 2048 keeps the usual
  // height of 576, which makes 1179648 pixels and passes the limit of 1048576. A strength of 0.3
  // leaves floor(8 * 0.3) = 2 steps, below the minimum of 3, but this matters only with
  // conditioning.
  const cases: [request: object, issue: string | undefined][] = [
    [{}, undefined],
    [{ controls: null }, '当前模型参数无效。'],
    [{ steps: 51 }, '参数 steps 不在当前模型支持的范围或步长内。'],
    [{ steps: 51, controls: { steps: 5 } }, undefined],
    [{ unknown: 51 }, undefined],
    [{ ratio: '1:1' }, '当前模型不支持已选比例。'],
    [{ durationSeconds: 11 }, '时长不在当前模型支持的范围内。'],
    [{ prompt: ' ' }, '当前模型文本长度或内容无效。'],
    [{ seed: -1 }, '当前模型随机种子无效。'],
    [{ width: 1000 }, '当前模型尺寸不在已声明范围或像素网格内。'],
    [{ width: 2048 }, '当前模型尺寸的总像素数超出已声明范围。'],
    [{ strength: 0.3, conditioning: [{}] }, '当前重绘参数没有足够的有效去噪步数。'],
    [{ strength: 0.3 }, undefined],
  ];
  for (const [request, issue] of cases) {
    assert.equal(mediaControlInputIssue({ prompt: 'A cat', ...request }, capabilities), issue);
  }
});

test('a seed of 0 draws one on the grid; any other is kept', () => {
  // The values that can be drawn are 2, 4, 6, 8 and 10; 0.5 * 5 rounds down to index 2, which is
  // 6.
  const even = { minimum: 0, maximum: 10, step: 2 };
  assert.equal(resolveGenerationSeed(7), 7);
  assert.equal(
    resolveGenerationSeed(0, even, () => 0.5),
    6,
  );
  assert.equal(
    resolveGenerationSeed(0, undefined, () => 0),
    1,
  );
  assert.throws(() => resolveGenerationSeed(7, even), /GENERATION_SEED_INVALID/);
  assert.throws(() => resolveGenerationSeed(0, { minimum: 1 }, () => 0), /GENERATION_SEED_INVALID/);
  // The range is valid but holds nothing above 0, so there is nothing to draw although a source is
  // given.
  assert.throws(() => resolveGenerationSeed(0, { maximum: 0 }, () => 0), /RANDOM_SOURCE_REQUIRED/);
  assert.throws(() => resolveGenerationSeed(0, undefined, () => 1), /RANDOM_SOURCE_INVALID/);
});
