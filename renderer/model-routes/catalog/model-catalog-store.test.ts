/*
 * Drives the store through a backend that records each method call and through a bare
 * `EventTarget` in place of the window. The tests subscribe, send events or answers, let timers
 * and promises run, then compare the picture with the list of calls. That list shows when a reload
 * happened, which the state alone would not. Several tests empty it after the first load, so that
 * what follows is counted from zero.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { type CatalogAnswer, createModelCatalogStore } from './model-catalog-store.ts';
import type { ModelPreparation } from './model-preparation.ts';

const CHANGED = 'fabrio:model-catalog-changed';

const catalogOf = (revision: number, ...ids: string[]) =>
  ({
    models: ids.map((id) => ({ id })),
    productRegistry: { revision, products: [] },
  }) as unknown as ModelCatalogView & CatalogAnswer;

/** A backend that counts what it is asked for, and a store over it. */
function watched(answers: Partial<LocalBackend> = {}, preparation: ModelPreparation = {}) {
  const asked: string[] = [];
  // Each method is wrapped to note its name before it answers, so failing calls are counted too.
  // `answers` is spread last and replaces the usual ones.
  const counting = testBackend(
    Object.fromEntries(
      Object.entries({
        modelCatalog: async () => catalogOf(1, 'm'),
        modelProductConfiguration: async () => ({ revision: 1 }),
        workflowCatalog: async () => ({ workflows: [{ id: 'user:a.json', nodeTypes: [] }] }),
        mediaProviderSettings: async () => ({ configuredProviderIds: ['luma'] }),
        ...answers,
      }).map(([name, method]) => [
        name,
        (...given: never[]) => {
          asked.push(name);
          return (method as (...given: never[]) => unknown)(...given);
        },
      ]),
    ),
  );
  const page = new EventTarget();
  const store = createModelCatalogStore(counting, { page, preparation });
  return { store, asked, page, changed: () => page.dispatchEvent(new Event(CHANGED)) };
}

/**
 * The store reloads from a timer without delay and the answers come through promises; ten
 * milliseconds let both finish.
 */
const settled = () => wait(10);
const idsOf = ({ store }: ReturnType<typeof watched>) => store.read().models.map(({ id }) => id);

test('it loads for those who watch, and only what they need', async () => {
  const { store, asked } = watched();
  store.observe(() => undefined);
  await settled();
  assert.deepEqual(asked, []);

  const off = store.subscribeProducts(() => undefined);
  await settled();
  assert.deepEqual(asked.splice(0), ['modelCatalog', 'modelProductConfiguration']);
  // Loading the products alone does not make the picture complete, although both of its sources
  // have answered.
  assert.equal(store.read().sourcesReady, false);

  const offAll = store.subscribe(() => undefined);
  await settled();
  // The first full watcher causes a load of all four offered sources, including the two that were
  // already read.
  assert.deepEqual(new Set(asked.splice(0)).size, 4);
  assert.equal(store.read().sourcesReady, true);
  const { configuredProviderIds, workflows, localStatus } = store.read();
  assert.deepEqual([configuredProviderIds, workflows.length, localStatus], [['luma'], 1, 'ready']);

  off();
  offAll();
  // Ending a subscription twice must count once, or the number of watchers would fall below zero.
  offAll();
  await settled();
  assert.deepEqual(asked, []);
});

test('whoever comes back to the window with the ComfyUI that he lacked finds its models', async () => {
  const comfy = { state: 'not-found' };
  const { store, page, asked } = watched({ comfyState: async () => comfy as never });
  const off = store.subscribe(() => undefined);
  await settled();
  const known = [store.read().lacksComfy];
  // The first "ready" is found on focus and starts a reload, which clears `lacksComfy`. At the
  // second one nothing is lacking, so focus asks nothing.
  for (const state of ['not-found', 'ready', 'ready']) {
    comfy.state = state;
    page.dispatchEvent(new Event('focus'));
    await settled();
    known.push(store.read().lacksComfy);
  }
  off();
  assert.deepEqual(known, [true, true, false, false]);
  // Once for the subscription and once for the ComfyUI that appeared.
  assert.equal(asked.filter((name) => name === 'modelCatalog').length, 2);
});

test('models that could not be read are asked for again by the next who needs them', async () => {
  let loads = 0;
  const catalog = watched({
    async modelCatalog() {
      loads += 1;
      if (loads === 1) throw new Error('local_backend_unreachable');
      return catalogOf(1, 'm');
    },
  });
  const known: [string, number][] = [];
  for (let cards = 1; cards <= 3; cards += 1) {
    catalog.store.subscribe(() => undefined);
    await settled();
    known.push([catalog.store.read().localStatus, loads]);
  }
  // The second card meets "unavailable" and causes another load; the third meets "ready" and
  // causes none.
  assert.deepEqual(known, [
    ['unavailable', 1],
    ['ready', 2],
    ['ready', 2],
  ]);
});

test('many changes at once are one reload; when nobody watches they are none', async () => {
  const forgotten: string[] = [];
  const { store, asked, changed } = watched({}, { forget: () => void forgotten.push('all') });
  const off = store.subscribe(() => undefined);
  await settled();
  asked.length = 0;
  for (let count = 0; count < 3; count += 1) changed();
  await settled();
  // Three events in one turn share one timer: four sources are asked once, and `forget` runs at
  // the first event only.
  assert.deepEqual([asked.length, forgotten.length], [4, 1]);
  off();
  changed();
  await settled();
  assert.equal(asked.length, 4);
});

test('news about chosen models reload nothing, other news of the configuration do', async () => {
  let tell: ((notice: unknown) => void) | undefined;
  const { store, asked } = watched({
    onModelProductConfigurationChanged(listener) {
      tell = listener;
      return () => undefined;
    },
  });
  store.subscribe(() => undefined);
  await settled();
  asked.length = 0;
  tell!({ source: 'media-model-routes' });
  await settled();
  assert.deepEqual(asked, []);
  tell!({ type: 'model.configuration.changed' });
  await settled();
  assert.equal(asked.length, 4);
});

test('an older catalogue never takes the place of a newer one', async () => {
  const load = Promise.withResolvers<ModelCatalogView>();
  const given = watched({ modelCatalog: () => load.promise });
  const { store } = given;
  store.subscribe(() => undefined);
  await settled();
  // Accepted while the first load is still open. Its answer has the higher revision, 6 against 5,
  // but was asked for earlier and is dropped.
  store.accept(catalogOf(5, 'accepted'));
  load.resolve(catalogOf(6, 'asked for before'));
  await settled();
  assert.deepEqual(idsOf(given), ['accepted']);
  assert.equal(store.read().sourcesReady, true);

  const { version } = store.read();
  store.accept(catalogOf(4, 'older'));
  // Revision 4 is below the 5 held, so neither the models nor the version change.
  assert.deepEqual([idsOf(given), store.read().version], [['accepted'], version]);
});

test('one source that fails leaves the others', async () => {
  const { store } = watched({
    modelCatalog: () => Promise.reject(new Error('gone')),
    // Throws at once instead of rejecting; both kinds of failure must end as an empty answer.
    workflowCatalog: () => {
      throw new Error('gone');
    },
  });
  store.subscribe(() => undefined);
  await settled();
  const { localStatus, workflows, configuredProviderIds, sourcesReady } = store.read();
  assert.deepEqual([localStatus, workflows, configuredProviderIds], ['unavailable', [], ['luma']]);
  assert.equal(sourcesReady, true);
});
