/*
 * Reads calls and edits out of many sample replies and checks what writtenCalls makes of each. The
 * table pairs a reply with the outcome expected, and callsIn turns the reply into text and boils
 * every resulting call down to one string. Refusals and calls to carry out can so be compared in
 * the same list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { writtenCalls } from './written-replies.ts';

const tools = { allowsTools: true, isRead: (method: string) => method.endsWith('.get') };
const callsIn = (value: unknown, own = tools) => {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  // A refusal's error starts with its code, so splitting at the colon leaves just that code. A
  // reply that yields nothing gives an empty list.
  return (writtenCalls(text, own)?.calls ?? []).map(
    ({ method, validation }) => validation?.error?.split(':')[0] ?? method,
  );
};
/**
 * JSON.stringify drops undefined fields: call(undefined) reaches the parser with no callId at all,
 * and params are missing unless given.
 */
const call = (callId: unknown, method = 'canvas.get', params?: unknown) => ({ callId, method, params });
const move = { op: 'moveNode', nodeId: 'a', position: { x: 0, y: 0 } };

// Words around a call make it prose, while an array of edits is still found between words.
test('a reply that is nothing but calls or edits is carried out, and prose never', () => {
  const cases: [reply: unknown, calls: readonly string[]][] = [
    [call('c1'), ['canvas.get']],
    [`\`\`\`json\n${JSON.stringify(call('c1'))}\n\`\`\``, ['canvas.get']],
    [`Here it is: ${JSON.stringify(call('c1'))}`, []],
    [
      [call('c1'), call('c2', 'scene.get')],
      ['canvas.get', 'scene.get'],
    ],
    [[call('c1'), call('c1')], ['PROVIDER_CALL_ID_DUPLICATE']],
    [[call('c1'), call('c2', 'canvas.edit')], ['PROVIDER_TOOL_BATCH_READ_ONLY']],
    [call('c1', 'canvas.edit', { operations: [move] }), ['canvas.edit']],
    [call(undefined), ['PROVIDER_CALL_ID_REQUIRED']],
    [call('c1', 'canvas.get', [1]), ['PROVIDER_TOOL_PARAMS_INVALID']],
    [[move], ['canvas.edit']],
    [`请执行 ${JSON.stringify([move])}。`, ['canvas.edit']],
    [{ method: 'canvas.edit', params: { operations: [move] } }, ['canvas.edit']],
    [{ timelineOperations: [{ type: 'x' }] }, ['project.edit']],
    [[{ type: 'split_clip' }], ['project.edit']],
    [{ method: 'scene.edit', params: { operations: [{ type: 'x' }] } }, ['scene.edit']],
    [[{ name: 'Ada', type: 'person' }], []],
    [[], []],
    ['42', []],
  ];
  for (const [reply, calls] of cases) assert.deepEqual(callsIn(reply), calls, JSON.stringify(reply));
  assert.deepEqual(callsIn([move], { ...tools, allowsTools: false }), []);
});
