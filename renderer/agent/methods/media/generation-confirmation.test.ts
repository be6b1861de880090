/*
 * Checks the words put to the user before a film is made, for each of the three kinds of card: a
 * plain route, a model product and a model whose files lie on the canvas. The cards are bare
 * objects with only the fields that the texts read. The second test first asks when the canvas
 * yields such a bundle and then puts one to the user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Translate, translateText } from '../../../i18n/translate.ts';
import { resolveGenerationModelConfiguration } from '../../../media-generation/clips/generation-model-configuration.ts';
import { canvasBundle } from './canvas-bundle.ts';
import { type ConfirmedCard, generationConfirmationFor } from './generation-confirmation.ts';

const t: Translate = (text, values) => translateText('zh', text, values);
/**
 * `configuration` is laid over the defaults inside the card, `more` over the card itself, which is
 * how a test sets isNew or a bundle.
 */
const card = (configuration: object, more: object = {}) =>
  ({
    node: { id: 'film', type: 'video', data: {} },
    isNew: false,
    inputs: ['boat'],
    sent: [{ assetId: 'boat', kind: 'image', title: 'Boat' }],
    configuration: { kind: 'video', controls: [], value: {}, route: { modelId: '' }, ...configuration },
    ...more,
  }) as unknown as ConfirmedCard;
const route = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };

test('a film is put to its user with the figures with which it will run', () => {
  // An empty model id counts as not chosen: the summary says so, and the sources hold null for the
  // route.
  const bare = generationConfirmationFor(card({}), t);
  assert.equal(bare.summary, '当前视频路由：尚未选择（待检查）；本次未指定额外参数');
  assert.match(bare.question, /^是否按当前视频路由与本次参数生成？当前视频路由/);
  assert.deepEqual(bare.sources, { route: null, sourceNodeId: 'film' });

  const controls = [
    { id: 'duration', label: '时长', type: 'number' },
    { id: 'ratio', label: '比例', type: 'string', choices: [{ value: '16x9', label: '16:9' }] },
    { id: 'loop', label: '循环', type: 'boolean' },
  ];
  // The seed has no control, yet is expected in the summary, since the plain figures are read from
  // the values. They come before the ratio and the loop.
  const value = { duration: 8, ratio: '16x9', loop: false, seed: 7 };
  const cloud = generationConfirmationFor(card({ controls, value, route }, { isNew: true }), t, false);
  assert.equal(
    cloud.summary,
    '当前视频路由：gen4_turbo（runway）；单段时长 8秒；随机种子 7；比例 16:9；循环 关闭；一起发送给服务：Boat',
  );
  // Only 5 and 10 seconds can be made, so a wish of 6 runs as 5 and the text has to tell both.
  const lengths = { id: 'duration', minimum: 5, maximum: 10, step: 5 };
  const other = generationConfirmationFor(card({ controls: [lengths], value: { duration: 6 }, route }), t);
  assert.match(other.summary, /单段时长 5秒（想要 6秒，这个模型能做 5, 10秒）；/);
  assert.match(cloud.question, /^请再次确认当前视频路由与参数：/);
  assert.deepEqual(
    cloud.options.map(({ label }) => label),
    ['确认生成', '调整参数'],
  );
  // A cloud route has to say that it is paid for; a card without a model must not.
  assert.match(cloud.options[0]!.description, /付费/);
  assert.doesNotMatch(bare.options[0]!.description, /付费/);

  // The product can give sound, but the card's data has no enableAudio, so no line about sound is
  // expected.
  const executionProfile = { templates: [], bindingDefaults: { clipComposition: { audioOutput: {} } } };
  const lora = { id: 'ink', label: 'Ink', strengthControls: [{ id: 'model', label: '强度', default: 1 }] };
  const product = { id: 'p', label: 'P', executionProfile, loras: [lora] };
  const ofProduct = (loras: readonly object[]) =>
    generationConfirmationFor(
      card({ product, selection: { modeId: 'text', loras }, modelLabel: 'Film', modeLabel: '文字' }),
      t,
    );
  assert.equal(ofProduct([]).summary, 'Film；文字；输入素材 1 项；LoRA：不使用');
  // The chosen strength of 0.4 replaces the default of 1.
  assert.match(ofProduct([{ id: 'ink', strengths: { model: 0.4 } }]).summary, /LoRA：Ink（强度 0.4）$/);
});

test('the model nodes of the canvas say what the maker’s model runs with elsewhere, within its bounds', async () => {
  const own = { source: 'local', providerId: 'comfyui', modelId: 'orvex-nimbra' };
  // The defaults describe the one case that yields a bundle; each assertion below changes a single
  // thing.
  const found = async (wishes: object, films = 1, given: object = {}, mode = 'remote-comfyui') => {
    const nodes = Array.from({ length: films }, (_, at) => ({ id: `${at}`, type: 'video', data: {} }));
    const configuration = { route: { ...own, ...given } } as never;
    const ask = async () => ({ inferenceServiceMode: mode });
    return canvasBundle(ask, { nodes } as never, configuration, { ...wishes });
  };
  // Steps are held between 1 and 50: 80 becomes 50, and 0.4 becomes 1.
  assert.deepEqual([(await found({ steps: 80 }))?.steps, (await found({ steps: 0.4 }))?.steps], [50, 1]);
  assert.equal((await found({ width: 640 }))?.width, 640);
  // A second video node, a product id or a local service each lead to no bundle.
  assert.equal(await found({}, 2), undefined);
  assert.equal(await found({}, 1, { productId: 'nimbra' }), undefined);
  assert.equal(await found({}, 1, {}, 'local-comfyui'), undefined);
  // Only the steps are set here; the 1344×768 in the question comes from what an empty canvas
  // resolves to.
  const bundle = { ...resolveGenerationModelConfiguration({ nodes: [] }), steps: 20 };
  const { kind, question, options } = generationConfirmationFor(card({ route: own }, { bundle }), t);
  // The card also has a route, so this shows that the bundle goes before it.
  assert.deepEqual([kind, options.length], ['nimbra-bundle', 5]);
  assert.match(question, /20 步；1344×768/);
});
