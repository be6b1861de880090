/*
 * Checks that clauses asking for a handover survive as written, leading space included, and that a
 * refused one leaves an empty string.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deliveryClauses } from './delivery-clauses.ts';

test('a request names what is to be handed over', () => {
  assert.equal(deliveryClauses('生成视频然后把成片发给我'), '然后把成片发给我');
  assert.equal(deliveryClauses('不要展示'), '');
  assert.equal(deliveryClauses('Cut the film, then show it to me'), ' then show it to me');
  assert.equal(deliveryClauses("Cut the film, don't play it"), '');
});
