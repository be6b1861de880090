/*
 * Checks how messages of the Codex tool become events, reasoning pieces, tool lists and usage
 * figures. The first two tests feed a list of messages to a fresh projection through one helper,
 * then compare the events told on the way and the final answer. The others call single functions
 * with small inputs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listOf } from '../../../config/contracts/json-values.ts';
import {
  codexContextUsage,
  codexDynamicToolSpecs,
  codexReasoningDelta,
  createCodexAssistantProjection,
} from './turn-projections.ts';

/**
 * Writes an event as its type without 'assistant.', a space and its text. finish runs before the
 * result is returned, so told also holds the events that it sends.
 */
function project(messages: readonly [method: string, params: object][]) {
  const told: string[] = [];
  const projection = createCodexAssistantProjection((event) => {
    told.push(`${event.type.replace('assistant.', '')} ${'text' in event ? event.text : ''}`);
  });
  for (const [method, params] of messages) projection.accept(method, params as never);
  return { told, answer: projection.finish() };
}
const delta = (itemId: string, text: string): [string, object] => [
  'item/agentMessage/delta',
  { itemId, delta: text },
];
const item = (state: 'started' | 'completed', id: string, text: string, phase?: string): [string, object] => [
  `item/${state}`,
  { item: { type: 'agentMessage', id, text, phase } },
];

test('an answer grows word by word; what has no phase waits until it is whole', () => {
  const { told, answer } = project([
    item('started', 'a', '', 'final_answer'),
    delta('a', 'One'),
    item('completed', 'a', 'One', 'final_answer'),
    delta('b', 'Tw'),
    item('completed', 'b', 'Two'),
    delta('c', 'Three'),
    item('completed', 'a', 'Uno', 'final_answer'),
  ]);
  // 'Tw' has no phase and is not told; 'Two' follows once its message is complete. 'Uno' changes
  // text that was already told, so the whole answer is sent again. 'Three' is never completed and
  // comes out at finish.
  assert.deepEqual(told, ['delta One', 'delta \n\nTwo', 'replaced Uno\n\nTwo', 'delta \n\nThree']);
  assert.equal(answer, 'Uno\n\nTwo\n\nThree');
});

test('instructions for the application are never shown as progress', () => {
  const { told, answer } = project([
    item('started', 'a', '', 'commentary'),
    delta('a', 'Look'),
    item('completed', 'a', ' [{"call":1}]', 'commentary'),
    item('started', 'b', 'Done', 'commentary'),
  ]);
  // 'Look' was already shown when its message turned out to be an instruction, so it is replaced
  // by nothing and no completion follows. 'Done' is still open at the end, and finish completes
  // it.
  assert.deepEqual(told, [
    'commentary.delta Look',
    'commentary.replaced ',
    'commentary.delta Done',
    'commentary.completed Done',
  ]);
  assert.equal(answer, '');
});

test('a thought is told without the marks of a heading, and only if it belongs to the turn', () => {
  const params = { threadId: 'thread', turnId: 'turn', itemId: 'a', delta: '**Looking**' };
  const message = { method: 'item/reasoning/summaryTextDelta', params };
  const { text, segmentKey } = codexReasoningDelta(message, 'thread', 'turn')!;
  // The key ends in a colon because the message has no summaryIndex.
  assert.deepEqual([text, segmentKey], ['Looking', 'item/reasoning/summaryTextDelta:a:']);
  assert.equal(codexReasoningDelta(message, 'thread', 'other'), undefined);
  // An empty turn id switches off the check of the turn; the thread still has to match.
  assert.ok(codexReasoningDelta(message, 'thread', ''));
});

test('a tool that is looked for puts all into one namespace', () => {
  // The blank method is dropped, and an empty description comes back as the name of the method.
  const flat = codexDynamicToolSpecs([{ method: 'canvas.get', description: '' }, { method: ' ' }]);
  assert.deepEqual(
    flat.map(({ type, description }) => [type, description]),
    [['function', 'canvas.get']],
  );
  const [space, ...others] = codexDynamicToolSpecs([
    { method: 'canvas.get' },
    { method: 'media.find', deferLoading: true },
  ]);
  // One deferred tool is enough to move both into the namespace.
  assert.deepEqual([space?.name, listOf(space?.tools).length, others.length], ['fabrio', 2, 0]);
});

test('the usage is that of the last request', () => {
  const { percent, total } = codexContextUsage({ last: { inputTokens: 1 }, modelContextWindow: 16 })!;
  // 1 of 16 tokens is 6.25 percent, rounded to 6.3. Without a window the total is unknown and the
  // percentage stays 0; without a count for the last request there is no usage at all.
  assert.deepEqual([percent, total], [6.3, 16]);
  assert.equal(codexContextUsage({ last: { inputTokens: 0 } })?.percent, 0);
  assert.equal(codexContextUsage({ last: {}, total: { inputTokens: 5 } }), undefined);
});
