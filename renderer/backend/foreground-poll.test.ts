/*
 * Drives the poll with a mocked setTimeout and counts its questions: the growing rests and
 * visibility first, then waking during a question and the end. `follow` builds the poll, and
 * `pass` moves the time.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createForegroundPoll } from './foreground-poll.ts';

/**
 * setImmediate isn't mocked, so it still fires, after the pending promise callbacks have run.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

function follow(t: TestContext, answer: () => Promise<boolean>, repeat = true) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const page = { isVisible: true, asked: 0 };
  const errors: unknown[] = [];
  const poll = createForegroundPoll(
    () => {
      page.asked += 1;
      return answer();
    },
    { visible: () => page.isVisible, onError: (error) => errors.push(error), repeat },
  );
  const pass = async (seconds: number) => {
    // Second by second, because the next timer is set only once the answer has settled; one large
    // tick would miss it.
    for (let at = 0; at < seconds; at += 1) {
      t.mock.timers.tick(1000);
      await settled();
    }
  };
  return { page, poll, errors, pass };
}

test('without news a page asks four times in half a minute, and not at all while nobody sees it', async (t) => {
  let isNew = false;
  const { page, poll, pass } = follow(t, async () => isNew);
  await pass(5);
  assert.equal(page.asked, 0);
  poll.wake();
  await settled();
  await pass(30);
  // Asked at 0, 4, 12 and 28 seconds: the rests are 4, 8 and 16, and the last doubling stays. The
  // next is due at 44.
  assert.equal(page.asked, 4);
  isNew = true;
  await pass(14);
  assert.equal(page.asked, 5);
  await pass(6);
  assert.equal(page.asked, 8, 'news bring it back to every two seconds');
  page.isVisible = false;
  poll.wake();
  await pass(60);
  assert.equal(page.asked, 8);
  page.isVisible = true;
  poll.wake();
  // No wait is needed: wake asks within the call itself.
  assert.equal(page.asked, 9);
});

test('whoever is woken while it asks asks once more, and after its end no more', async (t) => {
  const answers: PromiseWithResolvers<boolean>[] = [];
  const { page, poll, errors, pass } = follow(
    t,
    () => {
      answers.push(Promise.withResolvers<boolean>());
      return answers.at(-1)!.promise;
    },
    false,
  );
  // The first asks; the other two leave a single flag, hence one more question.
  for (const _ of [1, 2, 3]) poll.wake();
  answers[0]!.reject(new Error('away'));
  await settled();
  assert.deepEqual([page.asked, errors.length], [2, 1]);
  answers[1]!.resolve(true);
  await pass(20);
  assert.equal(page.asked, 2);
  poll.wake();
  poll.dispose();
  // A failure after the end isn't reported, so errors stay at one.
  answers[2]!.reject(new Error('away'));
  await pass(20);
  poll.wake();
  assert.deepEqual([page.asked, errors.length], [3, 1]);
});
