/*
 * Drives the queue with calls that end only by hand, so that requests can arrive while one is
 * running.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createNewestRequests } from './newest-request.ts';

test('of what is asked for while a call runs, only the last is asked, and only its answer counts', async () => {
  const calls: { id: number; end: (fails?: Error) => void }[] = [];
  const settled: unknown[] = [];
  const requests = createNewestRequests(
    ({ id }: { id: number }) =>
      new Promise<string>((resolve, reject) => {
        calls.push({ id, end: (fails) => (fails ? reject(fails) : resolve(`answer ${id}`)) });
      }),
    (_, answer) => settled.push(answer instanceof Error ? answer.message : answer),
  );
  // The first starts at once; the second is replaced by the third before its turn comes.
  for (const id of [1, 2, 3]) requests.ask({ id });
  const endLast = async (fails?: Error) => {
    calls.at(-1)!.end(fails);
    // Lets the waiting promise steps finish, so that the next call has started before anything is
    // compared.
    await new Promise(setImmediate);
  };
  await endLast();
  assert.deepEqual([calls.map(({ id }) => id), settled], [[1, 3], []]);
  await endLast();
  const unwanted = { id: 4 };
  requests.ask(unwanted);
  requests.forget(unwanted);
  await endLast();
  // The loop had run out after the forgotten request, so this one has to start it again. Its
  // failure reaches `settle` as an answer.
  requests.ask({ id: 5 });
  await endLast(new Error('gone'));
  assert.deepEqual(
    [calls.map(({ id }) => id), settled],
    [
      [1, 3, 4, 5],
      ['answer 3', 'gone'],
    ],
  );
});
