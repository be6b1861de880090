import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import {
  applyMediaRouteSettings,
  type MediaRoute,
  type MediaRouteSettings,
} from '../../config/contracts/models/media-routes.ts';
import { chooseMediaRoute, currentMediaModelRoutes, mediaRouteChoicesStored } from './chosen-media-routes.ts';

test('who waits for the choices of a moment ago knows them all, however slowly they are stored', async (context) => {
  let mediaModelRoutes: MediaRouteSettings = { lastUsed: {} };
  const localBackend = {
    async comfyConnectionWrite(change: JsonObject) {
      // The change is applied at once but answered 5 ms later, so the second choice is made before
      // the first is confirmed.
      mediaModelRoutes = applyMediaRouteSettings(mediaModelRoutes, change, ['image', 'video']);
      const answer = { mediaModelRoutes };
      await new Promise((resolve) => setTimeout(resolve, 5));
      return answer;
    },
  };
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const route = (modelId: string): MediaRoute => ({ source: 'local', providerId: 'comfyui', modelId });
  const chosen = { image: route('painter'), video: route('filmer') };
  void chooseMediaRoute('image', chosen.image);
  void chooseMediaRoute('video', chosen.video);
  await mediaRouteChoicesStored();
  // The second choice must add 'video' to the selection without losing 'image', and both must also
  // count as last used.
  assert.deepEqual(currentMediaModelRoutes(), { selection: chosen, lastUsed: chosen });
});
