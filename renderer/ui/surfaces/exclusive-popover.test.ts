/*
 * Registers two popovers and checks that opening the second closes the first, whose own cleanup
 * then leaves the second registered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createExclusivePopovers } from './exclusive-popover.ts';

test('opening an exclusive popover closes the other, whose end leaves the new one alone', () => {
  const popovers = createExclusivePopovers();
  const closed: string[] = [];
  const endFirst = popovers.register({ id: 'first', close: () => closed.push('first') });
  popovers.register({ id: 'second', close: () => closed.push('second') });
  // Runs late on purpose: `second` is current by now, so this must clear nothing.
  endFirst();
  assert.equal(popovers.close('first'), false);
  assert.equal(popovers.close('second'), true);
  assert.deepEqual(closed, ['first', 'second']);
});
