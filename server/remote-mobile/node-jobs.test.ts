/*
 * Takes jobs through submit, claim, complete, read and forget, and checks what each call answers
 * as time goes by. Time is a number that the tests move by hand, so none of them sleeps. Deadlines
 * are applied only when a method sweeps, so a moved clock shows its effect at the next call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElapsedClock } from '../../local-backend/processes/elapsed-clock.ts';
import { createRemoteNodeJobs } from './node-jobs.ts';

function queue() {
  let time = 0;
  const told: unknown[] = [];
  const publish = (...event: unknown[]) => told.push(event) as never;
  const jobs = createRemoteNodeJobs({ publish }, () => time);
  const wait = (ms: number) => {
    time += ms;
  };
  return { jobs, told, wait };
}

const COMMAND = { projectId: 'film', canvasId: 'film', nodeId: 'a:1', action: 'generate' };

test('a job is done by one window, and by nobody a second time', () => {
  const { jobs, told, wait } = queue();
  // The extra field must not reach the window: submit picks only the known ones.
  const id = jobs.submit({ ...COMMAND, more: 1 });
  assert.deepEqual(told, [['desktop-remote-node-actions', 'remote.node-action', { requestId: id }]]);
  assert.deepEqual([jobs.pending(), jobs.read(id)], [[id], { status: 'waiting' }]);
  const { command, lease } = jobs.claim(id)!;
  assert.deepEqual(command, COMMAND);
  assert.equal(jobs.claim(id), null);
  // Has no effect on a running job; only settled ones can be forgotten.
  jobs.forget(id);
  assert.equal(jobs.complete(id, 'another', { ok: true }), false);
  assert.equal(jobs.complete(id, lease, { ok: 'yes' }), false);
  assert.deepEqual(jobs.read(id), { status: 'running' });
  assert.equal(jobs.complete(id, lease, { ok: false, error: 'x'.repeat(5000) }), true);
  assert.equal((jobs.read(id) as { error: string }).error.length, 2000);
  assert.equal(jobs.complete(id, lease, { ok: true }), false);
  // The first read after settling cut the deadline to 90 seconds, and a job is dropped at the very
  // moment it is reached.
  wait(90_000);
  assert.equal(jobs.read(id), null);
});

test('what nobody takes up, or nobody answers for, says so', () => {
  const { jobs, wait } = queue();
  const [left, lost] = [jobs.submit(COMMAND), jobs.submit(COMMAND)];
  jobs.claim(lost);
  // Exactly the time a job may wait unclaimed. The claimed one got 45 minutes from its claim.
  wait(20_000);
  assert.deepEqual(
    (jobs.read(left) as { error: string }).error,
    '桌面端尚未接收操作。请确认 Fabrio正在运行。',
  );
  assert.deepEqual(jobs.read(lost), { status: 'running' });
  wait(45 * 60_000);
  assert.deepEqual(
    (jobs.read(lost) as { error: string }).error,
    '桌面端操作状态未知。请先在电脑端核对结果。',
  );
});

test('what a phone has given up is done by nobody later, whatever becomes of the clock', () => {
  let [wall, steady] = [1e12, 0];
  const clock = createElapsedClock(
    () => wall,
    () => steady,
  );
  const jobs = createRemoteNodeJobs({ publish: () => undefined as never }, clock);
  // Either change must count as 20 seconds gone, although in each of them one of the two sources
  // fails to show it.
  const changes = {
    'set back': () => {
      wall -= 3_600_000;
      steady += 20_000;
    },
    'the machine sleeps': () => {
      wall += 20_000;
    },
  };
  for (const [name, change] of Object.entries(changes)) {
    const id = jobs.submit(COMMAND);
    change();
    assert.deepEqual([jobs.pending(), jobs.claim(id)], [[], null], name);
  }
});

test('what a phone hasn’t heard yet waits while it lies in a pocket, and is in nobody’s way', () => {
  const { jobs, wait } = queue();
  const made = () => {
    const id = jobs.submit(COMMAND);
    jobs.complete(id, jobs.claim(id)!.lease, { ok: true, value: 'a sound that was paid for' });
    return id;
  };
  const id = made();
  // Below the 45 minutes for an unheard result; the read that follows shortens what is left to 90
  // seconds.
  wait(30 * 60_000);
  assert.deepEqual(jobs.read(id), { status: 'succeeded', value: 'a sound that was paid for' });
  wait(90_000);
  assert.equal(jobs.read(id), null);
  // From 24 records on, each submit drops the oldest settled job, so the first 6 of 30 are gone.
  const all = Array.from({ length: 30 }, made);
  assert.deepEqual([jobs.read(all[0]!), jobs.read(all.at(-1)!)?.status], [null, 'succeeded']);
});

test('a phone can neither flood the desktop nor ask for what it does not know', () => {
  const { jobs } = queue();
  for (let count = 0; count < 6; count += 1) jobs.submit(COMMAND);
  assert.throws(() => jobs.submit(COMMAND), /remote_actions_busy/);
  for (const odd of [
    null,
    [],
    { ...COMMAND, action: 'shell' },
    { ...COMMAND, payload: [] },
    { ...COMMAND, projectId: '../film' },
    { ...COMMAND, nodeId: 'x'.repeat(200) },
  ]) {
    // Six jobs still wait, yet the error isn't remote_actions_busy: the body is checked before the
    // count.
    assert.throws(() => jobs.submit(odd), /invalid_remote_node_action/, JSON.stringify(odd));
  }
});
