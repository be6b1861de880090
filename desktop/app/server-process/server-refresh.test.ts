/*
 * Checks that a setting changed at any point of a running restart still reaches the server. The
 * faked stop and start each give up a turn, so the test can change the setting between them. The
 * three callers share the restart in flight and then a second one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { RuntimeState } from '../../../local-backend/runtime/runtime-state-store.ts';
import { createAgentBridgeRefreshAuthority } from './server-refresh.ts';

test('a setting that changes while the server starts anew reaches it all the same', async () => {
  let setting = 'first';
  const startedWith: string[] = [];
  const refresh = createAgentBridgeRefreshAuthority({
    leaseCount: () => 0,
    currentManaged: () => true,
    async stopOwned() {
      await turn();
      return { status: 'stopped' } as RuntimeState;
    },
    async start() {
      startedWith.push(setting);
      await turn();
      return { status: 'ready', pid: startedWith.length } as RuntimeState;
    },
  });
  const first = refresh.schedule();
  setting = 'while it stops';
  const second = refresh.schedule();
  // Waits until the first start has read its setting: the next change then comes too late for it
  // and needs a second start, whose pid of 2 all three callers get.
  while (startedWith.length === 0) await turn();
  setting = 'while it starts';
  const outcomes = await Promise.all([first, second, refresh.schedule()]);
  assert.deepEqual(startedWith, ['while it stops', 'while it starts']);
  assert.deepEqual(
    outcomes.map((outcome) => outcome.restarted && outcome.state.pid),
    [2, 2, 2],
  );
  assert.equal(refresh.requested(), false);
});
