/*
 * Checks how a node's stored choice of a model product turns into the mode, LoRAs and parameter
 * values that a run is asked with, and how a newly chosen mode, ratio or model becomes a patch.
 * The tests build their products with one helper and vary only what the case is about, mostly
 * starting from the selection that initialProductSelection gives. From there a case picks a mode,
 * resolves the values, or goes through productSelectionForExecution, which does both. Each call of
 * the helper builds a new product, so the tests share no state and need no order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { finding } from '../../../config/contracts/failure.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import { readNodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { picture } from '../inputs/example-inputs.ts';
import { modelSwitchParameterPatch } from './model-switch.ts';
import { productParameterValues, withRatio } from './product-parameters.ts';
import { lacksOnlyVerification, modelProductPreparationProblems } from './product-readiness.ts';
import {
  chosenModePatch,
  initialProductSelection,
  needsWords,
  productSelectionForExecution,
  productSelectionForOperation,
  selectModelProductMode,
} from './product-selection.ts';

const mode = (id: string, operation: string, changes: Partial<ProductMode> = {}): ProductMode => ({
  id,
  label: id,
  operation,
  inputs: [],
  outputs: [],
  controls: [],
  ...changes,
});
/**
 * The control reads the node field of its own name unless a change says otherwise, as the seconds
 * control below does with duration.
 */
const control = (id: string, changes = {}) => ({ id, label: id, type: 'integer', nodeField: id, ...changes });

/**
 * Changes are spread last and replace whole top-level keys without merging: a test that passes its
 * own executionProfile loses the binding for make and must bring every binding it needs. The cast
 * through unknown keeps the type checker from comparing this object with NodeModelProduct, so a
 * field missing here shows up only when a test runs.
 */
function painter(modes: ProductMode[], changes = {}): NodeModelProduct {
  const available = { artifactId: 'w', status: 'indexed' as const, modelIds: ['m'] };
  return {
    id: 'painter',
    label: 'Painter',
    nodeKind: 'image',
    status: 'indexed',
    defaultLoras: ['ink'],
    primaryArtifactId: 'w',
    executionProfileId: 'graph',
    primary: available,
    dependencies: [],
    configurationDigest: 'now',
    configurationStatus: 'valid',
    capabilityProfile: {
      id: 'p',
      modes,
      controls: [control('width'), control('height'), control('steps', { default: 20 })],
      parameterPresets: [
        {
          id: 'size',
          label: '',
          options: [{ id: 's', label: '16:9', parameters: { width: 1024, height: 576 } }],
        },
      ],
    },
    executionProfile: { templateBindings: { make: { workflowId: 'w' } } },
    loras: [{ id: 'ink', label: 'Ink', strengthControls: [control('strength', { default: 1 })] }],
    ...changes,
  } as unknown as NodeModelProduct;
}

test('an edit finds its mode, or asks for it', () => {
  const erase = mode('erase', 'edit', { mediaActionId: 'image.erase' });
  const product = painter([mode('make', 'generate'), mode('change', 'edit'), erase]);
  const stored = initialProductSelection(product);
  // The stored mode is make, the first of the product. One edit mode names the action exactly, so
  // it wins without the stored mode having a say.
  assert.equal(productSelectionForOperation(product, stored, 'edit', 'image.erase').modeId, 'erase');
  // Without an action both change and erase are edit modes, and the stored make is neither, so
  // there is no single answer.
  assert.throws(() => productSelectionForOperation(product, stored, 'edit'), {
    code: 'MODEL_PRODUCT_MODE_SELECTION_REQUIRED',
  });
  // With no edit mode at all there is nothing to choose between, hence a different code from the
  // ambiguous case above.
  assert.throws(() => productSelectionForOperation(painter([mode('make', 'generate')]), stored, 'edit'), {
    code: 'MODEL_PRODUCT_MODE_MISMATCH',
  });
  // Two modes claim the same action here, so only the stored mode can decide. A stored id that no
  // mode has is carried along unchanged and then matches neither twin, which ends in an error
  // instead of a guess.
  const twins = painter([erase, { ...erase, id: 'again' }]);
  const on = (modeId: string) => ({ ...stored, modeId });
  assert.equal(productSelectionForOperation(twins, on('again'), 'edit', 'image.erase').modeId, 'again');
  assert.throws(() => productSelectionForOperation(twins, on('gone'), 'edit', 'image.erase'));
});

