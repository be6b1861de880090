/*
 * Takes project 'a' through showing, leaving, returning and release on mocked timers, with a
 * recorder as the backend. The presence and the watcher meet through events on one shared target
 * and through the register of residents, so both sides of a release are tried together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isProjectReleased, watchProjectMemory } from './project-memory.ts';
import { createProjectMemoryPresence, type PresenceCall } from './project-memory-presence.ts';

const MINUTE = 60_000;
/**
 * Ticking runs the timers at once, but the promises behind them need turns of their own, and
 * setTimeout is mocked here.
 */
const soon = async () => {
  for (let turn = 0; turn < 30; turn += 1) await Promise.resolve();
};

test('a project stays loaded while it is shown, and is let go only when nobody needs it', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const target = new EventTarget();
  const calls: string[] = [];
  const events: string[] = [];
  const answer = { ok: true, canRelease: true };
  const send = async ({ projectId, active, probe }: PresenceCall) => {
    calls.push(`${projectId} ${probe ? 'probe' : active}`);
    return answer;
  };
  const pass = async (milliseconds: number) => {
    context.mock.timers.tick(milliseconds);
    await soon();
    return calls.splice(0);
  };
  let isNeeded = true;
  const unwatch = watchProjectMemory(
    'a',
    { isNeeded: () => isNeeded },
    () => events.push('activate'),
    () => events.push('release'),
    target,
  );
  const presence = createProjectMemoryPresence(send, { target });

  const leave = presence.follow('a', true);
  assert.deepEqual(await pass(0), ['a true']);
  assert.deepEqual(await pass(30_000), ['a true']);
  leave();
  // Shown and left in one turn: both calls still go out, queued behind the farewell of 'a'.
  presence.follow('b', true)();
  assert.deepEqual(await pass(0), ['a false', 'b true', 'b false'], 'in the order of what happened');

  // Returning after 10 of the 15 minutes cancels the countdown. After the second leaving it starts
  // from zero, so another 14 minutes bring no release and the 15th brings the probe.
  await pass(10 * MINUTE);
  const leaveAgain = presence.follow('a', true);
  await pass(0);
  leaveAgain();
  await pass(14 * MINUTE);
  assert.ok(!events.includes('release'));
  assert.ok((await pass(MINUTE)).includes('a probe'));
  assert.ok(!events.includes('release'), 'somebody still needs it');
  // The backend has agreed all along; only the resident held the release back. The next attempt, a
  // minute later, goes through.
  isNeeded = false;
  assert.ok(isProjectReleased('a'));
  await pass(MINUTE);
  assert.deepEqual(events, ['activate', 'activate', 'release']);
  assert.ok(!(await pass(5 * MINUTE)).includes('a probe'));
  unwatch();
});
