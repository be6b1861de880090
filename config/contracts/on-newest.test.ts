/*
 * Drives onNewest with scripted reads and writes, to pin down when a write is made again and when
 * its result stands. One test feeds it conflicts and other refusals, both answered and thrown, one
 * measures how long it keeps trying, and one calls it off halfway. Each test counts reads or
 * writes, since the outcome alone would not show a try too many. The waits between tries run in
 * real time, also where the date is mocked.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { failure } from './failure.ts';
import { onNewest } from './on-newest.ts';

/**
 * A refusal in the form of an answer. The tests below compare with this very object, so it also
 * shows that onNewest hands an answer on unchanged.
 */
const CONFLICT = { ok: false, error: 'revision_conflict' };

// The three answers cover a conflict that is returned, a conflict that is thrown, and a refusal of
// another kind, which ends the loop.
test('an overtaken write is made again on what is there now, any other refusal stands', async () => {
  let revision = 0;
  const answers = [CONFLICT, failure('revision_conflict'), { ok: false, error: 'asset_not_found' }];
  const seen: number[] = [];
  const answer = await onNewest(
    () => ++revision,
    async (newest) => {
      // Each try must get a fresh read: 1, 2, 3. A value kept from the first read would give 1, 1,
      // 1.
      seen.push(newest);
      const next = answers.shift();
      if (next instanceof Error) throw next;
      return next;
    },
  );
  assert.deepEqual([answer, seen], [{ ok: false, error: 'asset_not_found' }, [1, 2, 3]]);
  // A thrown refusal that is no conflict comes out at once. The read accepts only revision 4, so a
  // second read would fail with an assertion error instead of `gone`.
  const gone = failure('canvas_node_not_found');
  await assert.rejects(
    onNewest(
      () => assert.equal(++revision, 4),
      () => Promise.reject(gone),
    ),
    gone,
  );
});

test('who is never let through gives up with the last conflict, not before its patience has run out', async () => {
  // Only the date is mocked, so the deadline moves by the ticks in `write` alone, while the short
  // pauses still pass through the real setTimeout.
  mock.timers.enable({ apis: ['Date'] });
  try {
    let tries = 0;
    const write = (seconds: number) => async () => {
      tries += 1;
      mock.timers.tick(seconds * 1000);
      return CONFLICT;
    };
    assert.equal(await onNewest(() => {}, write(2)), CONFLICT);
    // At 2 seconds a try, the eighth ends at 16 seconds, within the 20 of patience. The tenth ends
    // at 20 and is the last.
    assert.equal(tries, 10);
    tries = 0;
    assert.equal(await onNewest(() => {}, write(60)), CONFLICT);
    // At 60 seconds a try, the patience is gone after the first, yet all eight tries are still
    // made.
    assert.equal(tries, 8);
  } finally {
    mock.timers.reset();
  }
});

test('nothing is written any more once it is called off', async () => {
  const calledOff = new AbortController();
  const reason = failure('called_off');
  let tries = 0;
  const write = async () => {
    tries += 1;
    // The signal fires while the write is under way. Its conflict is still taken in and the pause
    // waited out; then the check before the next read throws the reason, so `tries` stays at 1.
    calledOff.abort(reason);
    return CONFLICT;
  };
  await assert.rejects(
    onNewest(() => {}, write, calledOff.signal),
    reason,
  );
  assert.equal(tries, 1);
});
