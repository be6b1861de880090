/*
 * Runs the refresher on a mocked setTimeout against a store that can be told how often to fail,
 * and counts its loads. Each tick is followed by a real turn of the event loop, so that awaited
 * loads finish before the next one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { createReadModelRefresher } from './read-model-refresher.ts';

test('a burst of changes is read once, and a store that fails twice is asked a third time', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const tick = async (ms: number) => {
    t.mock.timers.tick(ms);
    await turn();
  };
  const shown: number[] = [];
  let loads = 0;
  let failures = 0;
  const refresher = createReadModelRefresher(
    async () => {
      loads += 1;
      if (failures > 0) {
        failures -= 1;
        throw new Error('offline');
      }
      return loads;
    },
    (models) => shown.push(models),
  );
  const errors: unknown[] = [];
  for (let change = 0; change < 10; change += 1) refresher.invalidate((error) => errors.push(error));
  await tick(40);
  assert.deepEqual(shown, [1]);

  failures = 2;
  const settled = refresher.refresh();
  refresher.invalidate(() => {});
  // Loads 2 and 3 fail, and 4 succeeds after pauses of 1000 and 2000 ms; the invalidate during the
  // reading then brings load 5 after 40 ms.
  for (const ms of [0, 1000, 2000, 40]) await tick(ms);
  await settled;
  assert.deepEqual([loads, shown], [5, [1, 4, 5]]);

  failures = 3;
  refresher.invalidate((error) => errors.push(error));
  for (const ms of [40, 1000, 2000]) await tick(ms);
  assert.equal(errors.length, 1);
  refresher.dispose();
  await refresher.refresh();
  assert.equal(loads, 8);
});
