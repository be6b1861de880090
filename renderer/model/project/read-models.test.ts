/*
 * Counts the readings of a fake backend while watchers come and go and changes are told by hand.
 * The steps build on each other: the expected count grows from 1 to 4, and each assertion relies
 * on the watchers subscribed before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createReadModelStores } from './read-models.ts';

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test('all who show a project share one reading, and what was read is there for the next', async () => {
  let readings = 0;
  let tell: (change: object) => void = () => {};
  const backend = testBackend({
    projectReadModels: async () => {
      readings += 1;
      return {
        revision: readings,
        assets: { 'asset:a': { kind: 'image', referenceCount: 1 } },
        generation: {},
      };
    },
    onProjectChanged(listener: typeof tell) {
      tell = listener;
      return () => {
        tell = () => {};
      };
    },
  });
  const readModelsOf = createReadModelStores(() => backend);
  const store = readModelsOf('film');
  const leavePanel = store.subscribe(() => {}, 'assets');
  const leaveLibrary = readModelsOf('film').subscribe(() => {}, 'assets');
  await pause(0);
  assert.equal(readings, 1);
  const { byAssetId } = store.getState();
  assert.equal(byAssetId['asset:a']?.assetId, 'asset:a');

  const after = async (kind: string, projectId = 'film') => {
    tell({ projectId, kind });
    await pause(60);
    return readings;
  };
  assert.equal(await after('document'), 1, 'an edit of the canvas changes no asset');
  assert.equal(await after('asset.imported', 'other'), 1);
  assert.equal(await after('asset.imported'), 2);
  const leaveTasks = store.subscribe(() => {});
  await pause(60);
  assert.equal(readings, 3, 'a task may have gone with its node before');
  assert.equal(await after('document'), 4, 'or now');

  for (const leave of [leavePanel, leaveLibrary, leaveTasks]) leave();
  assert.equal(await after('asset.imported'), 4);
  assert.equal(store.getState().hydratedRevision, 4);
  store.subscribe(() => {})();
});
