/*
 * Checks how workflows are chosen, bound, sized and filled, partly on the shipped files and partly
 * on small handmade objects. The manifest, the binding and the graph file of a workflow have to
 * agree, and the first test holds the three together. The text-to-image binding is resolved once
 * while the module loads and shared by the tests, whereas its graph is parsed anew for each
 * change. Many refusals are matched by their Chinese message, so rewording a message can fail a
 * test here.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { validateMediaCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { isSecretName } from '../../../config/contracts/values/secret-texts.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { comfyNodeCatalog, comfyNodeInputValues } from './comfy-node-catalog.ts';
import {
  checkMediaActionControls,
  chosenActionSettings,
  mediaActionWorkflowCapability,
} from './media-action-capability.ts';
import type { MediaProductBundle } from './media-product-bundles.ts';
import { nodeOutputDimensions } from './node-output-dimensions.ts';
import { selectProductWorkflowId } from './product-workflow.ts';
import {
  FROZEN_COMFY_MANIFEST,
  graphControlKeys,
  type ResolvedWorkflowBinding,
  resolvedWorkflowBinding,
  resolveWorkflowBinding,
} from './workflow-bindings.ts';
import {
  checkWorkflowInputBindings,
  singleWorkflowMediaInput,
  workflowControlValues,
} from './workflow-inputs.ts';

const SHIPPED = 'bundled:text-to-image.json';
/**
 * The id without its `bundled:` prefix is the file name in the workflows folder:
 * `bundled:text-to-image.json` reads `text-to-image.json`.
 */
const fileOf = (workflowId: string) =>
  readFileSync(join(import.meta.dirname, '../../../workflows', workflowId.slice('bundled:'.length)), 'utf8');
/**
 * Parsed at each call, so a test may damage its graph without spoiling the next one.
 */
const shippedGraph = (): ComfyPromptGraph => JSON.parse(fileOf(SHIPPED));
const binding = resolvedWorkflowBinding(SHIPPED)!;
const steps = binding.controls!.find(({ parameter }) => parameter === 'steps');

test('every shipped workflow is the reviewed one, with the inputs that its binding writes into', () => {
  for (const [id, { sha256 }] of Object.entries(FROZEN_COMFY_MANIFEST.workflows)) {
    // The digest covers the whole text of the file, so even a changed space needs a new digest in
    // the manifest. The id is passed as the message to show which workflow failed.
    assert.equal(sha256Hex(fileOf(id)), sha256, id);
    const bound = resolvedWorkflowBinding(id);
    if (bound) checkWorkflowInputBindings(JSON.parse(fileOf(id)), bound);
  }
  // Changes a fresh graph at once but returns the check as a function, because assert.throws has
  // to call it itself.
  const broken = (change: (graph: ComfyPromptGraph) => void) => {
    const graph = shippedGraph();
    change(graph);
    return () => checkWorkflowInputBindings(graph, binding);
  };
  const sampler = (graph: ComfyPromptGraph) => graph['3']!;
  // The same error is read twice, in Chinese by messageOf and in English by messageFor, so both
  // texts must name the node and the input.
  assert.throws(
    broken((graph) => delete graph['6']!.inputs.text),
    (error) => {
      assert.match(messageOf(error), /节点 6 的 text 不存在/);
      assert.match(messageFor(error, 'en'), /its node 6 does not take “text”/);
      return true;
    },
  );
  // A pair of node id and output index is how ComfyUI writes a connection; a value set by a person
  // would cut it.
  assert.throws(
    broken((graph) => (sampler(graph).inputs.steps = ['5', 0])),
    /已连接上游节点/,
  );
  assert.throws(
    broken((graph) => (sampler(graph).inputs.steps = 21)),
    /默认值/,
  );
  // Node id and input stay as they were. Only the class differs, which is enough to change the
  // hashed key.
  assert.throws(
    broken((graph) => (sampler(graph).class_type = 'Other')),
    /类型与参数声明不一致/,
  );
});

// The child declares node 2 and still ends up with node 1, since the parent's inputs are spread
// last. Its empty list of controls is kept, and `extends` doesn't show in the result.
test('a binding that extends another keeps its inputs and brings its own controls', () => {
  const input = (node_id: string) => ({ node_id, parameter: 'text', value: 'prompt' as const });
  const bindings = { a: { inputs: [input('1')] }, b: { extends: 'a', inputs: [input('2')], controls: [] } };
  assert.deepEqual(resolveWorkflowBinding('b', bindings), { inputs: [input('1')], controls: [] });
});

