/*
 * Settles answers whose words were already streamed into child messages, and repairs conversations
 * that kept such an answer twice. The fixtures share one request and one parent answer, and their
 * times and trailing spaces are chosen so that order and trimming matter. Comparisons with
 * `assert.equal` on lists check identity: where nothing changes, the very same list must come
 * back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import { collapseDuplicatedStreamedAnswers, settleFinalAnswer } from './final-answers.ts';

const message = (id: string, members: Partial<AgentChatMessage> = {}): AgentChatMessage => ({
  id,
  role: 'assistant',
  text: '',
  status: 'running',
  requestId: 'run',
  createdAt: 1,
  ...members,
});
const said = (id: string, text: string) =>
  message(id, { parentId: 'answer', text, createdAt: 5, data: { streamedAnswer: true } });
const texts = (messages: readonly AgentChatMessage[]) => messages.map(({ text }) => text);

test('an answer that was said already stands where it was said, and another one comes after it', () => {
  // Both children have time 5, so the one that stands last counts as the latest.
  const known = [message('answer'), said('one', 'Looking'), said('two', 'Done. ')];
  const same = settleFinalAnswer(known, 'answer', 'Done.', 'run', 9);
  assert.deepEqual(texts(same), ['', 'Looking', 'Done.']);
  assert.ok(same.every(({ status }) => status === 'completed'));
  const other = settleFinalAnswer(known, 'answer', 'All of it.', 'run', 3);
  assert.deepEqual(texts(other), ['All of it.', 'Looking', 'Done. ']);
  // The given time 3 lies before the child's 5, so the answer moves to 5 + 1 = 6.
  assert.equal(other[0]!.createdAt, 6);
  assert.equal(settleFinalAnswer(known, 'answer', ' '), known);
  const stopped = [message('answer', { status: 'cancelled' })];
  assert.equal(settleFinalAnswer(stopped, 'answer', 'Late'), stopped);
});

test('an answer that was kept twice is shown once', () => {
  const whole = { status: 'completed' } as const;
  const twice = [message('answer', { ...whole, text: 'Done.' }), { ...said('one', 'Done. '), ...whole }];
  assert.deepEqual(texts(collapseDuplicatedStreamedAnswers(twice, new Set(['run']))), ['', 'Done.']);
  assert.equal(collapseDuplicatedStreamedAnswers(twice, new Set()), twice);
});
