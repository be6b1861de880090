import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { installElementLayers } from '../../../../stand-ins/element-layers/layers-installation.ts';
import { pixelsOf } from '../../recipes/test-recipe.ts';
import { createTestMedia } from '../../test-media.ts';
import { createImageElementLayersRuntime } from './element-layers.ts';
import { createImageProcessingRuntime } from './image-processing.ts';
import { createImageOperationBackends } from './operation-backends.ts';

/**
 * The status is that of the registry; with anything but `valid` the configuration is withheld from
 * the backends. Each call makes an installation of its own, so two can stand side by side in one
 * test.
 */
function installed(t: TestContext, status = 'valid') {
  const layers = installElementLayers();
  t.after(layers.remove);
  const { configuration } = layers.registry;
  const options = {
    env: { ...process.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3' },
    workerRoot: layers.workerRoot,
    getManagedRoot: () => layers.managedRoot,
    getModelProductConfiguration: async () => ({
      status,
      configuration: configuration as unknown as ModelProductConfiguration,
    }),
  };
  const adapter = createImageElementLayersRuntime(options);
  const backends = createImageOperationBackends({
    ...options,
    adapters: [['image-element-layers', adapter]],
  });
  // Only the folder is made here. `weights` is a path where nothing is yet, and writing a file
  // there is what installs the model.
  const models = join(layers.managedRoot, 'ComfyUI', 'models', 'rembg');
  mkdirSync(models, { recursive: true });
  // Asks anew at every call, so a file written in between shows in the next answer.
  const describe = async () =>
    new Map((await backends.describe(layers.managedRoot)).map(({ id, available }) => [id, available]));
  return { ...layers, options, backends, describe, weights: join(models, 'u2net.onnx') };
}

test('only what is installed can be chosen, and a choice is never replaced', async (t) => {
  const { describe, backends, managedRoot, weights } = installed(t);
  // False and not undefined: a backend that can't be used is still listed.
  assert.deepEqual(
    [(await describe()).get('foreground:u2net'), (await describe()).get('see-through')],
    [false, false],
  );
  const ask = (settings: object, actionId = 'image.remove-bg') =>
    backends.resolve({ actionId, managedRoot, settings: { ...settings } });
  // Nothing was chosen and nothing available fits, which is another failure than a choice that
  // can't serve.
  await assert.rejects(ask({}), { code: 'IMAGE_OPERATION_BACKEND_REQUIRED' });
  // These few bytes are enough, since availability goes by the file and, where one is declared,
  // its size. Nothing in this test loads the model.
  writeFileSync(weights, 'a model');
  const chosen = await ask({});
  assert.deepEqual([chosen.declaration.id, chosen.foreground?.model], ['foreground:u2net', weights]);
  const refused = [
    [{ imageOperationBackendId: 'photoshop-local-mask' }, 'backend-unavailable'],
    [
      { imageOperationBackendId: 'foreground:u2net', foregroundRefine: true },
      'existing-mask-refinement-not-declared',
    ],
    [{ foregroundModelId: 'other' }, 'action-not-declared'],
  ] as const;
  // Each of these names a backend or a model. `u2net` could serve by now, yet it doesn't step in
  // for the others, and is itself refused for a refinement that it doesn't declare.
  for (const [settings, issue] of refused) {
    const error = await ask(settings).catch((thrown) => thrown);
    assert.deepEqual([error.code, error.values?.issue], ['MEDIA_OPERATION_BACKEND_UNAVAILABLE', issue]);
  }
  // Models that select objects belong to products; a registry that can't be read takes them away, and nothing else.
  assert.equal((await describe()).get('image-element-layers'), true);
  const stale = installed(t, 'stale');
  writeFileSync(stale.weights, 'a model');
  const without = await stale.describe();
  assert.deepEqual([without.get('image-element-layers'), without.get('foreground:u2net')], [false, true]);

  // Leaves out the adapters and changes only the environment, so the answer depends on the Python
  // that is found for the model.
  const isUsable = async (env: NodeJS.ProcessEnv) => {
    const own = createImageOperationBackends({ ...stale.options, env, adapters: [] });
    return (await own.describe(stale.managedRoot)).find(({ id }) => id === 'foreground:u2net')?.available;
  };
  const named = { FABRIO_IMAGE_PYTHON: '/usr/bin/python3' };
  assert.deepEqual(
    [await isUsable({}), await isUsable(named)],
    [false, true],
    'ComfyUI’s Python lacks what runs the model; one that the user has named is trusted',
  );
});

test('a picture is taken apart into what it was asked for, and what is left of it', async (t) => {
  const { options, backends } = installed(t);
  const media = createTestMedia(t);
  const halves = "format=rgba,geq=r='if(lt(X,40),255,0)':g=40:b='if(gt(X,149),255,0)':a=255";
  const source = media.make(
    'halves.png',
    '-f',
    'lavfi',
    '-i',
    'color=black:s=200x100',
    '-vf',
    halves,
    '-frames:v',
    '1',
  );
  // Takes the backends from `installed`, so the layers come from the adapter that is registered
  // there.
  const runtime = createImageProcessingRuntime({ ...options, operationBackends: backends });
  // The settings of a case come last and add to the mode. `at` reads a pixel of the output with
  // that index, in row 50.
  const split = async (settings: object) => {
    const workDir = mkdtempSync(join(media.folder, 'run-'));
    const given = { layerMode: 'elements', ...settings };
    const result = await runtime.process({ source, actionId: 'image.layers', settings: given, workDir });
    return { ...result, at: (index: number, x: number) => pixelsOf(result.outputs[index]!.path).at(x, 50) };
  };
  // Without a prompt the layers are red for columns 0 to 39 and blue for 150 to 199. What lies
  // between is left for the background, and a preview comes last.
  const all = await split({});
  assert.deepEqual(
    all.outputs.map(({ role, name }) => name ?? role),
    ['red', 'blue', 'remaining-background', 'layer-preview'],
  );
  // Column 20 is opaque in the red layer and column 100 is transparent there. The background has
  // that column in its own colour, (0, 40, 0).
  assert.deepEqual(
    [all.at(0, 20), all.at(0, 100)[3], all.at(2, 100)],
    [[255, 40, 0, 255], 0, [0, 40, 0, 255]],
  );
  // Put together again, the layers show the colours of the source at both ends.
  assert.deepEqual(
    [all.at(3, 20), all.at(3, 180)],
    [
      [255, 40, 0, 255],
      [0, 40, 255, 255],
    ],
  );
  // Two outputs in place of four, when only one of the elements is asked for.
  assert.deepEqual((await split({ prompt: 'blue' })).outputs.length, 2);

  // A prompt that fits nothing is a failure, not an empty result. The error carries the path of a
  // record, which can still be read after the run.
  const none = await split({ prompt: 'a cat' }).catch((error) => error);
  assert.equal(none.code, 'IMAGE_LAYER_NO_MATCH');
  assert.equal(JSON.parse(readFileSync(none.externalMaskDispatch, 'utf8')).status, 'no-match');
});
