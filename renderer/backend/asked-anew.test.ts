/*
 * Holds back the answers of askAnew and releases them out of order, to see which ones are taken.
 * Each question leaves its resolver in open, so the index says which question is answered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askAnew } from './asked-anew.ts';

test('an answer that was overtaken takes no newer one’s place, and none comes after the end', async () => {
  const open: ((answer: string) => void)[] = [];
  const taken: string[] = [];
  const answer = async (at: number, text: string) => {
    open[at]!(text);
    // Lets the promise callbacks run before anything is asserted.
    await new Promise(setImmediate);
  };
  const page = new EventTarget();
  const end = askAnew(
    {
      event: 'changed',
      ask: () => new Promise<string>((resolve) => open.push(resolve)),
      take: (text) => taken.push(text),
    },
    page,
  );
  for (let times = 0; times < 3; times += 1) page.dispatchEvent(new Event('changed'));
  await answer(0, 'no model');
  await answer(2, 'two models');
  await answer(1, 'one model');
  // Answer 0 counts although newer questions are open; answer 1 comes after answer 2 and is
  // dropped.
  assert.deepEqual(taken, ['no model', 'two models']);
  end();
  await answer(3, 'three models');
  assert.equal(taken.length, 2);
});
