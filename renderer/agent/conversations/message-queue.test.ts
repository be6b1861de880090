import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import {
  claimNextQueued,
  holdPendingQueue,
  normalizeQueuedMessages,
  prioritizeQueued,
  queued,
  recoverClaimedQueue,
  removeQueued,
  settleClaimedQueue,
} from './message-queue.ts';

const said = (queueItemId: string) =>
  [{ id: 'm', role: 'user', text: '', createdAt: 1, data: { queueItemId } }] as readonly AgentChatMessage[];

test('what waits is sent in its order, and never twice', () => {
  const [a, b] = queued(queued([], 'a'), 'b');
  const first = claimNextQueued([a!, b!])!;
  assert.equal(first.item.text, 'a');
  assert.throws(() => removeQueued(first.queue, a!.id, 2), { message: 'AGENT_QUEUE_ITEM_NOT_EDITABLE' });
  assert.throws(() => removeQueued(first.queue, b!.id, 2), { message: 'AGENT_QUEUE_REVISION_CONFLICT' });

  // The window closes: the conversation has the message, or it waits again.
  assert.deepEqual(recoverClaimedQueue(first.queue, said(a!.id)), [b]);
  assert.equal(claimNextQueued(recoverClaimedQueue(first.queue, []))?.item.text, 'a');

  assert.deepEqual(settleClaimedQueue(first.queue, a!.id, 'failed', said(a!.id)), [b]);
  const failed = settleClaimedQueue(first.queue, a!.id, 'failed', []);
  assert.deepEqual(
    failed.map(({ status }) => status),
    ['failed', 'queued'],
  );
  assert.equal(claimNextQueued(failed)?.item.text, 'b');
  assert.equal(claimNextQueued(prioritizeQueued(failed, a!.id, failed[0]!.revision))?.item.text, 'a');

  const held = holdPendingQueue([a!, b!]);
  assert.equal(claimNextQueued(held), undefined);
  assert.equal(claimNextQueued(prioritizeQueued(held, b!.id, 2))?.item.text, 'b');
});

test('a stored queue is read as far as it makes sense', () => {
  const items = Array.from({ length: 120 }, (_, index) => ({
    id: `${index}`,
    text: 'x',
    status: 'odd',
    revision: 0,
  }));
  const read = normalizeQueuedMessages([{ id: '' }, 1, ...items]);
  assert.deepEqual(
    [read.length, read[99]?.order, read[0]?.status, read[0]?.revision],
    [100, 99, 'queued', 1],
  );
  assert.deepEqual(normalizeQueuedMessages('x'), []);
});
