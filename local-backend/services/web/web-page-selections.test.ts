/*
 * Runs one selection through its whole life with a clock that stands still, so nothing expires.
 * The set of cards stands in for the canvas: while the card is in it, picking the same passage
 * again answers the finished selection, and clearing it yields a new id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createWebPageSelections } from './web-page-selections.ts';

test('a passage that was taken makes one card, and another once that one is gone', async () => {
  const selections = createWebPageSelections(() => 1);
  const cards = new Set<string>();
  const pick = () =>
    selections.prepare(
      {
        projectId: 'film',
        sourceNodeId: 'page',
        sourceAssetSha256: 'a',
        sourceElement: { tagName: 'p' } as never,
        selection: { kind: 'text', text: 'At dawn' },
      },
      (nodeId) => cards.has(nodeId),
    );
  // The receipt names the selection id as its node id, which lets the test add the card under that
  // id.
  const take = (selectionId: string) =>
    selections.extract(
      selectionId,
      'film',
      async () => ({ ok: true }),
      () => ({ nodeId: selectionId, projectId: 'film' }) as never,
    );
  const first = pick();
  assert.equal(pick().selectionId, first.selectionId);
  await take(first.selectionId);
  cards.add(first.selectionId);
  assert.partialDeepStrictEqual(pick(), { completed: true, nodeId: first.selectionId });
  cards.clear();
  const again = pick();
  assert.notEqual(again.selectionId, first.selectionId);
  await take(again.selectionId);
});
