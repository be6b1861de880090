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

test('models and settings outlive the window, and damaged ones change nothing', (t) => {
  const { items, importModels, replaceModels, getConfig } = scanner();
  replaceModels([{ id: 'a' }, { id: 'b' }], '/models');
  replaceModels([{ id: 'a' }, { id: 'b' }]);
  assert.deepEqual(importModels([{ id: 'a', name: 'A' }, { id: 'c' }]), { addedCount: 2, totalCount: 3 });
  assert.equal(getConfig().rootDirectory, '/models');

  const next = scanner(items);
  next.init();
  assert.deepEqual(next.getModels(), [{ id: 'a', name: 'A' }, { id: 'b' }, { id: 'c' }]);
  next.replaceModels([], '');
  assert.equal(next.getConfig().rootDirectory, '');

  const reported = t.mock.method(console, 'error', () => undefined);
  next.replaceModels([{ id: 'kept' }]);
  for (const key of items.keys()) items.set(key, '{');
  next.init();
  assert.deepEqual(next.getModels(), [{ id: 'kept' }]);
  assert.equal(reported.mock.callCount(), 1);
});

test('the context of a model is told, or guessed by its name', () => {
  const { importModels, getContextLength } = scanner();
  importModels([
    { id: 'told', contextLength: 999, name: 'qwen' },
    { id: 'qwen', name: 'My Llama' },
  ]);
  const cases: [string | undefined, number][] = [
    [undefined, 8192],
    ['told', 999],
    ['qwen', 16_384],
    ['local/Qwen-3', 32_768],
    ['other', 8192],
  ];
  for (const [id, length] of cases) assert.equal(getContextLength(id), length);
});
