/*
 * Checks how pageOf cuts a list into pages and corrects a page number beyond the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageOf } from './catalog-pages.ts';

test('a list that shrinks shows its last page', () => {
  const items = Array.from({ length: 61 }, (_, index) => index);
  // Pages count from zero, so page 1 holds the 61st item.
  assert.deepEqual(pageOf(items, 1, 60), { page: 1, pageCount: 2, items: [60] });
  assert.equal(pageOf(items.slice(0, 10), 1, 60).page, 0);
  assert.deepEqual(pageOf([], 3, 60), { page: 0, pageCount: 1, items: [] });
});