test('another mode brings its own LoRAs only while the user left them alone', () => {
  const next = mode('other', 'generate', { defaultLoras: ['glow'] });
  const product = painter([mode('make', 'generate'), next]);
  const stored = initialProductSelection(product);
  const lorasAfter = (loras: object[]) => {
    // The same object serves as the selection and as the stored one, just as chosenModePatch
    // passes it.
    const selection = { ...stored, loras: loras as typeof stored.loras };
    return selectModelProductMode(product, selection, next, selection).loras.map(({ id }) => id);
  };
  assert.deepEqual(lorasAfter([{ id: 'ink' }]), ['glow']);
  // Writing out a strength that equals the declared default of 1 still counts as untouched; 0.5 on
  // the next line does not.
  assert.deepEqual(lorasAfter([{ id: 'ink', strengths: { strength: 1 } }]), ['glow']);
  assert.deepEqual(lorasAfter([{ id: 'ink', strengths: { strength: 0.5 } }]), ['ink']);
  // An empty list is a choice too: the user removed ink, so glow must not come in its place.
  assert.deepEqual(lorasAfter([]), []);
});

test("a run gets the node's values, the size of its ratio, and nothing that another mode declared", () => {
  const product = painter([mode('make', 'generate'), mode('x', 'edit', { controls: [control('blur')] })]);
  // The selection holds a steps value that the node contradicts and a blur that only mode x
  // declares, so one object tests both precedence and filtering.
  const selection = { ...initialProductSelection(product), parameters: { steps: 8, blur: 3 } };
  const data = { aspectRatio: '16:9', steps: 12, mediaProductSelection: selection };
  // The node's 12 wins over the stored 8, blur is dropped because make does not declare it, and
  // 16:9 finds its 1024 by 576 in the size preset.
  assert.deepEqual(productParameterValues(product, selection, data), { steps: 12, width: 1024, height: 576 });
  assert.deepEqual(productSelectionForExecution(product, data, 'generate').parameters, {
    steps: 12,
    width: 1024,
    height: 576,
  });
  // Under this policy the precedence turns round: the 8 stored in the selection is expected,
  // although the node still says 12.
  const keeps = {
    make: { workflowId: 'w', nodeParameterPolicy: 'declared-defaults-with-explicit-overrides' },
  };
  const strict = painter(product.capabilityProfile.modes as ProductMode[], {
    executionProfile: { templateBindings: keeps },
  });
  assert.equal(productParameterValues(strict, selection, data).steps, 8);
});

test('what the media of a node measure is no wish that a model could refuse', () => {
  // The control's id and its node field differ on purpose: the value is read from duration but
  // returned under seconds.
  const seconds = control('seconds', { nodeField: 'duration', minimum: 1, maximum: 10 });
  const filmer = painter([mode('make', 'generate', { controls: [seconds] })], { nodeKind: 'video' });
  const chosen = { ...initialProductSelection(filmer), parameters: { seconds: 5 } };
  const lengthOf = (data: Record<string, unknown>) => productParameterValues(filmer, chosen, data).seconds;
  // With an asset on the node, 5.04 is the measured length of that clip and the stored 5 stands.
  // Without an asset the same 5.04 can only be a wish, and it is used.
  assert.deepEqual([lengthOf({ assetId: 'a', duration: 5.04 }), lengthOf({ duration: 5.04 })], [5, 5.04]);
  // The metadata says the clip measured 5.04, so the 12 on the node did not come from measuring.
  // It is returned although the control's maximum is 10: the values are not clamped here.
  const clip = { assetId: 'a', duration: 12, generatedMediaMetadata: { duration: 5.04 } };
  assert.equal(lengthOf(clip), 12, 'the length of a shot was planned');

  const product = painter([mode('make', 'generate')]);
  const sides = product.capabilityProfile.controls.map((each) => ({ ...each, maximum: 2048 }));
  const small = { ...product, capabilityProfile: { ...product.capabilityProfile, controls: sides } };
  // Both sides exceed the maximum of 2048. As they belong to the photo, the ratio's preset of 1024
  // by 576 is expected and not a refused or cut-down size.
  const photo = { assetId: 'a', width: 3840, height: 2160, aspectRatio: '16:9' };
  const { width, height } = productParameterValues(small, initialProductSelection(small), photo);
  assert.deepEqual([width, height], [1024, 576]);
});

