/*
 * Counts how often the warmup asks the backend to get ComfyUI ready as routes and settings change.
 * Each change replaces the shared `inputs`, touches the warmup and moves a mocked clock past its
 * rest time; `asked` gathers the product lists that arrived.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { createComfyRuntimeWarmup, type WarmupInputs } from './comfy-runtime-warmup.ts';

const onComfy = (productId: string): MediaRoute => ({
  source: 'local',
  providerId: 'comfyui',
  modelId: productId,
  productId,
});

test('ComfyUI is made ready for the models in use, and asked again only when they are others', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const asked: unknown[] = [];
  let inputs: WarmupInputs = {
    settings: {},
    routes: [
      onComfy('snow'),
      { source: 'cloud', providerId: 'far', modelId: 'away' },
      undefined,
      onComfy('rain'),
      onComfy('snow'),
    ],
  };
  const warmup = createComfyRuntimeWarmup(
    {
      async runtimeEnsure(request) {
        // Noted before the throw, so failed starts count as asked.
        asked.push((request as { prepareProductIds: unknown }).prepareProductIds);
        throw new Error('it can’t be started');
      },
    },
    () => inputs,
  );
  const change = (next: Partial<WarmupInputs>) => {
    inputs = { ...inputs, ...next };
    warmup.touch();
    t.mock.timers.tick(1000);
  };
  change({});
  // A start that fails isn't tried anew with every stroke on the canvas.
  change({ routes: [...inputs.routes].reverse() });
  // The cloud route, the gap and the duplicate are gone, and sorting makes the reversed routes the
  // same request.
  assert.deepEqual(asked, [['rain', 'snow']]);
  change({ settings: { comfyuiManagedRoot: '/comfy' } });
  // Two digits keep the order of text and number alike; of model-10 to model-29 the first 16
  // remain.
  change({ routes: Array.from({ length: 20 }, (_, index) => onComfy(`model-${index + 10}`)) });
  assert.equal(asked.length, 3);
  assert.equal((asked[2] as string[]).length, 16);
  // Nothing has changed, yet it asks again, because the remembered request is forgotten.
  warmup.restart();
  t.mock.timers.tick(1000);
  assert.equal(asked.length, 4);
  // Other inputs than before, so only `dispose` can be what prevents a fifth request.
  inputs = { settings: {}, routes: [] };
  warmup.touch();
  warmup.dispose();
  t.mock.timers.tick(1000);
  assert.equal(asked.length, 4);
});
