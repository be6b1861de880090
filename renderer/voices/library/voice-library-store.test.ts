/*
 * Drives a store with a list function that fails the first time and answers the second, and counts
 * its calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { createVoiceLibraryStore } from './voice-library-store.ts';

test('voices are read once for all, and again after a failure', async () => {
  let readings = 0;
  const store = createVoiceLibraryStore(async () => {
    readings += 1;
    if (readings === 1) throw new Error('VOICE_LIBRARY_UNAVAILABLE');
    return { entries: [{ id: 'v', name: 'Anna', filePath: '/voices/anna.wav' } as VoiceLibraryEntry] };
  });
  // Observing alone must leave the count at 0.
  store.observe(() => undefined);
  assert.deepEqual([readings, store.read().status], [0, 'unread']);
  await store.warm();
  assert.equal(store.read().status, 'unavailable');
  store.subscribe(() => undefined);
  // Subscribing has already begun the second reading; both calls join it, so the count ends at 2,
  // not 4.
  await Promise.all([store.warm(), store.warm()]);
  assert.deepEqual([readings, store.read().entries[0]?.name], [2, 'Anna']);
});
