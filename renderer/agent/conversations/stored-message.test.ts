/*
 * Gives the normalizer one message with a very long text and a far larger tool answer, and checks
 * that the text stays whole while the tool answer shrinks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMessageNormalizer, MESSAGE_SCHEMA } from './stored-message.ts';

test('a long answer is kept to its end, and what a tool has answered in short', () => {
  const text = `${'word '.repeat(10_000)}the end`;
  const toolCalls = [{ callId: 'a', resultData: { lines: Array(30).fill('x'.repeat(5000)) } }];
  const message = {
    id: 'a',
    role: 'assistant',
    text,
    createdAt: 1,
    data: { schema: MESSAGE_SCHEMA, toolCalls },
  } as const;
  const normalize = createMessageNormalizer('film');
  const kept = normalize(message);
  assert.equal(kept.text, text);
  // 24 items of 4019 characters come to about 96,500, where 150,000 were given.
  assert.ok(JSON.stringify(kept.data).length < 100_000);
  assert.equal(normalize(kept), kept);
});
