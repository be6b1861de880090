/*
 * Pins how a reply to several questions is cut at the lines that repeat them, and that the whole
 * text stands for each answer when it can't be cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ControllerQuestion } from '../controller/questions.ts';
import { answeredChain } from './question-chain.ts';

test('each question is shown with its own answer, however it was asked', () => {
  const answers = (questions: readonly string[], text: string) =>
    answeredChain(
      questions.map((question) => ({ question }) as ControllerQuestion),
      text,
    ).history?.map(({ answer }) => answer);
  const long = 'Which light?\nIt decides the mood.';
  assert.deepEqual(answers(['How long?', long, 'Sound?'], `How long?: 5 s\n${long}: dawn\nSound?: `), [
    '5 s',
    'dawn',
    '',
  ]);
  // The search for the second question starts past the first hit, so equal questions don't both
  // end up with 'one'.
  assert.deepEqual(answers(['Why?', 'Why?'], 'Why?: one\nWhy?: two'), ['one', 'two']);
  assert.deepEqual(answers(['How long?'], 'How long?: I do not know'), ['How long?: I do not know']);
  assert.deepEqual(answers(['How long?', 'Sound?'], 'As you like'), ['As you like', 'As you like']);
});
