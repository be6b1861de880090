// A picture tool says which models it lacks; they are fetched after a consent, and then it works.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downloadAgainst } from '../config/contracts/downloads/download-offer.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { installElementLayers } from '../stand-ins/element-layers/layers-installation.ts';
import { startModelHost } from '../stand-ins/model-host/model-host.ts';
import { startTestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

test('the models that cut out an object and find things are offered where they are missed', async (t) => {
  const installed = installElementLayers({ hasModels: false });
  t.after(installed.remove);
  const host = await startModelHost(...installed.hosted);
  t.after(() => host.close());
  const { server, media, imported, remove } = await startTestMediaServer({
    ...installed.env,
    FABRIO_IMAGE_PYTHON: '/usr/bin/python3',
    HF_ENDPOINT: host.origin,
  });
  t.after(remove);
  t.after(() => server.stop());
  const stateOf = async (backend: string): Promise<Answer> =>
    (await server.ask('/api/models?category=image')).imageOperations.find(({ id }: Answer) => id === backend);
  // Draws the id of a download out of the problem of an unavailable tool, asks for the offer and
  // starts it with the licence accepted. The names returned are those of the offer, once the
  // download is done.
  const fetched = async (backend: string): Promise<string[]> => {
    const { available, problem } = await stateOf(backend);
    assert.equal(available, false);
    const id = downloadAgainst(problem)!;
    const { files } = await server.ask('/api/downloads/offer', { id });
    await server.ask('/api/downloads/start', { id, licenseAccepted: true });
    // Polling ends at done; a state other than waiting or running fails at once and shows the
    // whole entry.
    for (;;) {
      const { downloads } = await server.ask('/api/downloads');
      const found = downloads.find((each: Answer) => each.id === id);
      if (found.state === 'done') return files.map(({ name }: Answer) => name);
      assert.ok(['waiting', 'running'].includes(found.state), JSON.stringify(found));
      await sleep(50);
    }
  };

  assert.deepEqual(await fetched('object-alpha-matte'), [
    'SAM 2.1 tiny: model.safetensors',
    'ViTMatte small: model.safetensors',
  ]);
  assert.equal((await stateOf('object-alpha-matte')).available, true);
  // Has to come second: the files fetched above are no longer missing, so this offer names just
  // one.
  assert.deepEqual(
    await fetched('image-element-layers'),
    ['Qwen3-VL 2B: model.safetensors'],
    'the rest is here',
  );

  // Red is 250 left of column 60 and blue is 250 right of column 140; green is 90 throughout. The
  // columns probed below, 20, 100 and 180, therefore show (250, 90, 0), (0, 90, 0) and (0, 90,
  // 250).
  const halves = "format=rgb24,geq=r='if(lt(X,60),250,0)':g=90:b='if(gt(X,140),250,0)'";
  const drawn = ['-f', 'lavfi', '-i', 'color=black:s=200x100', '-vf', halves, '-frames:v', '1'];
  const { source } = await imported('image', media.make('halves.png', ...drawn));
  const selection = { version: 1, points: [{ x: 10, y: 50, label: 'keep' }] };
  const settings = { foregroundRefine: true, foregroundSelection: selection };
  const cut = await server.ask('/api/media/transform', { ...source, actionId: 'image.remove-bg', settings });
  assert.ok(cut.ok, cut.error);
  assert.deepEqual(
    [pixelsOf(cut.outputPath).at(20, 50)[3], pixelsOf(cut.outputPath).at(100, 50)[3]],
    [255, 0],
  );
  const elements = { layerMode: 'elements', prompt: 'blue' };
  const split = await server.ask('/api/media/transform', {
    ...source,
    actionId: 'image.layers',
    settings: elements,
  });
  assert.ok(split.ok, split.error);
  const [layer] = split.outputs;
  // The prompt asks for blue, so the layer is empty at column 20 and opaque at 180.
  assert.deepEqual(
    [pixelsOf(layer.outputPath).at(20, 50)[3], pixelsOf(layer.outputPath).at(180, 50)[3]],
    [0, 255],
  );
});
