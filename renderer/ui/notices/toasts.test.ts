/*
 * Runs the expiry of toasts by hand: the injected wait collects the callbacks in due and starts no
 * timer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createToasts } from './toasts.ts';

test('toasts go by themselves, but not while someone reads them', () => {
  const due: (() => void)[] = [];
  const toasts = createToasts((callback) => due.push(callback));
  for (const text of ['1', '2', '3', '4', '5']) toasts.show(text);
  const texts = () => toasts.list().map((toast) => toast.text);
  assert.deepEqual(texts(), ['2', '3', '4', '5']);
  due[1]!();
  toasts.hold(true);
  // This is the expiry of '3': while held it is only noted, and the release dismisses it.
  due[2]!();
  assert.deepEqual(texts(), ['3', '4', '5']);
  toasts.hold(false);
  assert.deepEqual(texts(), ['4', '5']);
});
