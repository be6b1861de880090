/*
 * Drives showTurn against a small conversation kept in memory and checks the messages that come of
 * it. One test follows two actions from call to receipt and on into the seed that
 * canonicalSeedMessages makes for whoever continues the conversation. The other feeds commentary
 * through watched and looks at what is added beside the answer. Both rely on the user's message
 * and the answer being the first two entries of the list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { canonicalSeedMessages } from '../../../config/contracts/agents/conversation-seed.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { watched } from '../conversations/runs/live-activities.ts';
import { showTurn } from './shown-turn.ts';

type Messages = readonly AgentChatMessage[];

/**
 * Has only the members that these tests reach, hence the cast. Each write goes through
 * mutateMessages, which replaces the list, so messages() has to be called again after a change.
 */
function emptyConversation() {
  let messages: Messages = [];
  const mutateMessages = (change: (before: Messages) => Messages) => {
    messages = change(messages);
  };
  const conversation = {
    state: { getState: () => ({ conversation: { messages } }) },
    appendMessage: (...added: Messages) => mutateMessages((before) => [...before, ...added]),
    change: (id: string, change: (message: AgentChatMessage) => AgentChatMessage) =>
      mutateMessages((before) => before.map((each) => (each.id === id ? change(each) : each))),
    mutateMessages,
  } as unknown as AgentConversationStore;
  return { conversation, messages: () => messages };
}

test('whoever takes a conversation up is told what a plain answer has done, and what failed', () => {
  const { conversation, messages } = emptyConversation();
  const shown = showTurn(conversation, { text: 'Move the card' });
  const call = (callId: string, method: string) =>
    shown.call({ callId, method, argsDelta: '{}', params: {}, validation: { ok: true } }, 'request');
  const [moved, read] = [call('a', 'canvas.edit'), call('b', 'canvas.get')];
  // The ids here play no part: receipt() finds its message by the id that call() closed over.
  const receipt = { actionId: '', callId: '', method: '' };
  moved.receipt({ ...receipt, status: 'succeeded' });
  read.receipt({ ...receipt, status: 'failed', error: { code: 'GONE', message: 'It is gone.' } });
  assert.deepEqual(
    messages()
      .slice(2)
      .map(({ status }) => status),
    ['succeeded', 'failed'],
  );
  // Four messages give three entries, since the running answer has no text yet.
  const told = canonicalSeedMessages({ messages: messages() }, '').map(({ content }) => content);
  assert.deepEqual(told.slice(1), [
    '[已确认工具结果] canvas.edit：已成功 → 工具结果已返回给 Agent',
    '[已确认工具结果] canvas.get：失败（GONE）',
  ]);
  // As it was written before.
  const earlier = { role: 'assistant', kind: 'tool', data: { method: 'canvas.edit', status: 'succeeded' } };
  // Succeeded media on their own are expected to add no line.
  const media = { role: 'assistant', kind: 'media', status: 'succeeded', data: { mediaResults: [{}] } };
  assert.deepEqual(
    canonicalSeedMessages({ messages: [earlier, media] }, '').map(({ content }) => content),
    ['[已确认工具结果] canvas.edit：已成功'],
  );
});

test('what a program says between its actions stands beside the answer, once for each thing it says', () => {
  const { conversation, messages } = emptyConversation();
  const shown = watched(showTurn(conversation, { text: 'Hello' }), () => {});
  const say = (type: 'delta' | 'completed', itemId: string, text: string) =>
    shown.onEvent({ type: `assistant.commentary.${type}`, itemId, text, requestId: 'turn', at: 5 });
  // The pieces of two items are mixed on purpose: the completed text replaces 'I look around' in
  // its first place, ahead of 'Now'.
  say('delta', 'one', 'I look ');
  say('delta', 'one', 'around');
  say('delta', 'two', 'Now');
  say('completed', 'one', 'I have looked around');
  const [, answer, ...beside] = messages();
  assert.equal(answer?.text, '');
  assert.deepEqual(
    beside.map(({ kind, text }) => [kind, text]),
    [
      ['progress', 'I have looked around'],
      ['progress', 'Now'],
    ],
  );
});