test('a result that came out larger than asked for does not make the next one larger still', () => {
  const product = painter([mode('make', 'generate'), mode('change', 'edit')]);
  const chosen = { ...initialProductSelection(product), parameters: { width: 640, height: 640 } };
  // The data pass through readNodeData first, so these cases cover node data as they are read, not
  // just plain objects.
  const sizeOf = (data: Record<string, unknown>, modeId = 'make') => {
    const { width, height } = productParameterValues(product, { ...chosen, modeId }, readNodeData(data));
    return [width, height];
  };
  const made = { assetId: 'a', width: 1280, height: 1280 };
  // The result came out at twice the 640 that was asked for. If its size counted as a wish, each
  // further run would start from the larger one.
  assert.deepEqual(sizeOf(made), [640, 640]);
  assert.deepEqual(sizeOf(made, 'change'), [1280, 1280], 'an edit keeps the size of its picture');
  // The recorded measurement for this same asset is 1024, so a node size of 1280 cannot stem from
  // it and counts as written by hand.
  const written = { ...made, mediaDimensions: { width: 1024, height: 1024, assetId: 'a' } };
  assert.deepEqual(sizeOf(written), [1280, 1280], 'somebody wrote that size');

  const executionProfile = {
    templateBindings: { make: { workflowId: 'w' } },
    clipRatioDimensions: { '16:9': { width: 832, height: 480 } },
    clipControlFields: { width: 'width', height: 'height' },
  };
  const sides = ['width', 'height'].map((side) => control(side, { default: 512 }));
  const capabilityProfile = { ...product.capabilityProfile, controls: sides };
  // The empty list of modes has no effect, since the capabilityProfile in the changes replaces the
  // whole profile and brings make and change with it.
  const filmer = painter([], { nodeKind: 'video', executionProfile, capabilityProfile });
  const film = { assetId: 'a', width: 1664, height: 960, aspectRatio: '16:9' };
  // The size comes from the clip ratio table for 16:9. Neither the measured 1664 by 960 nor the
  // controls' default of 512 may show through.
  assert.deepEqual(productParameterValues(filmer, initialProductSelection(filmer), film), {
    width: 832,
    height: 480,
  });
});

test('a model hears where the tool has put the picture in the panorama', () => {
  const slider = (key: string, initial: number) => ({
    key,
    label: key,
    type: 'number',
    minimum: -180,
    maximum: 180,
    step: 1,
    default: initial,
  });
  const panorama = {
    projectionControl: 'projected-reference-conditioning',
    sourceParameterId: 'placement',
    sourceControls: [slider('sourceHorizontalFov', 90), slider('sourceYaw', 0), slider('sourcePitch', 0)],
  };
  const mediaActionCapabilities = { 'image.panorama': panorama };
  // The capabilities hang on the template binding of the mode, so the binding's key must equal the
  // mode id, around.
  const product = painter([mode('around', 'edit', { mediaActionId: 'image.panorama' })], {
    executionProfile: { templateBindings: { around: { workflowId: 'w', mediaActionCapabilities } } },
  });
  // Only the yaw is set; field of view and pitch have to come from the defaults of their sliders,
  // 90 and 0.
  const data = { mediaActionId: 'image.panorama', editorSettings: { sourceYaw: 30 } };
  const { placement } = productSelectionForExecution(product, data, 'edit').parameters;
  // The pose travels as JSON text in the one parameter that sourceParameterId names, which is why
  // it is parsed before comparing. No slider sets the roll, and 0 is expected for it.
  const { pose } = JSON.parse(String(placement));
  assert.deepEqual(pose, { yaw_deg: 30, pitch_deg: 0, roll_deg: 0, hFOV_deg: 90 });
});

test('a film is made from words alone when the user has chosen that, although a picture is connected', () => {
  // Exactly one picture is required, so the one connected asset fills this mode completely.
  const slot = { id: 'start', kind: 'image', role: 'first-frame', minimum: 1, maximum: 1 };
  const words = mode('words', 'generate');
  const product = painter([words, mode('picture', 'generate', { inputs: [slot] })], { nodeKind: 'video' });
  const connectedInputAssets = [picture('a')];
  const modeOf = (data: object) =>
    productSelectionForExecution(product, { ...data, connectedInputAssets }, 'generate').modeId;
  const initial = initialProductSelection(product);
  // The stored mode is words merely because it comes first, so the connected picture may move the
  // node to the picture mode.
  assert.equal(modeOf({ mediaProductSelection: initial }), 'picture');
  // The patch also writes videoInputMode, and that record of the user's own choice holds the mode
  // against the connected picture.
  assert.equal(modeOf(chosenModePatch(product, initial, words)), 'words');
});

