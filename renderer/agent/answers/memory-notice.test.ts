/*
 * Lists of events are folded with reduceMemoryOrganizingStatus from NOTHING_LEARNED, and the
 * outcome is checked directly or through the notice made of it. Ids "one" and "two" stand for an
 * older and a newer run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type MemoryLearningEvent,
  memoryOrganizingNotice,
  NOTHING_LEARNED,
  reduceMemoryOrganizingStatus,
} from './memory-notice.ts';

test('what is told of the learning is that of its newest run', () => {
  const after = (...events: readonly MemoryLearningEvent[]) =>
    events.reduce(reduceMemoryOrganizingStatus, NOTHING_LEARNED);
  const begun = { status: 'organizing', operationId: 'two' };
  assert.equal(after(begun, { status: 'learned', learned: 3, operationId: 'one' }).phase, 'organizing');
  const learned = after(begun, { status: 'learned', learned: 3, operationId: 'two' });
  assert.deepEqual(memoryOrganizingNotice(learned).values, { count: 3 });
  // Half a memory is no positive whole number, so the state goes back to idle and nothing is
  // shown.
  assert.equal(
    memoryOrganizingNotice(after(begun, { ...begun, status: 'learned', learned: 0.5 })).visible,
    false,
  );
  assert.equal(after({ status: 'failed', code: 'X' }).message, '记忆整理失败');
  assert.deepEqual(after(begun, { status: 'empty', operationId: 'two' }), {
    ...NOTHING_LEARNED,
    phase: 'empty',
  });
});
