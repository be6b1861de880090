/*
 * Tries the merge of messages on bare objects, without a store or a project: the last common
 * state, what this window has and what is stored now go in, and the texts that come out are
 * compared in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { mergedConversation } from './merged-conversation.ts';

const said = (id: string, createdAt: number, text = id): AgentChatMessage => ({
  ...{ id, role: 'user', text, createdAt },
});
const conversationOf = (...messages: AgentChatMessage[]) =>
  ({ id: 'chat', messages }) as never as AgentConversation;

test('a message that one window took out stays out when another one has written, unless that changed it', () => {
  const [first, withdrawn, changed] = [said('first', 1), said('withdrawn', 2), said('changed', 3)];
  const base = conversationOf(first, withdrawn, changed);
  const own = conversationOf(first);
  // 'withdrawn' equals its base, so our removal holds. 'changed' reads 'anew' and differs from it,
  // so it returns although we lack it.
  const stored = conversationOf(
    said('first', 1),
    said('withdrawn', 2),
    said('changed', 3, 'anew'),
    said('theirs', 4),
  );
  const merged = mergedConversation(base, own, stored);
  assert.deepEqual(
    merged.messages.map(({ text }) => text),
    ['first', 'anew', 'theirs'],
  );
});
