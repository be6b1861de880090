/*
 * These tests drive the menu of models through hand-made nodes, settings and options, and look at
 * the label, the offered list and the patch that choosing a model yields. The small builders below
 * share one provider, so a route and an option with the same id stand for the same model. One test
 * puts a backend on the global window and fills the route store from it. It takes the window away
 * again when it ends, because the code under test reads that store by itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { CloudWorkflowConfig } from '../../config/contracts/cloud-workflow/binding.ts';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import type { ProductMode } from '../../config/contracts/models/model-product.ts';
import { testBackend } from '../backend/test-backend.ts';
import { translateText } from '../i18n/translate.ts';
import type { ConnectedMediaReference } from '../media/connected-media-inputs.ts';
import type { GenerationModelOption, NodeModelProduct } from '../media-actions/generation-model-option.ts';
import { mediaModelRoutesStoreFor } from '../settings/chosen-media-routes.ts';
import { summarizeNodeModelOptions } from './node-model-options.ts';

/**
 * The provider has to be the one that option() uses. Matching compares provider and id, so
 * cloud('ray-2') finds option('ray-2') without further settings.
 */
const cloud = (modelId: string, more: Partial<MediaRoute> = {}): MediaRoute => ({
  source: 'cloud',
  providerId: 'luma',
  modelId,
  ...more,
});

const option = (id: string, more: Partial<GenerationModelOption> = {}): GenerationModelOption => ({
  id,
  label: `The ${id}`,
  category: 'video',
  providerId: 'luma',
  origin: 'configured',
  ...more,
});

/**
 * The category also serves as the type of the node. That makes it the node's own kind, and only
 * then does its own mediaRoute count when the route is resolved.
 */
const summary = (
  category: CloudMediaKind,
  mediaRoute: MediaRoute | undefined,
  models: GenerationModelOption[],
  mediaRoutes = {},
) => summarizeNodeModelOptions({ type: category, data: { mediaRoute } }, category, { mediaRoutes }, models);

test('the menu says which model makes the node, also one that this machine lacks', () => {
  const ray = option('ray-2');
  const music = cloud('music_v1', { providerId: 'elevenlabs' });
  // In the third row the video model is filtered out of an image menu, so the label is the one for
  // an empty list. In the fifth, a model that no option matches is put on top under its bare id.
  // In the sixth, a cloud music model without an option is told of in the label alone, and the
  // list stays empty.
  const cases: [ReturnType<typeof summary>, id: string, label: string, offered: string[]][] = [
    [summary('video', undefined, []), '', '请添加模型', []],
    [summary('video', undefined, [ray]), '', '选择模型', ['The ray-2']],
    [summary('image', undefined, [ray]), '', '请添加模型', []],
    [summary('video', cloud('ray-2'), [ray]), 'ray-2', 'The ray-2', ['The ray-2']],
    [summary('video', cloud('gone'), [ray]), 'gone', 'gone', ['gone', 'The ray-2']],
    [summary('audio', music, []), 'music_v1', 'music_v1（待配置）', []],
  ];
  for (const [{ mediaModelId, mediaModelLabel, mediaModelOptions }, ...expected] of cases) {
    const shown = translateText('zh', mediaModelLabel);
    assert.deepEqual([mediaModelId, shown, mediaModelOptions.map(({ label }) => label)], expected);
  }
  // The label is a finding that carries the model's name, not a finished text, so the same summary
  // can be shown in another language.
  const { mediaModelLabel: awaiting } = summary('audio', music, []);
  assert.equal(translateText('en', awaiting), 'music_v1 (not set up yet)');
  // The entry for a missing model is there to be seen. Choosing it gives nothing, since select
  // looks among the known options alone.
  const missing = summary('video', cloud('gone'), [ray]);
  assert.equal(missing.mediaModelOptions[0]!.detail, '当前项目视频模型');
  assert.equal(missing.select('gone', []), undefined);
});

test('without ComfyUI, a card keeps the model that was chosen for it, but begins with none that would fail', async (context) => {
  // The same route serves twice: as the one last used for images, and later as the node's own
  // choice.
  const route: MediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'sdxl' };
  const mediaModelRoutes = { lastUsed: { image: route } };
  const localBackend = testBackend({ comfyConnectionRead: async () => ({ mediaModelRoutes }) });
  Object.assign(globalThis, { window: { localBackend } });
  // Registered before the refresh is awaited, so that the window goes away even when the refresh
  // fails.
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  // The summary reads the store synchronously. Without this wait the last used route would not be
  // there yet, and the first case would come out empty.
  await mediaModelRoutesStoreFor(localBackend).refresh();
  const known = { category: 'image', providerId: 'comfyui', origin: 'local' } as const;
  const idsOf = (own: MediaRoute | undefined, lacksComfy: boolean) =>
    summary('image', own, [option('sdxl', { ...known, lacksComfy })]).mediaModelId;
  // With ComfyUI the last used sdxl becomes current. Without it the same route is dropped and the
  // id is empty, unless the node holds the route itself.
  assert.deepEqual(
    [idsOf(undefined, false), idsOf(undefined, true), idsOf(route, true)],
    ['sdxl', '', 'sdxl'],
  );
});