test('a model that was trained on angles hears from where the picture is wanted', () => {
  const product = painter([mode('turn', 'edit', { mediaActionId: 'image.multi-angle' })], {
    executionProfile: { templateBindings: { turn: { workflowId: 'w', cameraParameterId: 'camera' } } },
  });
  const data = { mediaActionId: 'image.multi-angle', editorSettings: { angle: 45 } };
  const { camera } = productSelectionForExecution(product, data, 'edit').parameters;
  // The angle of 45 becomes the horizontal value; the two settings that the editor left out are
  // filled in, so the model gets a complete camera.
  assert.deepEqual(JSON.parse(String(camera)), { horizontal: 45, vertical: 0, shotSize: 'medium' });
});

test('what keeps a product from running is said in the order in which it is solved', () => {
  const product = painter([mode('make', 'generate')], { status: 'missing', configurationDigest: 'new' });
  // A product without modes yields an empty modeId, so make is put in by hand. The selection keeps
  // the digest now while the product has moved on to new, which makes the third problem.
  const selection = { ...initialProductSelection(painter([])), modeId: 'make', loras: [{ id: 'gone' }] };
  assert.deepEqual(modelProductPreparationProblems(product, selection), [
    '模型或依赖文件尚未完整索引',
    finding('lora_not_ready', { label: 'gone' }),
    '模型设置已更新，本节点仍保留旧选择',
  ]);
});

test('files that nobody has looked at yet are no reason to prepare a model, anything else is', () => {
  const weightInspection = { files: [{ artifactId: 'w', status: 'not-inspected' }] };
  const product = painter([mode('make', 'generate')], { weightInspection });
  // The default LoRA is taken out so that the uninspected weight file is the only thing left open.
  const selection = { ...initialProductSelection(product), loras: [] };
  assert.equal(lacksOnlyVerification(product, selection), true);
  assert.equal(lacksOnlyVerification(product, { ...selection, loras: [{ id: 'gone' }] }), false);
});

test("another model takes the settings of the last one away, and never the user's words or pictures", () => {
  const next = painter([mode('make', 'generate')]);
  const route = { providerId: 'comfyui', modelId: 'painter', kind: 'image' };
  const patch = modelSwitchParameterPatch(undefined, next, initialProductSelection(next), route, {});
  // A key that is present with the value undefined differs from an absent key: seed is to be
  // cleared, so the test asks for both the key and its value.
  assert.deepEqual([patch.steps, 'seed' in patch, patch.seed], [20, true, undefined]);
  for (const kept of ['prompt', 'assetId', 'slots', 'aspectRatio', 'speakerVoicePath']) {
    // Here the key itself must be absent; an undefined value would fail as well.
    assert.equal(kept in patch, false, kept);
  }
  const voice = { ...route, kind: 'audio', providerId: 'local-adapter', modelId: 'local:cosyvoice' };
  const switched = (speakerVoicePath: string) =>
    'speakerVoicePath' in
    modelSwitchParameterPatch(undefined, undefined, undefined, voice, { speakerVoicePath });
  // A voice path that is in the patch gets changed, one that is not stays. The .PT file stays,
  // also in capitals, while the .wav file does not carry over to this model.
  assert.deepEqual([switched('a.PT'), switched('a.wav')], [false, true]);
});

test('a ratio that is chosen takes the place of a size in pixels', () => {
  const product = painter([mode('make', 'generate')]);
  const selection = {
    ...initialProductSelection(product),
    parameters: { width: 512, height: 512, steps: 8 },
  };
  const data = withRatio(product, selection, '16:9');
  const chosen = data.mediaProductSelection as typeof selection;
  // Width and height have to go from both places, the stored parameters and the node. A 512 left
  // in either could win over the ratio; steps has nothing to do with size and stays.
  assert.deepEqual([chosen.parameters, data.width], [{ steps: 8 }, undefined]);
  assert.equal(productParameterValues(product, chosen, readNodeData(data)).width, 1024);
});

test('only a product that asks for words needs them', () => {
  const prompt = control('prompt', { type: 'string', required: true });
  // The first case has no prompt control at all, the third has an optional one, and the last has a
  // required one that the mode itself overrules.
  const cases: [changes: object, isNeeded: boolean][] = [
    [{}, false],
    [{ controls: [prompt] }, true],
    [{ controls: [{ ...prompt, required: false }] }, false],
    [{ controls: [prompt], allowEmptyPrompt: true }, false],
  ];
  for (const [changes, isNeeded] of cases) {
    const product = painter([mode('make', 'generate', changes)]);
    assert.equal(needsWords(product, { modeId: 'make' }), isNeeded, JSON.stringify(changes));
  }
});
