/*
 * Feeds providerWords answers of different shapes, some nested, some listed and some with only a
 * code, and compares the words that come out. It then goes through messageFor, to see that a text
 * found in a refusal reaches the message a person reads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../messages/message-for.ts';
import { providerWords } from './provider-words.ts';

test('what a service says of an order that it refuses is told, and its codes are not', () => {
  const cases: [answer: unknown, words: string][] = [
    [
      { status: 'FAILED', failure: 'The text was refused.', failureCode: 'SAFETY.INPUT' },
      'The text was refused.',
    ],
    [{ data: { task_status_msg: '提示词包含敏感内容' } }, '提示词包含敏感内容'],
    [{ error: { code: 'content_policy', message: 'No people, please.' } }, 'No people, please.'],
    [{ error: 'content_policy_violation', id: 'task 7' }, ''],
    [
      { detail: [{ loc: ['a'], msg: 'Field required' }, { msg: 'No such model' }] },
      'Field required; No such model',
    ],
    ['no', ''],
  ];
  for (const [answer, words] of cases) assert.equal(providerWords(answer), words);
  const refused = 'media_provider_http_400:{"error":"The text was refused."}';
  assert.equal(messageFor(refused, 'en'), 'The service refused this: The text was refused.');
  // Where the answer is only a number like 1301, there is no sentence to quote, so the message
  // gives general advice instead.
  assert.match(messageFor('MEDIA_PROVIDER_REJECTED:1301', 'en'), /^The service refused this\. Change/);
});
