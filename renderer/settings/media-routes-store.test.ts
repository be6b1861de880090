/*
 * Drives the media routes store against small fake backends, with the timing of reads and writes
 * controlled by hand. The cases cover a read overtaken by a write, notices that arrive during a
 * read, a failed read, and writes that queue up behind one another. Each counts the backend calls
 * or checks the routes held at the end, since the store must neither ask too often nor fall back
 * to older routes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReadConnection } from '../../config/contracts/comfy/inference-connection.ts';
import type { MediaRoute, MediaRouteSettings } from '../../config/contracts/models/media-routes.ts';
import { testBackend } from '../backend/test-backend.ts';
import { createMediaModelRoutesStore } from './media-routes-store.ts';

const route = (modelId: string): MediaRoute => ({ source: 'local', providerId: 'comfyui', modelId });
const used = (modelId: string): MediaRouteSettings => ({ lastUsed: { image: route(modelId) } });
/**
 * Only the routes are filled in, as the store reads nothing else of the answer; left out, they
 * stand for a backend that stored nothing.
 */
const answer = (routes?: MediaRouteSettings) => ({ mediaModelRoutes: routes }) as ReadConnection;
const change = (modelId: string) => ({ lastUsedMediaRoute: { kind: 'image', route: route(modelId) } });

test('a load that began before a write never brings the older routes back', async () => {
  // Held open by hand, so that the write can finish while the read is still under way.
  const load = Promise.withResolvers<ReadConnection>();
  const store = createMediaModelRoutesStore(
    testBackend({
      comfyConnectionRead: () => load.promise,
      comfyConnectionWrite: async () => answer(used('new')),
    }),
  );
  const refreshed = store.refresh();
  // A second refresh during a load joins it and returns the same promise.
  assert.equal(store.refresh(), refreshed);
  assert.equal(await store.write(change('new')), true);
  // The late answer is older than the write. The store sees that a write was completed since the
  // load began and ignores it.
  load.resolve(answer(used('old')));
  await refreshed;
  assert.deepEqual(store.read(), used('new'));
});

test('listeners hear of changes only, and of news that concern the routes', async () => {
  const heard: string[] = [];
  let stored = used('a');
  let loads = 0;
  let tell: ((notice: unknown) => void) | undefined;
  const store = createMediaModelRoutesStore(
    testBackend({
      async comfyConnectionRead() {
        loads += 1;
        return answer(stored);
      },
      comfyConnectionWrite: async () => answer(stored),
      onModelProductConfigurationChanged(listener: (notice: unknown) => void) {
        tell = listener;
        return () => {
          tell = undefined;
        };
      },
    }),
  );
  const off = store.subscribe(() => heard.push(store.read()!.lastUsed.image!.modelId));
  // Subscribing has already begun the first load, so this only waits for it, and loads stays at 1.
  await store.refresh();
  // The write answers with the routes already held, so the listener is not called.
  await store.write(change('a'));
  // A notice about something else must not cause a read. A read would call the backend
  // synchronously, so the count can be checked at once.
  tell!({ source: 'model-products' });
  assert.equal(loads, 1);
  stored = used('b');
  tell!({ source: 'media-model-routes' });
  // Joins the load that the notice has started, which is why the total is 2 and not 3.
  await store.refresh();
  assert.deepEqual([heard, loads], [['a', 'b'], 2]);
  // With the last listener gone, the store also gives up its own subscription to the backend.
  off();
  assert.equal(tell, undefined);
});

test('news that come while the routes are read are read, too', async () => {
  const loads: PromiseWithResolvers<ReadConnection>[] = [];
  let tell: ((notice: unknown) => void) | undefined;
  const store = createMediaModelRoutesStore(
    testBackend({
      comfyConnectionRead() {
        loads.push(Promise.withResolvers<ReadConnection>());
        return loads.at(-1)!.promise;
      },
      onModelProductConfigurationChanged(listener: (notice: unknown) => void) {
        tell = listener;
        return () => {};
      },
    }),
  );
  store.subscribe(() => {});
  // Both notices come during the first load and each waits for its end. The first then starts a
  // second load and the other joins it, so two notices cost one more read.
  for (let notices = 0; notices < 2; notices += 1) tell!({ source: 'media-model-routes' });
  loads[0]!.resolve(answer({ lastUsed: {} }));
  // Lets the pending promise callbacks run, so that the second load has begun before it is
  // answered.
  await new Promise(setImmediate);
  // Optional, so that a second load that never came shows up in the assertion below and not as a
  // type error here.
  loads[1]?.resolve(answer(used('chosen')));
  await new Promise(setImmediate);
  assert.deepEqual([store.read(), loads.length], [used('chosen'), 2]);
});

test('routes that could not be read are asked for again by the next who needs them', async () => {
  let loads = 0;
  const store = createMediaModelRoutesStore(
    testBackend({
      async comfyConnectionRead() {
        loads += 1;
        if (loads === 1) throw new Error('local_backend_unreachable');
        return answer(used('a'));
      },
    }),
  );
  const known: unknown[] = [];
  // The first subscriber meets the failed read, the second finds nothing held and causes another,
  // and the third finds routes and causes none.
  for (let listeners = 1; listeners <= 3; listeners += 1) {
    store.subscribe(() => {});
    await new Promise(setImmediate);
    known.push(store.read());
  }
  assert.deepEqual([known, loads], [[undefined, used('a'), used('a')], 2]);
});

test('a refused write is told to its caller, and the next one still goes out', async () => {
  const sent: unknown[] = [];
  const store = createMediaModelRoutesStore(
    testBackend({
      async comfyConnectionWrite(payload: unknown) {
        sent.push(payload);
        if (sent.length === 1) throw new Error('MEDIA_ROUTE_SETTINGS_INVALID');
        // The second answer carries no routes, which makes that write false without being an
        // error.
        return answer(sent.length === 2 ? undefined : used('c'));
      },
    }),
  );
  // Sent without waiting in between: the store queues them, and the rejection of 'a' must not stop
  // 'b' and 'c'.
  const writes = ['a', 'b', 'c'].map((id) => store.write(change(id)));
  await assert.rejects(writes[0]!, { message: 'MEDIA_ROUTE_SETTINGS_INVALID' });
  assert.deepEqual(await Promise.all(writes.slice(1)), [false, true]);
  assert.deepEqual(sent, ['a', 'b', 'c'].map(change));
  // A backend that does not offer the write yields false and no exception.
  assert.equal(await createMediaModelRoutesStore(testBackend({})).write(change('a')), false);
});
