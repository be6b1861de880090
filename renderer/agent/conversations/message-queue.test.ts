/*
 * Checks the queue's functions as plain steps from one list to the next: each test feeds the
 * returned queue, or a stand-alone list of messages, into the following call. Most changes raise
 * an item's revision by one, which is why the expected numbers grow along the way. Conversations
 * are imitated by short lists of user messages, since having the message there decides whether an
 * item is dropped or waits again. The later tests cover moving, restoring to the field and reading
 * stored data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { nodeReference } from '../../../config/contracts/agents/composer-references.ts';
import { draftOf, referenceToken, textToken } from '../../../config/contracts/agents/composer-tokens.ts';
import {
  claimNextQueued,
  headOfQueue,
  holdPendingQueue,
  type MessageQueue,
  normalizeQueuedMessages,
  placeQueued,
  prioritizeQueued,
  queued,
  recoverClaimedQueue,
  removeQueued,
  restoreQueuedToComposer,
  retryTerminalQueue,
  settleClaimedQueue,
} from './message-queue.ts';

const said = (queueItemId: string) =>
  [{ id: 'm', role: 'user', text: '', createdAt: 1, data: { queueItemId } }] as readonly AgentChatMessage[];

const claimed = (queue: MessageQueue): MessageQueue => {
  // The queue must have an item that goes by itself, or there is no head to claim.
  const head = headOfQueue(queue)!;
  return claimNextQueued(queue, head.id, head.revision);
};

test('what waits is sent in its order, and never twice', () => {
  const [a, b] = queued(queued([], { text: 'a' }), { text: 'b' });
  const both = [a!, b!];
  assert.throws(() => claimNextQueued(both, b!.id, 1), { message: 'AGENT_QUEUE_HEAD_CONFLICT' });
  // The right item, but with a revision that it doesn't have yet: new items start at 1.
  assert.throws(() => claimNextQueued(both, a!.id, 2), { message: 'AGENT_QUEUE_REVISION_CONFLICT' });
  const first = claimed(both);
  assert.deepEqual([first[0]?.text, first[0]?.status], ['a', 'sending']);
  // Claiming has raised the revision to 2, so this gets past the revision check and fails on the
  // status.
  assert.throws(() => removeQueued(first, a!.id, 2), { message: 'AGENT_QUEUE_ITEM_NOT_EDITABLE' });
  // The other item is still at revision 1, because a claim changes only the one that is sent.
  assert.throws(() => removeQueued(first, b!.id, 2), { message: 'AGENT_QUEUE_REVISION_CONFLICT' });

  // The window closes: the conversation has the message, or it waits again.
  assert.deepEqual(recoverClaimedQueue(first, said(a!.id)), [b]);
  assert.equal(headOfQueue(recoverClaimedQueue(first, []))?.text, 'a');
  // A request that goes on may have been kept without a word of the line.
  const [message] = said('');
  // The time of the claim itself. A message counts from that very moment on, so an equal time is
  // enough.
  const { updatedAt: createdAt } = first[0]!;
  const kept = [{ ...message!, text: 'a ', createdAt, data: {} }];
  // Without a queue id only the words can match, and they are compared trimmed, so 'a ' counts as
  // 'a'. That is tried only for a request still at work; the next call leaves it out and keeps
  // both items.
  assert.deepEqual(recoverClaimedQueue(first, kept, true), [b]);
  assert.equal(recoverClaimedQueue(first, kept).length, 2);

  // The outcome says failed, but the conversation has the message, so the item goes and can't be
  // sent twice.
  assert.deepEqual(settleClaimedQueue(first, a!.id, 'failed', said(a!.id)), [b]);
  const failed = settleClaimedQueue(first, a!.id, 'failed', []);
  assert.deepEqual(
    failed.map(({ status }) => status),
    ['failed', 'queued'],
  );
  // A failed item keeps its place in the list but is passed over.
  assert.equal(headOfQueue(failed)?.text, 'b');
  assert.equal(headOfQueue(prioritizeQueued(failed, a!.id, failed[0]!.revision))?.text, 'a');
  // A retry goes to the end, whereas prioritizing puts the item in front.
  const again = retryTerminalQueue(failed, a!.id, failed[0]!.revision, []);
  assert.deepEqual(
    again.map(({ text }) => text),
    ['b', 'a'],
  );

  const held = holdPendingQueue(both);
  assert.equal(headOfQueue(held), undefined);
  // Holding has raised the revision to 2. Prioritizing clears the hold on this one item, while the
  // other still waits for the person.
  assert.equal(headOfQueue(prioritizeQueued(held, b!.id, 2))?.text, 'b');
});

test('what waits is put into another order by hand, around what is being sent', () => {
  const line = ['a', 'b', 'c', 'd'].reduce<MessageQueue>((known, text) => queued(known, { text }), []);
  const idOf = (text: string) => line.find((item) => item.text === text)!.id;
  const placed = (queue: MessageQueue, text: string, target: string) =>
    placeQueued(queue, idOf(text), idOf(target))
      .filter(({ status }) => status === 'queued')
      .map((item) => item.text)
      .join('');
  // The moved item takes the index its target had: d goes to index 1, and b moves back.
  assert.equal(placed(line, 'd', 'b'), 'adbc');
  // Moving the other way, a is taken out first, which leaves bcd, and then put in at index 2, so
  // it lands behind c.
  assert.equal(placed(line, 'a', 'c'), 'bcad');
  // It went out while it was dragged.
  const sending = claimed(line);
  // The very same queue comes back, not a copy, because a no longer waits.
  assert.equal(placeQueued(sending, idOf('a'), idOf('c')), sending);
  assert.equal(placed(sending, 'd', 'b'), 'dbc');
});

test('a waiting message goes back into the field, before what is being written', () => {
  const sea = nodeReference('p', 'sea', 'Sea');
  const sky = nodeReference('p', 'sky', 'Sky');
  const snapshot = {
    schema: 'agent-queued-request.v1',
    settings: { mediaRoutes: { apiKey: 'x' }, agentProvider: 'p' },
    skillId: null,
    tokens: [referenceToken(sea), textToken(' bright')],
  } as const;
  const [item] = normalizeQueuedMessages(queued([], { text: ' bright', references: [sea], snapshot }));
  // Normalizing drops the media routes with their key and keeps the provider.
  assert.deepEqual(item!.snapshot?.settings, { agentProvider: 'p' });
  const writing = { tokens: [textToken('and '), referenceToken(sky)], references: [sky] };
  const { queue, tokens, references } = restoreQueuedToComposer([item!], item!.id, 1, writing);
  // The separator and the texts on both sides of it become one text token between the two
  // references.
  assert.deepEqual(
    tokens.map((token) => (token.type === 'text' ? token.text : token.label)),
    ['Sea', ' bright\n\nand ', 'Sky'],
  );
  assert.deepEqual([queue.length, references.length], [0, 2]);
  // With nothing in the field there is no separator either.
  const alone = restoreQueuedToComposer([item!], item!.id, 1, { tokens: [], references: [] });
  assert.equal(draftOf(alone.tokens), ' bright');
});

test('a stored queue is read as far as it makes sense', () => {
  const items = Array.from({ length: 120 }, (_, index) => ({
    id: `${index}`,
    text: 'x',
    status: 'odd',
    revision: 0,
  }));
  // The two unusable entries are dropped before the cut to 100, so they take no places. Order is
  // counted anew from 0, an unknown status becomes queued, and revision 0 becomes 1.
  const read = normalizeQueuedMessages([{ id: '' }, 1, ...items]);
  assert.deepEqual(
    [read.length, read[99]?.order, read[0]?.status, read[0]?.revision],
    [100, 99, 'queued', 1],
  );
  assert.deepEqual(normalizeQueuedMessages('x'), []);
});
