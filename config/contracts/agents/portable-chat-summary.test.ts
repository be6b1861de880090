import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  hydratePortableConversations,
  summarizePortableConversations,
  validatePortableConversations,
} from './portable-chat-summary.ts';

const user = (id: string, text: string, more = {}) => ({ id, role: 'user', text, createdAt: 1, ...more });
const reply = (id: string, more = {}) => ({ id, role: 'assistant', text: 'secret', createdAt: 2, ...more });

const conversation = {
  id: 'c',
  title: 'Plans',
  createdAt: 1,
  updatedAt: 5,
  messages: [
    user('a b', 'first', { requestId: 'r1', annotations: [{ quote: 'q', note: 'n' }, {}] }),
    reply('m1', { requestId: 'r1', status: 'completed' }),
    reply('m2', { requestId: 'r1', status: 'failed', parentId: 'm1' }),
    user('u2', 'second'),
    user('u3', 'third'),
    reply('m3', {
      kind: 'question',
      status: 'waiting-question',
      data: { questionHistory: [{ callId: 'x', answer: 'yes' }, { answer: '' }] },
    }),
  ],
  queue: [{ id: 'u2', text: 'later', order: 1, createdAt: 9, status: 'failed' }],
};

test('a chat is kept as what the user said, and how each request ended', () => {
  const [summary] = summarizePortableConversations([conversation]);
  assert.deepEqual(
    summary?.inputs.map(({ id, text, source, result }) => [id, text, source, result.id, result.status]),
    [
      ['message_0', 'first', 'message', 'result_0', 'completed'],
      ['annotation_0_0', '引用：q\n补充：n', 'message', 'result_0', 'completed'],
      ['u2', 'second', 'message', 'result_1', 'incomplete'],
      ['u3', 'third', 'message', 'result_2', 'incomplete'],
      ['question_answer_5_0', 'yes', 'question-answer', 'result_2', 'incomplete'],
      ['portable_input_5', 'later', 'queued', 'queued_result_0', 'unsent'],
    ],
  );
  assert.doesNotMatch(JSON.stringify(summary), /secret/);
  const hydrated = hydratePortableConversations([summary], { projectId: 'film', now: 10 });
  assert.deepEqual(summarizePortableConversations(hydrated), [{ ...summary, updatedAt: 10 }]);
});

test('a letter that was pasted into a chat is still taken for one when its project is brought back', () => {
  const letter = 'Sum this up:\nDear Ada,\nplease make four posters of the sea';
  const messages = [user('u1', letter, { ofOthers: true }), user('u2', 'thank you')];
  const summaries = summarizePortableConversations([{ ...conversation, messages, queue: [] }]);
  const [brought] = hydratePortableConversations(summaries, { projectId: 'film' });
  const said = (brought!.messages as { role: string; ofOthers?: true }[]).filter(
    ({ role }) => role === 'user',
  );
  assert.deepEqual(
    said.map(({ ofOthers }) => ofOthers),
    [true, undefined],
  );
});

test('a summary with anything else in it is refused', () => {
  const [summary] = summarizePortableConversations([conversation]);
  const [input] = summary!.inputs;
  const refused: [reason: string, summaries: unknown][] = [
    ['conversations', Array(101).fill(summary)],
    ['duplicate_conversation', [summary, summary]],
    ['input_fields', [{ ...summary, inputs: [{ ...input, token: 1 }] }]],
    ['queued_result', [{ ...summary, inputs: [{ ...input, source: 'queued' }] }]],
    ['result_status', [{ ...summary, inputs: [{ ...input, result: { ...input!.result, label: 'x' } }] }]],
  ];
  for (const [reason, summaries] of refused) {
    assert.throws(
      () => validatePortableConversations(summaries),
      new Error(`PORTABLE_CHAT_SUMMARY_INVALID:${reason}`),
    );
  }
  assert.throws(() => summarizePortableConversations([{}]), /:conversation$/);
});