test('a value of the user’s reaches the graph when the workflow offers it', () => {
  const key = steps!.control.key;
  const written = (mediaControls: JsonObject) => workflowControlValues(binding, { mediaControls });
  // The setting arrives under its hashed key and leaves as node, parameter and value. A fraction,
  // a key that isn't offered and a setting for a workflow without controls are refused below.
  assert.deepEqual(written({ [key]: 30 }), [{ node_id: '3', parameter: 'steps', value: 30 }]);
  assert.throws(() => written({ [key]: 30.5 }));
  assert.throws(() => written({ other: 1 }));
  assert.throws(() => workflowControlValues({}, { mediaControls: { [key]: 30 } }), /尚未确认/);
  assert.deepEqual(workflowControlValues({}, { mediaControls: {} }), []);
});

// No node here has a width and a height, so both keys are hashes that say nothing about their
// inputs. Only the suffix that graphControlKeys adds lets isSecretName recognise the first.
test('a key that is typed into a card is known as one wherever the card is read', () => {
  const graph = { 3: { class_type: 'Enhance', inputs: { api_key: '', style: '' } } };
  const keyOf = graphControlKeys(graph);
  assert.deepEqual(
    ['api_key', 'style'].map((parameter) => isSecretName(keyOf('3', parameter))),
    [true, false],
  );
  const control = { key: keyOf('3', 'api_key'), label: 'Enhance · api_key', type: 'text', maxLength: 100 };
  assert.ok(validateMediaCapabilities({ controls: [{ ...control, default: '' }] }, 'image'));
});

test('connected media go where there is one place for them', () => {
  // Each class gets an input named after what follows its first four letters. SaveImage thus has
  // an `image` input just like LoadImage, and only its class rules it out.
  const graph = (...classes: string[]) =>
    Object.fromEntries(
      classes.map((class_type, index) => [
        index,
        { class_type, inputs: { [class_type.slice(4).toLowerCase()]: 'a.png' } },
      ]),
    );
  assert.deepEqual(singleWorkflowMediaInput(graph('LoadImage', 'SaveImage'))?.parameter, 'image');
  assert.throws(() => singleWorkflowMediaInput(graph('LoadImage', 'LoadAudio')), /多个可接入素材/);
  assert.equal(singleWorkflowMediaInput({}), undefined);
});

test('a node’s size follows what it says, its ratio, and the grid of its workflow', () => {
  // Expected sizes are written out: 3:2 on a 512 edge would be 341.3 high and comes out as 344,
  // while 700 by 300 stays as typed.
  const cases: [data: JsonObject, kind: string, width: number, height: number][] = [
    [{}, 'image', 512, 512],
    [{}, 'video', 576, 328],
    [{ aspectRatio: '3:2' }, 'image', 512, 344],
    [{ width: 700, height: 300 }, 'image', 700, 300],
    [{ mediaActionId: 'image.panorama', editorSettings: { resolution: '1K' } }, 'image', 1024, 512],
    [
      {
        mediaActionId: 'image.storyboard-grid',
        mediaProductSelection: { productId: 'p', parameters: { width: 900, height: 600 } },
      },
      'image',
      ...([900, 600] as const),
    ],
  ];
  for (const [data, kind, width, height] of cases) {
    // Images are measured without a workflow and with the shipped one, and both must agree.
    for (const workflowId of kind === 'image' ? [undefined, SHIPPED] : [undefined]) {
      assert.deepEqual(nodeOutputDimensions(data, kind, workflowId), { width, height }, JSON.stringify(data));
    }
  }
  assert.throws(() => nodeOutputDimensions({ width: 700 }, 'image'), /同时填写/);
});

test('the workflow of a product follows what is connected, unless the route names another', () => {
  const mode = (id: string, workflowId: string) => ({ id, workflowId });
  const film = {
    id: 'film',
    workflowId: 'text',
    conditionedWorkflowId: 'any',
    operationWorkflows: { edit: 'edit' },
    modes: [mode('text-to-video', 'text'), mode('image-to-video', 'first')],
  } as unknown as MediaProductBundle;
  const chosen = (operation: string, roles?: string[] | boolean, workflowId?: string) =>
    selectProductWorkflowId(film, { workflowId }, operation, roles);
  // Nothing connected gives the text mode, media of unstated role the image mode, and a first with
  // a last frame the conditioned workflow. The route's `own` beats that, but `text`, the product's
  // usual workflow, doesn't displace the one for editing.
  assert.deepEqual(
    [
      chosen('generate'),
      chosen('generate', true),
      chosen('generate', ['first-frame', 'last-frame']),
      chosen('generate', ['first-frame', 'last-frame'], 'own'),
      chosen('edit', true, 'text'),
    ],
    ['text', 'first', 'any', 'own', 'edit'],
  );
  assert.equal(selectProductWorkflowId(undefined, {}, 'edit'), '');
});