test('a cloud workflow is offered wherever a route brings it along', () => {
  const workflowApi: CloudWorkflowConfig = {
    version: 1,
    providerId: 'runninghub',
    kind: 'image',
    fields: [{ nodeId: '1', fieldName: 'text', fieldValue: '', source: 'prompt' }],
  };
  // The workflow's id and its configuration are both needed. With one of them absent, no option
  // would be made from the route.
  const route = cloud('m', { providerId: 'runninghub', workflowId: '42', workflowApi });
  // The list of models is empty and the node has no route, so the one option can come only from
  // the settings of the canvas.
  const ofCanvas = summary('image', undefined, [], { image: route });
  const [imported] = ofCanvas.mediaModelOptions;
  assert.deepEqual([imported?.label, imported?.detail], ['RunningHub · 42', '已导入的工作流 API 配置']);
  // The workflow has to survive the way from route to option and back, or the node could not run
  // it after the choice.
  assert.deepEqual(ofCanvas.select('m', [])?.patch.mediaRoute, route);
  assert.equal(summary('image', route, []).mediaModelLabel, 'RunningHub · 42');
});

test('the model of an image service of one’s own is offered beside the others', () => {
  const route = cloud('painter-of-mine', { providerId: 'openai-compatible' });
  const others = [option('ray-2', { category: 'image' })];
  // The node's own ray-2 stays current, while the route of the settings adds a second entry to the
  // list.
  const { mediaModelId, mediaModelOptions, select } = summary('image', cloud('ray-2'), others, {
    image: route,
  });
  assert.deepEqual([mediaModelId, mediaModelOptions.length], ['ray-2', 2]);
  assert.deepEqual(select('painter-of-mine', [])?.patch.mediaRoute, route);
});

test('another model takes the settings of the last one away, and the prompt stays', () => {
  const failed = {
    prompt: 'a fox',
    seed: 7,
    status: 'error',
    mediaRoute: cloud('ray-2'),
  };
  const models = [option('ray-2'), option('ray-flash-2')];
  const { select } = summarizeNodeModelOptions({ type: 'video', data: failed }, 'video', {}, models);
  // The model in use can't be chosen again, so the settings that belong to it are not lost by a
  // second click.
  assert.equal(select('ray-2', []), undefined);
  const { selected, patch } = select('ray-flash-2', [])!;
  assert.equal(selected.label, 'The ray-flash-2');
  assert.deepEqual(patch.mediaRoute, cloud('ray-flash-2'));
  // The key has to be present with undefined as its value. If it were absent, merging the patch
  // would leave the old seed 7 in place.
  assert.ok('seed' in patch && patch.seed === undefined);
  // An error status alone doesn't let the patch reset the node, and an operation is written for
  // images only.
  assert.ok(!('prompt' in patch) && !('status' in patch) && !('operation' in patch));
});

test('a connected picture chooses the way of a product that changes pictures', () => {
  // Each kind named becomes one required input, so a mode without kinds works from words alone.
  const mode = (id: string, operation: string, ...kinds: string[]): ProductMode => ({
    id,
    label: id,
    operation,
    inputs: kinds.map((kind) => ({ id: kind, kind, role: 'reference', minimum: 1, maximum: 1 })),
    outputs: [],
    controls: [],
  });
  // The cast allows a product with just the few fields that these choices read.
  const productOf = (...modes: ProductMode[]) => {
    const product = {
      id: 'p',
      nodeKind: 'image',
      defaultLoras: [],
      capabilityProfile: { modes, controls: [] },
      executionProfile: {},
    } as unknown as NodeModelProduct;
    return option('p', { category: 'image', providerId: 'comfyui', origin: 'local', product });
  };
  const words = mode('words', 'generate');
  const picture: ConnectedMediaReference = { kind: 'image' } as ConnectedMediaReference;
  // Of two modes that edit, the first one wins. Where none edits, a mode that takes a picture is
  // used, and the node gets that mode's own operation, here generate. A product that takes no
  // pictures keeps its initial mode.
  const cases: [GenerationModelOption, ConnectedMediaReference[], modeId: string, operation: string][] = [
    [productOf(words, mode('edit', 'edit', 'image')), [], 'words', 'generate'],
    [productOf(words, mode('edit', 'edit', 'image')), [picture], 'edit', 'edit'],
    [productOf(words, mode('a', 'edit', 'image'), mode('b', 'edit', 'image')), [picture], 'a', 'edit'],
    [productOf(words, mode('variant', 'generate', 'image')), [picture], 'variant', 'generate'],
    [productOf(words), [picture], 'words', 'generate'],
  ];
  for (const [product, references, modeId, operation] of cases) {
    const { patch } = summary('image', undefined, [product]).select('p', references)!;
    const selection = patch.mediaProductSelection as { modeId: string };
    assert.deepEqual([selection.modeId, patch.operation], [modeId, operation]);
    assert.deepEqual(patch.mediaRoute, {
      source: 'local',
      providerId: 'comfyui',
      modelId: 'p',
      productId: 'p',
    });
  }
});
