/*
 * Runs helpers through the shared test window with a scripted `think` standing in for the model.
 * The first test feeds `takeMessages` from a queue and checks that a read succeeds, an edit is
 * refused, and added words reach later prompts. The second compares the budget seen on each turn
 * with the one the window gave. The third lets four helpers share one window, and so one count of
 * model calls, until that count stops them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { parsedJson } from '../../../config/contracts/json-values.ts';
import { createConversation, inProject, openWindow, type Think } from '../controller/test-windows.ts';

test('a helper reads the canvas, changes nothing, and hears what is added until it has ended', async () => {
  const heard: unknown[] = [];
  const prompts: string[] = [];
  const call = (callId: string, method: string, params: object) =>
    ({ callId, method, params, validation: { ok: true } }) as unknown as ProviderToolCall;
  const deletion = { operations: [{ op: 'deleteNode', nodeId: 'a' }] };
  // On the first call the model asks for a read and a deletion; on later calls it answers in
  // words, which ends the run.
  const think: Think = async ({ prompt, toolResults = [] }) => {
    prompts.push(prompt);
    heard.push(...toolResults.map(({ content }) => parsedJson(String(content))));
    const calls = [call('read', 'canvas.get', {}), call('change', 'canvas.edit', deletion)];
    return { text: prompts.length > 1 ? 'One card.' : '', toolCalls: prompts.length > 1 ? [] : calls };
  };
  // One entry goes to each call of `takeMessages`: turn one gets nothing, turn two the count, the
  // look after the answer the colours, and the new run's turn and last look get nothing, so the
  // helper ends.
  const messages = [[], ['Count them, too'], ['And their colours'], [], []];
  const { answer, titles } = await inProject(['a'], (manager) =>
    openWindow(manager, createConversation('chat'), think).helper({
      ...{ id: 'child_1', role: 'Reader', goal: 'Look', signal: new AbortController().signal },
      emit() {},
      takeMessages: () => messages.shift() ?? [],
    }),
  );
  assert.deepEqual([answer, titles.length], ['One card.', 1]);
  // The refusal comes back to the model as a tool result; it does not end the run.
  assert.partialDeepStrictEqual(heard, [
    { ok: true },
    { ok: false, error: { code: 'CHILD_AGENT_READ_ONLY' } },
  ]);
  assert.match(prompts[1]!, /Count them, too/);
  assert.match(prompts[2]!, /And their colours/);
});

test('each turn of a helper is paid for by the request that has begun it', async () => {
  const budget = { policy: { providerHttp: 8 }, rootRequestId: 'r1', rootThreadKey: 'chat' };
  const paid: unknown[] = [];
  const think: Think = async (request) => {
    paid.push(request.budget);
    const read = { callId: 'read', method: 'canvas.get', params: {}, validation: { ok: true } };
    return { text: 'One.', toolCalls: paid.length > 1 ? [] : [read as unknown as ProviderToolCall] };
  };
  await inProject(['a'], (manager) =>
    openWindow(manager, createConversation('chat'), think, { budget: () => budget }).helper({
      ...{ id: 'child_1', role: 'Reader', goal: 'Look', signal: new AbortController().signal },
      emit() {},
      takeMessages: () => [],
    }),
  );
  // There are two turns, one with the read and one without, and both carry the budget.
  assert.deepEqual(paid, [budget, budget]);
});

test('all helpers of a message together ask its model only so often', async () => {
  let asked = 0;
  const think: Think = async () => {
    asked += 1;
    // Query and call id change with each call, so no request repeats an earlier one.
    const params = { query: `part ${asked}` };
    const read = { callId: `read-${asked}`, method: 'canvas.grep_text', params, validation: { ok: true } };
    return { text: '', toolCalls: [read as unknown as ProviderToolCall] };
  };
  await inProject(['a'], async (manager) => {
    const { helper } = openWindow(manager, createConversation('chat'), think);
    // The helpers run one after another from the same `helper`, because a new window would start
    // its own count.
    for (const id of ['child_1', 'child_2', 'child_3', 'child_4']) {
      const child = { id, role: 'Reader', goal: 'Look', signal: new AbortController().signal };
      await assert.rejects(helper({ ...child, emit() {}, takeMessages: () => [] }), {
        code: 'AGENT_ROLE_STEP_LIMIT',
      });
    }
  });
  // The sum is 120 for the four together, not for each of them.
  assert.equal(asked, 120);
});
