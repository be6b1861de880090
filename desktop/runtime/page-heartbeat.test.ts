/*
 * Drives the heartbeat with a mocked clock and a fake session whose probes stay pending until the
 * test answers, counting reports and recording commands.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserSession } from './browser-pipe.ts';
import { createPageHeartbeat } from './page-heartbeat.ts';

test('a stuck page is reported once, and only its script is ended', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const sent: string[] = [];
  let answer = () => {};
  let reports = 0;
  const send = (method: string) => {
    sent.push(method);
    return new Promise<void>((resolve) => {
      answer = resolve;
      if (method !== 'Runtime.evaluate') resolve();
    });
  };
  const heartbeat = createPageHeartbeat(
    { send: send as BrowserSession['send'] },
    { canAnswer: () => true, isGone: () => false, unresponsive: () => reports++ },
  );
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      mock.timers.tick(1000);
      // Not mocked: lets the watch loop's promises settle, so its next timer exists before the
      // next tick.
      await new Promise(setImmediate);
    }
  };
  heartbeat.start();
  await pass(11);
  await heartbeat.endStuckScript();
  answer();
  await pass(39);
  assert.deepEqual([reports, sent], [0, ['Runtime.evaluate', 'Runtime.evaluate']]);

  // The second probe left at 22 s, so its 30 s run out at 52 s; still unanswered, it holds the
  // loop, and no second report can follow.
  await pass(60);
  assert.equal(reports, 1);
  await heartbeat.endStuckScript();
  assert.deepEqual(sent.slice(2), ['Runtime.terminateExecution']);
});
