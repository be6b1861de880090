/*
 * Feeds the signal reader made-up times, so an hour passes without waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSignalReader } from './app.ts';

test('a signal long after one that the user has declined asks again', () => {
  const meaningOf = createSignalReader();
  // 100.1 comes within 500 ms of 100; 3603 within 10 s of 3600.
  const seconds = [100, 100.1, 3600, 3603];
  assert.deepEqual(
    seconds.map((second) => meaningOf(second * 1000)),
    ['asks', 'repeats', 'asks', 'insists'],
  );
});
