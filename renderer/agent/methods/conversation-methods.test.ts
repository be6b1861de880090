import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { MethodCall } from './agent-method.ts';
import { CONVERSATION_METHODS } from './conversation-methods.ts';

test('the agent hears the title that a conversation has, not the one that it gave', async () => {
  let stored: JsonObject = { id: 'c', title: 'Sketches', messages: [] };
  const afterwards: (() => void)[] = [];
  const backend = {
    projectDiagnostics: async () => ({ revision: 1 }),
    projectOpen: async () => ({ revision: 1 }),
    projectAgentSessionIndex: async () => ({ conversations: [] }),
    projectAgentConversation: async ({ includeMetadata }: JsonObject) =>
      includeMetadata ? { conversation: stored, bodyHash: 'h' } : stored,
    async projectUpsertAgentConversation({ conversation }: { conversation: JsonObject }) {
      stored = conversation;
      afterwards.shift()?.();
      return { ok: true, revision: 2 };
    },
  } as unknown as LocalBackend;
  const place = { projectId: 'film', canvasId: 'film', threadKey: 't', requestId: 'r', provider: 'local' };
  const call: MethodCall = { place, actionId: 'a', signal: new AbortController().signal, backend };
  const rename = CONVERSATION_METHODS.find(
    ({ declaration }) => declaration.method === 'conversation.rename',
  )!;
  const renamed = async () =>
    (await rename.execute({ conversationId: 'c', title: 'Foxes' }, call)).data as JsonObject;
  assert.partialDeepStrictEqual(await renamed(), { title: 'Foxes', verified: true });
  // Another window is as quick.
  afterwards.push(() => {
    stored = { ...stored, title: 'Owls' };
  });
  assert.partialDeepStrictEqual(await renamed(), { title: 'Owls', verified: false, unknown: true });
});
