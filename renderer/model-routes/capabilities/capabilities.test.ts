/*
 * Checks how the settings and media inputs of a model are found: from the nodes of a ComfyUI
 * workflow, from what a provider declares or a family is known for, and from a storyboard route.
 * The first tests hand small graphs and node definitions straight to the workflow reader. Those in
 * the middle load through a backend that records its calls, which shows what is kept, when it is
 * asked for again and what a failure leaves behind. Kept results are looked up by backend, so
 * these tests each build their own.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { chosenModelFiles } from '../../media-actions/workflows/model-file-controls.ts';
import { FROZEN_COMFY_MANIFEST } from '../../media-actions/workflows/workflow-bindings.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import {
  dropModelCapabilityCaches,
  knownModelCapabilities,
  loadModelMediaCapabilities,
  type ModelCapabilityResult,
  renewedModelCapabilities,
} from './load-capabilities.ts';
import { providerMediaCapabilities } from './model-capabilities.ts';
import { modelFileCompatibilityLabel } from './model-file-compatibility.ts';
import { resolveStoryboardRatio, storyboardRouteSettings } from './storyboard-route.ts';
import { workflowParameterBinding } from './workflow-parameters.ts';

const field = (type: unknown, options: object = {}) => [type, options];
const definition = (required: object, output_node = false) => ({ input: { required }, output_node });
/**
 * The `lora` input has the form of a choice but lists model files, and `model` takes a link;
 * neither may become a setting.
 */
const SAMPLER = {
  steps: field('INT', { min: 1, max: 10_000 }),
  cfg: field('FLOAT', { min: 0, max: 100, step: 0.5 }),
  // As many as ComfyUI has.
  sampler_name: field(['euler', ...Array.from({ length: 33 }, (_, index) => `sampler_${index}`)]),
  lora: field(['one.safetensors']),
  add_noise: field('BOOLEAN'),
  model: field('MODEL'),
};
const NODES = {
  Loader: definition({ ckpt_name: field(['a.ckpt']), clip_skip: field('INT', { min: 0, max: 9 }) }),
  LoadImage: definition({ image: field(['a.png'], { image_upload: true }) }),
  Sampler: { ...definition(SAMPLER), display_name: 'Sampler' },
  Save: definition({ images: field('IMAGE'), filename_prefix: field('STRING') }, true),
};
/**
 * Node 4 isn't linked to Save, and `unknown` has no definition in Sampler, so the settings must
 * come from node 2 without either of them.
 */
const graph = (): ComfyPromptGraph => ({
  1: { class_type: 'Loader', inputs: { ckpt_name: 'a.ckpt', clip_skip: 1 } },
  2: {
    class_type: 'Sampler',
    inputs: {
      steps: 20,
      cfg: 7,
      sampler_name: 'euler',
      lora: 'one.safetensors',
      add_noise: true,
      model: ['1', 0],
      unknown: 3,
    },
  },
  3: { class_type: 'Save', inputs: { images: ['2', 0], filename_prefix: 'x' } },
  4: { class_type: 'Sampler', inputs: { steps: 5 } },
});
const controlsOf = (workflow: object) =>
  workflowParameterBinding(workflow, NODES).controls.map(({ parameter, control }) => [
    parameter,
    control.type,
  ]);

test('numbers, choices and switches of a workflow become settings; model files and links don’t', () => {
  assert.deepEqual(controlsOf(graph()), [
    ['add_noise', 'boolean'],
    ['cfg', 'number'],
    ['sampler_name', 'select'],
    ['steps', 'number'],
  ]);
  // 2.5 is no whole number, and 0.3 isn't reached from 0 in steps of 0.5. Such values cost their
  // inputs the setting, while the others stay.
  const odd = graph();
  Object.assign(odd['2']!.inputs, { steps: 2.5, cfg: 0.3 });
  assert.deepEqual(controlsOf(odd).flat(), ['add_noise', 'boolean', 'sampler_name', 'select']);
  // Ten linked copies and the first sampler have four settings apiece, 44 together, of which 16
  // are kept.
  const many = graph();
  for (let id = 10; id < 20; id += 1) {
    many[id] = structuredClone(many['2']!);
    many['3']!.inputs[`more${id}`] = [String(id), 0];
  }
  assert.equal(controlsOf(many).length, 16);
});

