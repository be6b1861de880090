/*
 * Checks that a download begun through the store counts as arrived even if its first reading
 * already shows it done, while one that was done beforehand doesn't.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Download } from '../../config/contracts/downloads/download-offer.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { createDownloadsStore } from './downloads-store.ts';

test('what was fetched before anybody looked at it has arrived, once', async () => {
  const downloads: Partial<Download>[] = [{ id: 'older', state: 'done' }];
  const backend = {
    downloads: async () => ({ downloads: [...downloads] }),
    // Done at once, so the store never sees it waiting or running.
    downloadStart: async ({ id }: { id: string }) => void downloads.push({ id, state: 'done' }),
  } as unknown as LocalBackend;
  const arrived: string[] = [];
  const store = createDownloadsStore(backend, { onArrived: ({ id }) => arrived.push(id) });
  await store.start('model:small');
  const unsubscribe = store.subscribe(() => {});
  // Subscribing reads again; this lets that reading settle, so that a second count would show.
  await new Promise(setImmediate);
  unsubscribe();
  assert.deepEqual(arrived, ['model:small']);
  assert.deepEqual(['older', 'model:small'].map(store.arrivals), [0, 1]);
});
