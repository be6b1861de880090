/*
 * Runs the scanner state over a `Map` in place of the browser's storage, so that a second scanner
 * on the same map plays the reopened window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createLocalModelScannerState } from './local-model-scanner.ts';

function scanner(items = new Map<string, string>()) {
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  return { ...createLocalModelScannerState(() => storage), items };
}

test('the copy outlives the window, and a damaged one changes nothing', (t) => {
  const { items, replaceModels } = scanner();
  replaceModels([{ id: 'a' }, { id: 'b' }], '/models');
  replaceModels([{ id: 'a', name: 'A' }, { id: 'c' }]);

  const next = scanner(items);
  next.init();
  assert.deepEqual(next.getModels(), [{ id: 'a', name: 'A' }, { id: 'c' }]);
  next.replaceModels([{ id: 'kept' }]);
  // The second and third calls named no folder, so the first one must have been carried along.
  assert.match([...items.values()].join(), /"rootDirectory":"\/models"/);

  const reported = t.mock.method(console, 'error', () => undefined);
  // Cut-off JSON throws while parsing, before anything is assigned.
  for (const key of items.keys()) items.set(key, '{');
  next.init();
  assert.deepEqual(next.getModels(), [{ id: 'kept' }]);
  assert.equal(reported.mock.callCount(), 1);
});
