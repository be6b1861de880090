/*
 * Checks in which order and at what moment the queue sends its writes, first on a mocked clock and
 * then on the real one. The later tests cover how a failed write is reported and when
 * settleCanvasSaves refuses to call a canvas saved. The queue tests record what was sent in an
 * array, where a leading minus marks a discarded task.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CanvasSyncTask, createCanvasSyncQueue } from './canvas-sync-queue.ts';
import { settleCanvasSaves } from './settle-canvas-saves.ts';

test('which writes are sent, and when', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const queueAll = (tasks: Record<string, Omit<CanvasSyncTask, 'run'>>) => {
    const sent: string[] = [];
    const queue = createCanvasSyncQueue(undefined, () => Date.now());
    for (const [name, task] of Object.entries(tasks)) {
      void queue.enqueue({ run: async () => sent.push(name), discard: () => sent.push(`-${name}`), ...task });
    }
    return { sent, queue };
  };
  const soon = async () => {
    // The mocked timers move only on tick, so turns of the microtask queue are what lets the drain
    // go on.
    for (let turn = 0; turn < 20; turn += 1) await Promise.resolve();
  };
  const typing = { delayGroup: 'g', delayMs: 500 };
  // b has no delay of its own and inherits the due time of a, 500, so it is still waiting at 499.
  const joined = queueAll({ a: typing, b: { delayGroup: 'g' } });
  await soon();
  context.mock.timers.tick(499);
  await soon();
  assert.deepEqual(joined.sent, ['-a']);
  context.mock.timers.tick(1);
  await soon();
  assert.deepEqual(joined.sent, ['-a', 'b']);

  // A task without a group makes all that wait due at once. In the second case c follows b, not a,
  // so it joins nothing and is still waiting for its own 500 ms.
  const cases: [Record<string, Omit<CanvasSyncTask, 'run'>>, string[]][] = [
    [{ a: typing, b: {} }, ['a', 'b']],
    [{ a: typing, b: {}, c: typing }, ['a', 'b']],
  ];
  for (const [tasks, expected] of cases) {
    const { sent } = queueAll(tasks);
    await soon();
    assert.deepEqual(sent, expected);
  }

  const flushed = queueAll({ a: typing });
  const done = flushed.queue.flush();
  // Arrives during the flush, so its delay is ignored, and done covers it because both share one
  // drain.
  void flushed.queue.enqueue({ run: async () => flushed.sent.push('b'), delayGroup: 'h', delayMs: 500 });
  await done;
  assert.deepEqual(flushed.sent, ['a', 'b']);
});

test('a clock that is set back holds up no write', async (context) => {
  const queue = createCanvasSyncQueue();
  const sent: string[] = [];
  void queue.enqueue({ run: async () => sent.push('typed'), delayGroup: 'typing', delayMs: 5 });
  const { now } = Date;
  context.mock.method(Date, 'now', () => now() - 3_600_000);
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Copied before the flush, which would send a task that was held up and so hide the delay.
  const inTime = [...sent];
  await queue.flush();
  assert.deepEqual(inTime, ['typed']);
});

test('a failed write holds up no other, and is told in the end', async () => {
  const queue = createCanvasSyncQueue();
  const sent: number[] = [];
  void queue.enqueue({ run: () => Promise.reject(new Error('first')) }).catch(() => {});
  void queue.enqueue({ run: async () => sent.push(2) }).catch(() => {});
  // All three calls return the same drain, so the third rejects with the first error although its
  // own write went through.
  await assert.rejects(queue.enqueue({ run: async () => sent.push(3) }), /first/);
  assert.deepEqual(sent, [2, 3]);
  await queue.flush();
});

test('a state that never settles is not called saved', async () => {
  const saves = { wakePending() {}, isCurrent: () => true, isSaved: () => false };
  await assert.rejects(
    settleCanvasSaves({ ...saves, readPending: () => Promise.resolve() }),
    /canvas_writes_unsettled/,
  );
  const pending = Promise.resolve();
  let isSaved = false;
  const persistLatest = async () => {
    isSaved = true;
  };
  await settleCanvasSaves({ ...saves, readPending: () => pending, isSaved: () => isSaved, persistLatest });
  await assert.rejects(
    settleCanvasSaves({ ...saves, readPending: () => pending, isCurrent: () => false }),
    /canvas_was_left/,
  );
});
