/*
 * Builds a small installation on disk, with recipe, receipt, source file and weights, and drives
 * it through the image runtime, the operation backends and the see-through adapter. The first half
 * checks a successful split and two refusals. The second half alters the receipt and the weights
 * in place and expects availability to follow. The order of the steps matters, for each one works
 * on the files that the former left.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { installElementLayers } from '../../../stand-ins/element-layers/layers-installation.ts';
import { pixelsOf } from '../recipes/test-recipe.ts';
import { createImageProcessingRuntime } from '../runtimes/images/image-processing.ts';
import { createImageOperationBackends } from '../runtimes/images/operation-backends.ts';
import { createTestMedia } from '../test-media.ts';
import { createSeeThroughLayerRuntime } from './see-through.ts';

test('a character is taken apart by the installed runtime, which is only used while it is whole', async (t) => {
  const layers = installElementLayers();
  t.after(layers.remove);
  const media = createTestMedia(t);
  const write = (path: string, content: unknown) => {
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  };
  // The sizes must equal the length of what is written below: 'weight' has 6 bytes, 'see' has 3.
  const weights = { repoId: 'some/parts', revision: 'r', files: [{ name: 'unet.bin', bytes: 6 }] };
  const recipe = {
    id: 'see-through',
    sourceRevision: 'r1',
    packageParts: [weights],
    runtime: { sourceFiles: [{ name: 'see.py', bytes: 3 }] },
  };
  const configRoot = join(media.folder, 'config');
  write(join(configRoot, 'reviewed-model-installs.json'), { models: [recipe] });
  const installation = join(layers.managedRoot, 'ComfyUI/models/.fabrio/see-through');
  const model = join(media.folder, 'parts', 'unet.bin');
  // Called again later to make the recorded revision agree or disagree with the recipe's r1. The
  // paths name the folder that holds the weights, one for each package part.
  const receipt = (sourceRevision: string) =>
    write(join(installation, 'installation.json'), {
      sourceRevision,
      runtimeVerified: true,
      paths: [join(model, '..')],
    });
  write(join(installation, 'source', 'see.py'), 'see');
  write(model, 'weight');
  receipt('r1');

  const options = {
    env: { ...process.env },
    workerRoot: layers.workerRoot,
    // No receipt lies under this root, so a successful split shows that the search goes on to the
    // next candidate.
    getManagedRoot: () => media.folder,
    // The ComfyUI in use has none; another one that is known does.
    getManagedRootCandidates: () => [{ root: media.folder }, { root: layers.managedRoot }],
  };
  const adapter = createSeeThroughLayerRuntime({ ...options, configRoot });
  const operationBackends = createImageOperationBackends({
    ...options,
    adapters: [['see-through', adapter]],
  });
  const env = { ...options.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3' };
  const runtime = createImageProcessingRuntime({ ...options, env, operationBackends });
  const isAvailable = async () =>
    (await runtime.describe()).find(({ id }) => id === 'see-through')?.available;
  const picture = (color: string) => media.picture(`${color}.png`, `color=${color}:s=64x32`);
  const split = (color: string, more: object = {}) =>
    runtime.process({
      source: picture(color),
      actionId: 'image.layers',
      workDir: mkdtempSync(join(media.folder, 'run-')),
      settings: { layerMode: 'elements', imageOperationBackendId: 'see-through', ...more },
    });

  const { outputs, provenance } = await split('red');
  assert.deepEqual(
    outputs.map(({ role, name }) => name ?? role),
    ['hair', 'face', 'layer-preview'],
  );
  // Index 3 is alpha: the first layer must be transparent at this place, not a copy of the red
  // picture.
  assert.equal(pixelsOf(outputs[0]!.path).at(50, 16)[3], 0);
  assert.equal(provenance.hiddenBackgroundReconstructed, true);
  await assert.rejects(split('red', { prompt: 'hat' }), { code: 'SEE_THROUGH_WHOLE_IMAGE_REQUIRED' });
  await assert.rejects(split('black'), { code: 'SEE_THROUGH_CHARACTER_NOT_FOUND' });

  assert.equal(await isAvailable(), true);
  receipt('r2');
  assert.equal(await isAvailable(), false);
  // Restoring the receipt leaves the weights as the sole cause of the next refusal.
  receipt('r1');
  // Five bytes where the recipe demands six.
  write(model, 'short');
  assert.equal(await isAvailable(), false);
  await assert.rejects(split('red'), { code: 'MEDIA_OPERATION_BACKEND_UNAVAILABLE' });
});