test('a product declares an action only for itself, and a panorama keeps its projection', () => {
  const route: MediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'p' };
  const capabilities = { 'image.redraw': { ratios: ['1:1'] } };
  const product = {
    id: 'p',
    nodeKind: 'image',
    defaultLoras: [],
    configurationDigest: 'd',
    capabilityProfile: { controls: [], modes: [{ id: 'edit', operation: 'edit', inputs: [], controls: [] }] },
    executionProfile: {
      templateBindings: { edit: { workflowId: 'w', mediaActionCapabilities: capabilities } },
    },
  } as unknown as NodeModelProduct;
  // The action is found because the route's modelId equals the product's id. Another model, or an
  // action that the product doesn't declare, gives undefined.
  const found = mediaActionWorkflowCapability(route, 'image.redraw', { product });
  assert.deepEqual([found?.authority, found?.workflowId], ['runtime-product', 'w']);
  assert.equal(
    mediaActionWorkflowCapability({ ...route, modelId: 'q' }, 'image.redraw', { product }),
    undefined,
  );
  assert.equal(mediaActionWorkflowCapability(route, 'image.relight', { product }), undefined);

  const projected: ResolvedWorkflowBinding = {
    mediaActionCapabilities: {
      'image.panorama': { projectionControl: 'projected-reference-conditioning', conditioningInputs: [] },
    },
  };
  const check = (width: number, height: number) =>
    checkMediaActionControls(projected, 'image.panorama', { panoramaAspect: '2:1' }, { width, height });
  // 2048 by 1024 is exactly 2:1; with a height of 1000 the ratio is 2.048 and is refused.
  check(2048, 1024);
  assert.throws(() => check(2048, 1000), /2:1/);
});

test('an action runs with what its panel shows, whatever was chosen for another tool or model', () => {
  const larger = { resolutions: ['4K', '8K'] };
  const enhanced = (settings: JsonObject, capability?: object) =>
    chosenActionSettings(capability, 'image.enhance', settings).resolution;
  // No choice and a choice that isn't offered both fall to the first entry, 4K, while 8K is
  // offered and stays.
  assert.deepEqual(
    [{}, { resolution: '2K' }, { resolution: '8K' }].map((each) => enhanced(each, larger)),
    ['4K', '4K', '8K'],
  );
  assert.equal(enhanced({}, { ...larger, defaultResolution: '8K' }), '8K');
  assert.equal(enhanced({ resolution: '8K' }), undefined);
  const wide = { ratios: ['2:1'], defaultRatio: '2:1' };
  // 16:9 isn't among the ratios and gives way to the default. The resolution disappears, since
  // this capability offers none.
  const panorama = chosenActionSettings(wide, 'image.panorama', { panoramaAspect: '16:9', resolution: '4K' });
  assert.deepEqual(panorama, { panoramaAspect: '2:1' });
  assert.deepEqual(chosenActionSettings(undefined, 'image.redraw', { resolution: '4K' }), {
    resolution: '4K',
  });
});

test('a node of ComfyUI runs by itself when it has an output and every value', () => {
  const needing = (field: unknown) => ({ output_node: true, input: { required: { value: field } } });
  // Reversed, the catalog yields B before A, hence the order of the names: `first` is the node
  // with the choices x and y.
  const [second, first] = comfyNodeCatalog({
    B: { ...needing(['MODEL']), display_name: 'Last' },
    A: { ...needing([['x', 'y']]), display_name: 'Also' },
    broken: null,
  }).reverse();
  assert.deepEqual(comfyNodeInputValues(first!), {
    inputs: { value: 'x' },
    missing: [],
    independentlyRunnable: true,
  });
  // A value outside the choices counts as missing. The other node lacks a MODEL, so it can't run
  // by itself although it is an output.
  assert.deepEqual(comfyNodeInputValues(first!, { value: 'z' }).missing, ['value']);
  assert.equal(comfyNodeInputValues(second!).independentlyRunnable, false);
});
