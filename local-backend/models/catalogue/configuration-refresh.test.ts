/*
 * Checks when the configuration refresh starts a pass, shares one or reuses its result. `setUp`
 * gives each test its own repository in memory and a `reconcile` that records every pass and
 * reports failures from a set the test may change. The tests then call `refresh`, `schedule` and
 * `dispose` and compare the recorded passes, the failures and the sources told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { until } from '../../../journeys/until.ts';
import { createModelCatalogConfigurationRefresh, type Reconcile } from './configuration-refresh.ts';

/**
 * Holds just the four members that `refresh` puts in its key.
 */
const model = (id: string) =>
  ({ id, filePath: `/m/${id}`, fileSizeBytes: 1, lastModified: 1 }) as ModelCatalogEntry;

function setUp() {
  const state = { roots: ['/m'], models: [model('a'), model('b')] };
  const passes: (string | undefined)[] = [];
  const told: string[] = [];
  const failing = new Set(['a', 'b']);
  const reconcile: Reconcile = async (_roots, index, retryModelId) => {
    passes.push(retryModelId);
    // Keeps the pass pending for a while, so that a second reader meets it under way.
    await new Promise((resolve) => setTimeout(resolve, 10));
    // Without a model to retry each one is tried, otherwise that one alone.
    const tried = index.filter(({ id }) => (retryModelId ?? id) === id && failing.has(id));
    return { failures: new Map(tried.map(({ id }) => [id, 'no python'])) };
  };
  const refresh = createModelCatalogConfigurationRefresh(
    {
      config: () => ({ roots: state.roots }) as unknown as ModelCatalogConfig,
      readIndex: async () => state.models,
    },
    reconcile,
    (source) => told.push(source),
  );
  return { state, passes, told, failing, ...refresh };
}

test('readers share one pass, and another one comes only with a change', async () => {
  const { state, passes, refresh } = setUp();
  const [one, other] = await Promise.all([refresh(), refresh()]);
  assert.deepEqual([...one.failures!.keys()], ['a', 'b']);
  assert.deepEqual(other.failures, one.failures);
  await refresh();
  assert.equal(passes.length, 1);
  state.models = [...state.models, model('c')];
  await refresh();
  await refresh(true);
  // One shared pass at first, one for the added model `c`, and one by force although nothing had
  // changed.
  assert.equal(passes.length, 3);
});

test('a model that is tried again keeps what is known of the others', async () => {
  const { passes, failing, refresh } = setUp();
  await refresh();
  failing.delete('a');
  const { failures } = await refresh(false, 'a');
  // The failure of `b` comes from the first pass; the second never tried it.
  assert.deepEqual([...failures!.keys()], ['b']);
  assert.deepEqual(passes, [undefined, 'a']);
});

test('settings that change in one turn are one refresh, and nothing is told after the end', async () => {
  const { passes, told, schedule, dispose, refresh } = setUp();
  schedule();
  schedule('model-roots');
  schedule('model-adapters');
  await until(() => told.length > 0, 'the news of a refresh');
  // Each call replaces the one before, so only the last source is told.
  assert.deepEqual([told, passes.length], [['model-adapters'], 1]);
  await dispose();
  schedule('model-roots');
  // After the end the catalogue can still be read, but without a result of a pass.
  assert.equal((await refresh()).failures, undefined);
  assert.deepEqual([told.length, passes.length], [1, 1]);
});
