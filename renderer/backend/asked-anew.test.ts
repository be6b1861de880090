import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askedAnew } from './asked-anew.ts';

test('an answer that was overtaken takes no newer one’s place, and none comes after the end', async () => {
  const open: ((answer: string) => void)[] = [];
  const taken: string[] = [];
  const answer = async (at: number, text: string) => {
    open[at]!(text);
    await new Promise(setImmediate);
  };
  const question = askedAnew(
    () => new Promise<string>((resolve) => open.push(resolve)),
    (text) => taken.push(text),
  );
  for (let times = 0; times < 4; times += 1) question.ask();
  await answer(0, 'no model');
  await answer(2, 'two models');
  await answer(1, 'one model');
  assert.deepEqual(taken, ['no model', 'two models']);
  question.end();
  await answer(3, 'three models');
  assert.equal(taken.length, 2);
});
