/*
 * Checks both ends of openModelStoryboard: with a saved model the plan goes to the desktop
 * backend, and a model without an asset is refused. A fake backend on the global window collects
 * each action it is handed, and the assertions look at that list and at the rejection message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openModelStoryboard } from './open-model-storyboard.ts';

const scope = { projectId: 'film', canvasId: 'board' };
const model = (data: object) => ({
  id: 'gull',
  type: 'file' as const,
  data: { name: 'gull.glb', status: 'ready', ...data },
});

test('a phone has the desktop show the plan; what is not in the project yet has none', async () => {
  const asked: unknown[] = [];
  const localBackend = { remoteDesktopNodeAction: async (action: unknown) => asked.push(action) };
  Object.assign(globalThis, { window: { localBackend } });
  // Fails the test if it is called: a plan handed to the desktop must not be stored here as well.
  const keep = () => assert.fail('the desktop keeps it');
  await openModelStoryboard(scope, model({ assetId: 'asset:gull' }), { columns: 2, rows: 1 }, keep);
  assert.partialDeepStrictEqual(asked, [
    {
      ...scope,
      nodeId: 'gull',
      action: 'open-model-storyboard',
      payload: { assetId: 'asset:gull', settings: { storyboardSourceKind: 'model', columns: 2 } },
    },
  ]);
  await assert.rejects(openModelStoryboard(scope, model({}), {}, keep), {
    message: '请先将 3D 模型保存到当前工程',
  });
});
