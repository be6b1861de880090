/*
 * Runs storedIdChanges against a Map in place of localStorage and compares what the callback gets
 * with what is stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { storedIdChanges } from './stored-ids.ts';

test('a pinned project stays pinned under its new id, and no other becomes so', (t) => {
  const kept = new Map<string, string>();
  const page = globalThis as { localStorage?: unknown };
  const before = Object.getOwnPropertyDescriptor(page, 'localStorage');
  Object.defineProperty(page, 'localStorage', {
    configurable: true,
    value: {
      getItem: (key: string) => kept.get(key) ?? null,
      setItem: (key: string, value: string) => void kept.set(key, value),
    },
  });
  t.after(() => {
    if (before) Object.defineProperty(page, 'localStorage', before);
    else delete page.localStorage;
  });
  let shown: string[] = [];
  const pins = storedIdChanges('pins', (ids) => {
    shown = [...ids];
  });
  pins.put('film', true);
  pins.rename('film', 'short-film');
  // 'other' was never put, so there is nothing to delete and nothing is written. If the new id
  // were added regardless, 'another' would turn up in both checks.
  pins.rename('other', 'another');
  assert.deepEqual(shown, ['short-film']);
  assert.equal(kept.get('pins'), '["short-film"]');
});
