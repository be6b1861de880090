/*
 * Checks when a loaded project may leave memory, on a clock that the tests move by hand and a
 * database with only the two tables that are asked for running work. setUp builds a lifecycle
 * around one project 'p' and counts it as active at once; sweepAfter moves the clock and sweeps in
 * one step. The tests then go through idle time, running work, leases, failed saves, silent pages
 * and malformed input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ProjectDatabase } from '../database/engine.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { createProjectMemoryLifecycle, IDLE_MS, PRESENCE_TTL_MS } from './memory-lifecycle.ts';

const MINUTE = 60_000;

function setUp() {
  const db = new ProjectDatabase();
  db.exec('CREATE TABLE generation_tasks (task_id TEXT, state_json TEXT)');
  db.exec('CREATE TABLE agent_runs (request_id TEXT, run_json TEXT)');
  const store = { image: { db, persistenceFailed: false } } as unknown as ProjectStore;
  const stores = new Map([['p', store]]);
  const clock = { time: 1_000_000 };
  const memory = createProjectMemoryLifecycle({
    stores,
    maintenance: new Set(),
    closeStore: () => db.close(),
    now: () => clock.time,
  });
  // Starts the idle clock at 1,000,000; without it the first sweep would only start the clock and
  // release nothing.
  memory.touch('p');
  const sweepAfter = (ms: number) => {
    clock.time += ms;
    return memory.sweep();
  };
  return { db, store, memory, sweepAfter };
}

test('an idle project is released after its time, and not a second before', () => {
  const { memory, sweepAfter } = setUp();
  assert.deepEqual(sweepAfter(IDLE_MS - 1000), []);
  assert.deepEqual(sweepAfter(1000), ['p']);
  assert.deepEqual(memory.snapshot(), { loadedProjects: 0, activeProjects: 0, busyProjects: 0 });
});

test('running work, a lease and a failed save keep a project loaded', () => {
  const { db, store, memory, sweepAfter } = setUp();
  db.run(`INSERT INTO generation_tasks VALUES ('t', '{"status":"running"}')`);
  // Twice the idle time has passed from here on, so each later sweep with 0 ms depends only on the
  // one obstacle set up before it.
  assert.deepEqual(sweepAfter(2 * IDLE_MS), []);
  db.run(`UPDATE generation_tasks SET state_json = '{"status":"completed"}'`);
  db.run(`INSERT INTO agent_runs VALUES ('r', '{"status":"awaiting-approval"}')`);
  assert.deepEqual(sweepAfter(0), []);
  db.run('DELETE FROM agent_runs');
  store.image.persistenceFailed = true;
  assert.deepEqual(sweepAfter(0), []);
  store.image.persistenceFailed = false;
  const finish = memory.begin('p');
  assert.deepEqual(sweepAfter(0), []);
  finish();
  // Ending the lease counts as activity, so the full idle time has to pass again.
  assert.deepEqual(sweepAfter(IDLE_MS), ['p']);
});

test('the idle clock of a silent page starts when its token ran out', () => {
  const { memory, sweepAfter } = setUp();
  memory.setPresence({ projectId: 'p', token: 'one', active: true });
  memory.setPresence({ projectId: 'p', token: 'two', active: true });
  memory.setPresence({ projectId: 'p', token: 'two', active: false });
  const probe = { projectId: 'p', token: 'two', active: false, probe: true };
  assert.deepEqual(memory.setPresence(probe), { ok: true, canRelease: false });
  // Token 'one' ran out at minute 2, so at minute 16 the project has been idle for 14 minutes, one
  // short of the 15.
  assert.deepEqual(sweepAfter(IDLE_MS + MINUTE), []);
  // The probe already answers true because it asks about use, not idle time. It records no
  // activity either, or the next sweep would release nothing.
  assert.deepEqual(memory.setPresence(probe), { ok: true, canRelease: true });
  assert.deepEqual(sweepAfter(PRESENCE_TTL_MS - MINUTE), ['p']);
});

test('a malformed presence is refused', () => {
  const { memory } = setUp();
  const good = { projectId: 'p', token: 'one', active: true };
  for (const bad of [
    { token: 'a.b' },
    { token: 'x'.repeat(101) },
    { active: undefined },
    { projectId: '../p' },
  ]) {
    assert.throws(
      () => memory.setPresence({ ...good, ...bad } as typeof good),
      /^Error: project_presence_invalid$/,
    );
  }
});
