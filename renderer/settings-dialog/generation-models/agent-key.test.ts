/*
 * Checks when the offer to remove the agent's key is made and what is then saved. A test backend
 * hands out three providers and collects each saved payload, while a counter tells how often the
 * question was asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { offerToRemoveAgentKey } from './agent-key.ts';

test('whoever removes the key of a service is asked about the agent’s copy, where it has one', async () => {
  const holder = { kind: 'cloud-api', label: 'x', model: 'm', models: ['m'], credentialConfigured: true };
  const providers = [
    { ...holder, id: 'same', baseUrl: 'https://api.test/v1' },
    { ...holder, id: 'other', baseUrl: 'https://b.test/v1' },
    { ...holder, id: 'empty', baseUrl: 'https://api.test/v1', credentialConfigured: false },
  ];
  const saved: JsonObject[] = [];
  const backend = testBackend({
    agentProviderSettings: async () => ({ providers, fallbackReasoningEfforts: ['low'] }),
    saveAgentProviderSettings: async (payload: JsonObject) => saved.push(payload),
  });
  let asked = 0;
  const answering = (answer: boolean) => async () => {
    asked += 1;
    return answer;
  };
  // No provider has this origin, so nothing is asked.
  await offerToRemoveAgentKey('https://c.test', backend, answering(true));
  assert.equal(asked, 0);
  await offerToRemoveAgentKey('https://api.test', backend, answering(false));
  // A refusal still counts as asked, but saves nothing.
  assert.deepEqual([asked, saved], [1, []]);
  await offerToRemoveAgentKey('https://api.test', backend, answering(true));
  assert.equal(saved.length, 1);
  // Compared in part, so further members of the payload do not matter.
  const expected = { id: 'same', baseUrl: 'https://api.test/v1', clearCredential: true, makeDefault: false };
  assert.partialDeepStrictEqual(saved[0], expected);
});