test('the only size of a workflow is offered by its name, two by the names of their nodes', () => {
  const side = field('INT', { min: 16, max: 16_384, step: 8 });
  const known = { ...NODES, Empty: definition({ width: side, height: side }) };
  const sized = (width: unknown) => ({ class_type: 'Empty', inputs: { width, height: 384 } });
  const offered = (more: object) => {
    const workflow: ComfyPromptGraph = { ...graph(), ...more };
    // The added nodes must be linked to Save, or their inputs wouldn't count as part of the
    // workflow.
    Object.assign(workflow['3']!.inputs, Object.fromEntries(Object.keys(more).map((id) => [id, [id, 0]])));
    // A key of nine or more characters shows up as false, so the test relies on its length and not
    // on its wording.
    return workflowParameterBinding(workflow, known)
      .controls.slice(0, 4)
      .map(({ control }) => [control.key.length < 9 && control.key, control.label, control.default]);
  };
  assert.deepEqual(offered({ 7: sized(512) }).slice(0, 2), [
    ['width', '宽度', 512],
    ['height', '高度', 384],
  ]);
  // With two sizes the plain names would be ambiguous. The label then starts with the node's
  // title, or with its class where it has none, as for node 7.
  const titled = { ...sized(1024), _meta: { title: 'Large' } };
  assert.deepEqual(offered({ 7: sized(512), 8: titled }), [
    [false, 'Empty · width', 512],
    [false, 'Empty · height', 384],
    [false, 'Large · width', 1024],
    [false, 'Large · height', 384],
  ]);
});

test('media go to the one place that a workflow has for them', () => {
  const upload = { class_type: 'LoadImage', inputs: { image: 'a.png' } };
  // Both upload nodes are in the graph each time; `places` says which of them are linked to Save.
  const withUploads = (...places: string[]) => {
    const workflow: ComfyPromptGraph = { ...graph(), 5: upload, 6: upload };
    for (const id of places) workflow['3']!.inputs[`image${id}`] = [id, 0];
    return workflowParameterBinding(workflow, NODES).source?.node_id;
  };
  // An upload node that isn't linked is no place for media. One linked node is the source, and two
  // are refused because nothing tells which is meant.
  assert.deepEqual([withUploads(), withUploads('5')], [undefined, '5']);
  assert.throws(() => withUploads('5', '6'), /多个素材上传输入/);
  assert.throws(() => workflowParameterBinding({ 1: graph()['1'] }, NODES), /输出节点定义/);
});

const SHIPPED = 'bundled:text-to-image.json';
const shippedOption = { id: `workflow:${SHIPPED}`, providerId: 'comfyui', workflowId: SHIPPED };
const shippedFile = join(import.meta.dirname, '../../../workflows/text-to-image.json');
/**
 * The hash comes from the manifest because a shipped workflow with a different one yields no
 * capabilities, as the next test shows.
 */
const shippedDetail = {
  id: SHIPPED,
  source: 'bundled',
  format: 'api',
  executable: true,
  agent_enabled: true,
  source_sha256: FROZEN_COMFY_MANIFEST.workflows[SHIPPED]!.sha256,
  graph: JSON.parse(readFileSync(shippedFile, 'utf8')),
};

/** A page's backend with these workflows, which counts what it is asked for. */
function backendWith(workflows: Record<string, object>) {
  // Workflow ids and ComfyUI paths share one list in the order of the calls, so its length tells
  // whether a load was answered from what is kept.
  const asked: string[] = [];
  const backend = testBackend({
    async workflowDetail({ id }: { id: string }) {
      asked.push(id);
      return workflows[id];
    },
    async comfyProxyRequest({ path }: { path: string }) {
      asked.push(path);
      return { serviceId: 's', json: NODES };
    },
    comfyConnectionRead: async () => ({ configured: true }),
    modelCatalog: async () => ({ models: [] }),
  });
  return { backend, asked };
}

