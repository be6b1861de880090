/*
 * Runs one direct answer and, while its first turn is still streaming, steers a second message
 * into it that names a canvas card. The stub backend counts how often the project is opened to
 * look that card up. The answer must then take another turn whose prompt holds the added words,
 * and the lookup must have happened once, or not at all where those words refuse tools.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDirectAnswers } from './direct-answers.ts';
import { createRequestTools } from './intent/request-tools.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import type { TurnRequest } from './turns/agent-transport.ts';

const reference = {
  projectId: 'film',
  kind: 'canvas-node',
  id: 'card',
  exactReferenceId: 'r1',
  label: 'Boat',
};
const executionContext = `\n[Project references]\n${JSON.stringify(reference)}`;

test('what an added word names is looked up, unless its user wants no tools', async () => {
  // The refusal stands in the added words alone. The first request, 'Tell me about boats', is the
  // same in both cases, so the difference must come from what was added.
  for (const [text, looks] of [
    ['And what is this?', 1],
    ['And what is this? Do not use any tools.', 0],
  ] as const) {
    let opened = 0;
    const prompts: string[] = [];
    const own: RunningAnswer = { stop: new AbortController() };
    const userText = 'Tell me about boats';
    // Known names give their value and all others a function returning an empty string, so the
    // shown turn needs no full stub.
    const shown = new Proxy({ answerId: 'answer', messageId: 'said' } as Record<string, unknown>, {
      get: (known, name: string) => known[name] ?? (() => ''),
    });
    const answer = createDirectAnswers({
      conversation: { flush: async () => {} },
      at: { projectId: 'film', canvasId: 'film', threadKey: 'chat' },
      ledger: {},
      skills: { skillFor: async () => ({ decision: {}, instructions: '' }) },
      backend: () => ({
        async projectOpen() {
          opened += 1;
          return { document: { nodes: [{ id: 'card', type: 'text', data: {} }], edges: [] } };
        },
      }),
      learn() {},
    } as unknown as Parameters<typeof createDirectAnswers>[0]);
    const message = {
      ...{ userText, prompt: userText, systemPrompt: '', chosen: { provider: 'local' }, shown },
      tools: createRequestTools(() => [])({ userText, provider: 'local' }),
      actions: { stopped: () => undefined },
      signal: own.stop.signal,
      onRequestId() {},
      transport: {
        async stream({ prompt }: TurnRequest) {
          prompts.push(prompt);
          // Steers during the first turn alone; otherwise each turn would add a message and call
          // for one more.
          if (prompts.length === 1) {
            // `own.target` is set by the answer before its first turn begins, which is why it can
            // be used here.
            await own.target!.steer('answer', { id: 'one', text, message: { text }, executionContext });
          }
          return { requestId: 'run', text: 'A boat floats.', toolCalls: [], cancelled: false };
        },
      },
    };
    await answer(own, message as unknown as Parameters<typeof answer>[1], undefined);
    assert.match(prompts[1]!, /And what is this\?/);
    assert.equal(opened, looks, text);
  }
});
