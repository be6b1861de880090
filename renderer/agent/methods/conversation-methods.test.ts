/*
 * Checks that the conversation methods go by what is stored, not by what was asked for. The first
 * test keeps one conversation in a variable that a write replaces and a read returns, so a change
 * slipped in after the write shows up in the answer. The second looks only at the preview of a
 * deletion, and nothing is deleted in it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { MethodCall } from './agent-method.ts';
import { CONVERSATION_METHODS } from './conversation-methods.ts';

const method = (name: string) =>
  CONVERSATION_METHODS.find(({ declaration }) => declaration.method === `conversation.${name}`)!;
/**
 * The threadKey 't' matters: it makes the conversation with the id 't' the one in which the call
 * stands.
 */
const callOn = (backend: object): MethodCall => ({
  place: { projectId: 'film', canvasId: 'film', threadKey: 't', requestId: 'r', provider: 'local' },
  actionId: 'a',
  signal: new AbortController().signal,
  backend: testBackend(backend),
});

test('the agent hears the title that a conversation has, not the one that it gave', async () => {
  let stored: JsonObject = { id: 'c', title: 'Sketches', messages: [] };
  const afterwards: (() => void)[] = [];
  const call = callOn({
    projectDiagnostics: async () => ({ revision: 1 }),
    projectOpen: async () => ({ revision: 1 }),
    projectAgentSessionIndex: async () => ({ conversations: [] }),
    // There are two shapes of answer: with metadata the conversation is wrapped beside its hash,
    // without it stands bare.
    projectAgentConversation: async ({ includeMetadata }: JsonObject) =>
      includeMetadata ? { conversation: stored, bodyHash: 'h' } : stored,
    async projectUpsertAgentConversation({ conversation }: { conversation: JsonObject }) {
      stored = conversation;
      // Runs at most one waiting change after the write and before the reading back, just where
      // another window could get in between.
      afterwards.shift()?.();
      return { ok: true, revision: 2 };
    },
  });
  const renamed = async () =>
    (await method('rename').execute({ conversationId: 'c', title: 'Foxes' }, call)).data as JsonObject;
  assert.partialDeepStrictEqual(await renamed(), { title: 'Foxes', verified: true });
  // Another window is as quick.
  afterwards.push(() => {
    stored = { ...stored, title: 'Owls' };
  });
  // 'Foxes' was written, but 'Owls' is read back, so the rename counts as unconfirmed.
  assert.partialDeepStrictEqual(await renamed(), { title: 'Owls', verified: false, unknown: true });
});

test('nobody is asked whether the conversation may go in which the agent is at work', async () => {
  const conversations = [
    { id: 't', title: 'This one' },
    { id: 'old', title: 'Sketches' },
  ];
  const messages = [
    { role: 'user', text: 'What does my contract say?' },
    { role: 'assistant', text: 'Much.' },
  ];
  const call = callOn({
    projectAgentSessionIndex: async () => ({ conversations }),
    projectAgentConversation: async () => ({ id: 'old', messages }),
  });
  const asked = (conversationId: string) => method('delete').preview!({ conversationId }, call);
  // The agent may have given it another name before.
  const title = 'Sketches: What does my contract say?';
  assert.deepEqual((await asked('old')).targets, [{ id: 'old', title }]);
  // 't' is in the index, so it is refused for being at work and not for being missing.
  await assert.rejects(asked('t'), { code: 'agent_conversation_active_request' });
});