test('the shipped workflow has its ratios and settings on a machine of which nothing is known', async () => {
  const { backend, asked } = backendWith({ [SHIPPED]: shippedDetail });
  const { caps } = await loadModelMediaCapabilities(backend, 'image', shippedOption).pending;
  // `NODES` doesn't describe the checkpoint loader, so there is no choice of model file here;
  // three settings remain.
  assert.deepEqual([caps?.ratios?.[0], caps?.controls?.length], ['1:1', 3]);
  assert.deepEqual(asked, [SHIPPED, '/object_info']);
  const changed = backendWith({ [SHIPPED]: { ...shippedDetail, source_sha256: 'other' } }).backend;
  assert.deepEqual(await loadModelMediaCapabilities(changed, 'image', shippedOption).pending, {});
});

test('the shipped workflow runs on the model that the user chooses, and on one for pictures otherwise', async () => {
  // The video model comes first in the list, so a default that simply took the first file would
  // fail here. It must still be offered, hence two options.
  const files = ['ltx-video-2b.safetensors', 'fox.safetensors'];
  const loader = { input: { required: { ckpt_name: [files] } } };
  const { backend } = backendWith({ [SHIPPED]: shippedDetail });
  const json = { ...NODES, CheckpointLoaderSimple: loader };
  backend.comfyProxyRequest = (async () => ({ serviceId: 's', json })) as never;
  const { caps } = await loadModelMediaCapabilities(backend, 'image', shippedOption).pending;
  const [choice, ...others] = caps!.controls as unknown as {
    key: string;
    default: unknown;
    options: object[];
  }[];
  assert.deepEqual([choice!.default, choice!.options.length, others.length], ['fox.safetensors', 2, 3]);
  // The chosen file travels among the ordinary settings under its control's key.
  // `chosenModelFiles` separates it from them, which leaves `steps` alone in `others`.
  const chosen = chosenModelFiles(shippedDetail.graph, { [choice!.key]: files[0], steps: 3 });
  assert.deepEqual(chosen.others, { steps: 3 });
  assert.deepEqual(
    chosen.values.map(({ parameter, value }) => [parameter, value]),
    [['ckpt_name', files[0]]],
  );
});

test('a workflow of the user’s is asked for once, until something has changed', async () => {
  const { backend, asked } = backendWith({ 'user:own.json': { graph: graph() } });
  const option = { id: 'workflow:user:own.json', providerId: 'comfyui', workflowId: 'user:own.json' };
  const load = () => loadModelMediaCapabilities(backend, 'image', option).pending;
  // The second load starts before the first has finished. Both must share one read: two entries in
  // `asked`, one for the workflow and one for the node definitions.
  const [first, second] = await Promise.all([load(), load()]);
  assert.deepEqual([first.caps?.controls?.length, second], [4, first]);
  assert.deepEqual([asked.length, knownModelCapabilities(backend, 'image', option)], [2, first]);
  // After the drop nothing is known, and the next load asks for both again, which makes four.
  dropModelCapabilityCaches(backend);
  assert.equal(knownModelCapabilities(backend, 'image', option), undefined);
  await load();
  assert.equal(asked.length, 4);
});

test('a workflow whose ComfyUI was down is looked at again', async () => {
  const { backend } = backendWith({ 'user:own.json': { graph: graph() } });
  const option = { id: 'workflow:user:own.json', providerId: 'comfyui', workflowId: 'user:own.json' };
  const load = () => loadModelMediaCapabilities(backend, 'image', option).pending;
  const { comfyProxyRequest } = backend;
  // The failed read gives an empty result that mustn't be kept: the load after it finds the four
  // settings although nothing was dropped in between.
  backend.comfyProxyRequest = () => Promise.reject(new Error('fetch failed'));
  assert.deepEqual(await load(), {});
  backend.comfyProxyRequest = comfyProxyRequest;
  assert.equal((await load()).caps?.controls?.length, 4);
});

