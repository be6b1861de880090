/*
 * Feeds the loader a function that rejects with a `TypeError` until a chosen call, and expects
 * either its value or, if that call never comes, the same error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loadPatiently } from './lazy-part.ts';

test('a part of the page comes once the server is there again, and is given up when it never comes', async () => {
  let asked = 0;
  const answers = (from: number) => async () => {
    asked += 1;
    if (asked < from) throw new TypeError('Failed to fetch dynamically imported module');
    return 'part';
  };
  assert.equal(await loadPatiently(answers(5), 0), 'part');
  await assert.rejects(loadPatiently(answers(Number.POSITIVE_INFINITY), 0), TypeError);
});
