/*
 * Settles a user's addition to an answer whose window is gone, with no action outcomes to go by.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import { settledMessage } from './forsaken-messages.ts';

test('what was added and nobody hears any more can be sent again; a request with a record still has it', () => {
  const added = (requestId: string, status: AgentChatMessage['status']) => {
    const said = { id: 'added', role: 'user', text: 'And a cat', createdAt: 1, parentId: 'answer' } as const;
    return settledMessage({ ...said, requestId, ...(status && { status }), data: { steering: true } }, [])
      .status;
  };
  // Here the request is the parent answer itself, so no record could still deliver the addition;
  // one already applied stays.
  assert.equal(added('answer', 'accepting'), 'failed');
  assert.equal(added('answer', 'accepted'), 'failed');
  assert.equal(added('answer', 'applied'), 'applied');
  // A goal that pauses hears it in its next round.
  assert.equal(added('run', 'accepted'), 'accepted');
  // Still `accepting`, it never reached the record, so it fails even there.
  assert.equal(added('run', 'accepting'), 'failed');
});
