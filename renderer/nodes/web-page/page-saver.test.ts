/*
 * Checks the order of writes and the handling of failures with write functions that record what
 * they store. A save starts writing at once, and settle joins the run in progress or starts a new
 * one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPageSaver } from './page-saver.ts';

test('pages are stored one after the other, and of those that wait only the newest', async () => {
  const written: string[] = [];
  const saver = createPageSaver(
    async (html) => void written.push(html),
    () => assert.fail(),
  );
  for (const html of ['a', 'b', 'c']) saver.save(html);
  assert.ok(saver.isUnsettled());
  await saver.settle();
  // 'a' was already being written when 'b' came; 'c' then replaced 'b' while it waited.
  assert.deepEqual(written, ['a', 'c']);
  assert.ok(!saver.isUnsettled());
});

test('a page that could not be stored is kept, and stored at the next try', async () => {
  const written: string[] = [];
  const failures: unknown[] = [];
  let isFull = true;
  const saver = createPageSaver(
    async (html) => {
      if (isFull) throw new Error('ENOSPC');
      written.push(html);
    },
    (error) => failures.push(error),
  );
  saver.save('a');
  await assert.rejects(saver.settle(), /ENOSPC/);
  assert.ok(saver.isUnsettled());
  isFull = false;
  await saver.settle();
  // The save and the settle shared one failed run, so onFailure heard of it once.
  assert.deepEqual([written, failures.length], [['a'], 1]);

  isFull = true;
  saver.save('b');
  await assert.rejects(saver.settle(), /ENOSPC/);
  saver.discard();
  assert.ok(!saver.isUnsettled());
});
