/*
 * Checks when a question is offered for another try: the retry must name the question itself, not
 * a later addition, and needs a failed answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { settledMessage } from '../conversations/runs/forsaken-messages.ts';
import { retryPromptOf } from './retry-prompt.ts';

const said = (id: string, members: Partial<AgentChatMessage>): AgentChatMessage => ({
  ...{ id, role: 'user', text: id, createdAt: 1 },
  ...members,
});

test('a question can be asked again after each failure, whatever was added to it, and whether its window was closed', () => {
  const question = said('Tell me of a tree', {});
  // The newest user message, but marked as steering, so the search passes over it to the question.
  const added = said('And of a river', { data: { steering: true }, status: 'failed' });
  const failed = said('answer', { role: 'assistant', status: 'failed', error: true });
  const left = settledMessage(said('answer', { role: 'assistant', status: 'running' }), []);
  for (const answer of [failed, left])
    assert.equal(retryPromptOf([question, answer, added])?.messageId, question.id, answer.status);
  // The addition's status 'failed' doesn't count, as only `error` is looked at.
  assert.equal(retryPromptOf([question, said('answer', { role: 'assistant' }), added]), undefined);
});