test('whoever comes back to the window finds what ComfyUI has got meanwhile, and what it had where it rests', async (t) => {
  // Node has no `window`, so a bare EventTarget receives the focus events. It is removed
  // afterwards because the other tests run without one.
  const page = new EventTarget();
  Object.assign(globalThis, { window: page });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const files = ['fox.safetensors'];
  let isThere = true;
  const { backend } = backendWith({ [SHIPPED]: shippedDetail });
  backend.comfyProxyRequest = (async () => {
    if (!isThere) throw new Error('fetch failed');
    // The list is copied for each answer; with a shared array, the later push would also change
    // what had already been read.
    const loader = { input: { required: { ckpt_name: [[...files]] } } };
    return { json: { ...NODES, CheckpointLoaderSimple: loader } };
  }) as never;
  const filesOf = ({ caps }: ModelCapabilityResult) => {
    const [choice] = caps!.controls as unknown as { options: object[] }[];
    return choice!.options.length;
  };
  const model = [backend, 'image', shippedOption] as const;
  assert.equal(filesOf(await loadModelMediaCapabilities(...model).pending), 1);
  // A new file alone renews nothing; the focus event has to come first.
  files.push('sea.safetensors');
  assert.equal(await renewedModelCapabilities(...model), undefined);
  page.dispatchEvent(new Event('focus'));
  // Several cards may show it.
  const renewed = await Promise.all([1, 2].map(() => renewedModelCapabilities(...model)));
  // Both calls after one focus event must get the new list, not just the one that comes first.
  assert.deepEqual(
    renewed.map((each) => each && filesOf(each)),
    [2, 2],
  );

  // With ComfyUI down the renewal answers nothing, and the last good result with its two files
  // stays known.
  isThere = false;
  page.dispatchEvent(new Event('focus'));
  assert.equal(await renewedModelCapabilities(...model), undefined);
  assert.equal(filesOf(knownModelCapabilities(...model)!), 2);
});

test('a cloud model accepts what its provider declares, or what its family is known for', () => {
  // Nothing is declared here, so the eleven ratios follow from the model's id, and for pictures
  // only.
  const family = { id: 'gpt-image-2-mini', providerId: 'custom' };
  assert.equal(providerMediaCapabilities('image', family)?.ratios?.length, 11);
  assert.equal(providerMediaCapabilities('video', family), undefined);
  // Declared ratios replace those of the family; they aren't added to them.
  const own = { ...family, capabilities: { ratios: ['2:1'] } };
  assert.deepEqual(providerMediaCapabilities('image', own)?.ratios, ['2:1']);
});

test('a model file says what it is good for', () => {
  const file = (name: string, compatibility?: object) =>
    ({ id: name, name, compatibility }) as unknown as LocalModelRecord;
  // The state depends on the status: no record at all, a configured runtime, and a kind that is
  // recognized but has no runtime.
  const configured = { kind: 'video', status: 'runtime-configured', adapterId: 'a' };
  const states = [undefined, configured, { kind: 'image', status: 'runtime-missing' }].map(
    (compatibility) => modelFileCompatibilityLabel(file('a.ckpt', compatibility)).state,
  );
  assert.deepEqual(states, ['unrecognized', 'runtime-configured', 'recognized-not-runnable']);
});

test('a storyboard of a cloud model has a ratio and no size', () => {
  const route = { source: 'cloud', providerId: 'custom', modelId: 'gpt-image-1' } as const;
  const settings = storyboardRouteSettings(route, 'image.storyboard-grid');
  assert.equal(settings?.defaultRatio, '1:1');
  // A ratio comes from the stored settings or from the request, and from the route's default where
  // neither names one.
  const ratio = (stored: object, intent = {}) => resolveStoryboardRatio(settings, { ...stored }, intent);
  assert.deepEqual(
    [ratio({}), ratio({}, { ratio: '3:2' }), ratio({ storyboardRatio: '2:3' })],
    ['1:1', '3:2', '2:3'],
  );
  const code = 'IMAGE_STORYBOARD_SETTINGS_UNSUPPORTED';
  // Refused are a request that contradicts the stored ratio, a ratio that isn't offered, a width
  // from either side, and a setting that a storyboard of this route doesn't have.
  const refused: [stored: object, intent: object][] = [
    [{ storyboardRatio: '1:1' }, { ratio: '3:2' }],
    [{ storyboardRatio: '7:1' }, {}],
    [{ storyboardOutputWidth: 900 }, {}],
    [{}, { width: 900 }],
    [{}, { steps: 4 }],
  ];
  for (const [stored, intent] of refused) assert.throws(() => ratio(stored, intent), { code });
  // A route without storyboard settings is refused with the same code instead of getting a
  // default.
  assert.throws(() => resolveStoryboardRatio(undefined, {}), { code });
});
