// What the workspace itself says to a model comes with every request, and somebody pays for it.

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { systemText } from '../../../config/contracts/agents/system-text.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { ChatMessage } from '../../../local-backend/agents/drivers/chat-message.ts';
import { turnMessages } from '../../../local-backend/agents/transcripts/turn-messages.ts';
import { systemPromptFor } from '../turns/system-prompt.ts';
import type { RoleTexts } from './roles.ts';
import { createConversation, inProject, openWindow, type Think } from './test-windows.ts';

/**
 * The texts come from the profile on disk, so a longer role or contract there counts towards the
 * limit at the end.
 */
const PROFILE = join(import.meta.dirname, '../../../agent-profiles/v0.1');
const read = (path: string) => readFileSync(join(PROFILE, path), 'utf8').trim();
const { agents, contracts } = JSON.parse(read('manifest.json')) as Record<string, Record<string, string>>;
const all = (paths: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(paths).map(([name, path]) => [name, read(path)]));
const texts = { roles: all(agents), contracts: all(contracts), knowledge: {}, documents: {} };

const PARAMS = { operations: [{ op: 'updateNode', nodeId: 'a', data: { title: 'Ink' } }] };
const VERDICT = { kind: 'final', outcome: 'completed', verified: true, text: 'It is called Ink now.' };
/**
 * Recognises the rules by a phrase within them. If that phrase is reworded, the count below drops
 * to 0 and the test fails.
 */
const isRules = ({ role, content }: ChatMessage) => role === 'system' && String(content).includes('核验请求');

// Two requests run one after the other in the same project, with three turns each. The scripted
// model edits a card in the first turn, and in the others answers with plain words, or with a
// verdict where a schema is asked for.
test('while cards are edited the rules are said once, and little besides', async () => {
  let messages: ChatMessage[] = [];
  const sent: number[] = [];
  const think: Think = async ({ prompt, systemPrompt = '', toolResults = [], ...request }) => {
    const controllerContext = request.controllerContext as never;
    // `messages` lives outside of `think`, so the history grows through both requests, and each
    // turn adds to what the earlier ones left.
    messages = turnMessages(messages, 1, { prompt, systemPrompt, toolResults, controllerContext });
    const told = messages.map(({ role, content }) => ({ role, content }));
    // Measured before the answer is added, and in bytes, since a Chinese character takes three in
    // UTF-8. Only role and content are counted, which leaves out the arguments of tool calls.
    sent.push(Buffer.byteLength(JSON.stringify(told)));
    const callId = `edit-${sent.length}`;
    // True for turns 1 and 4, the first of each request.
    const isFirst = sent.length % 3 === 1;
    const given = JSON.stringify(PARAMS);
    const called = { id: callId, type: 'function', function: { name: 'canvas_edit', arguments: given } };
    // Index 0 is the edit, the first result of its request.
    const verdict = { ...VERDICT, evidenceIndexes: [0], acknowledgedFailureIndexes: [] };
    const text = isFirst ? '' : request.outputSchema ? JSON.stringify(verdict) : VERDICT.text;
    messages.push({ role: 'assistant', content: text, ...(isFirst && { tool_calls: [called] }) });
    const call = {
      callId,
      method: 'canvas.edit',
      params: PARAMS,
      argsDelta: given,
      validation: { ok: true },
    };
    return { text, toolCalls: isFirst ? [call as unknown as ProviderToolCall] : [] };
  };
  await inProject(['a', 'b'], async (manager) => {
    // The second canvas text differs at its end, which lets the check below tell whether the
    // newest state was sent.
    for (const [id, canvas] of Object.entries({ first: 'Card a', second: 'Card a, called Ink' })) {
      const systemPrompt = systemText(systemPromptFor({ provider: 'local' }, texts.roles as never), canvas);
      const told = { texts: texts as unknown as RoleTexts, systemPrompt };
      await openWindow(manager, createConversation(id), think, told).answer(id);
    }
  });
  assert.equal(sent.length, 6);
  // Counted over the history of both requests: rules repeated for the second one would make it 2.
  assert.equal(messages.filter(isRules).length, 1);
  assert.match(String(messages.findLast(({ role }) => role === 'system')!.content), /called Ink$/);
  // The sum of the three turns of the first request. What stays in the history is counted again in
  // every turn that sends it.
  const ofFirstEdit = sent.slice(0, 3).reduce((sum, size) => sum + size, 0);
  assert.ok(ofFirstEdit < 14_000, `One edit took ${ofFirstEdit} bytes besides the tools.`);
});
