/*
 * Checks how competing requests to switch projects are settled, with promises that are resolved by
 * hand in place of saves. Each test thereby fixes the order in which saves end, lets the pending
 * steps run with `settle`, and then looks at the active project and the errors told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createActiveProject, readWorkspaceQuery } from './project-switch.ts';

const PROJECTS = ['A', 'B', 'C'].map((projectId) => ({ projectId }));
const yes = () => true;
/**
 * A timer fires only after the queued promise callbacks have run, so the switch has taken effect
 * or been dropped before the assertion.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

function windowOn(projectId: string) {
  const errors: unknown[] = [];
  const active = createActiveProject(projectId, (error) => errors.push(error));
  return { ...active, errors, now: () => active.state.getState().activeProjectId };
}

test('of several requests that wait for a save, the last one wins', async () => {
  const { selectProject, now } = windowOn('C');
  const [toA, toB] = [Promise.withResolvers(), Promise.withResolvers()];
  selectProject('A', PROJECTS, yes, () => toA.promise);
  selectProject('B', PROJECTS, yes, () => toB.promise);
  // B's save ends first although A was asked for earlier. A holds the older ticket, so its later
  // end changes nothing.
  toB.resolve(null);
  await settle();
  assert.equal(now(), 'B');
  toA.resolve(null);
  await settle();
  assert.equal(now(), 'B');
});

test('staying, or being refused, decides what becomes of a waiting request', async () => {
  const { selectProject, now } = windowOn('C');
  const save = Promise.withResolvers();
  selectProject('A', PROJECTS, yes, () => save.promise);
  // Neither a refusal nor an unlisted project takes a ticket, so the request for A stays the
  // newest.
  selectProject('B', PROJECTS, () => false);
  selectProject('unknown', PROJECTS, yes);
  save.resolve(null);
  await settle();
  assert.equal(now(), 'A');

  const other = Promise.withResolvers();
  selectProject('B', PROJECTS, yes, () => other.promise);
  // Choosing the open project takes a ticket without asking for confirmation, which cancels the
  // waiting move to B.
  selectProject('A', PROJECTS, () => assert.fail('asked to stay where one is'));
  other.resolve(null);
  await settle();
  assert.equal(now(), 'A');
});

test('a save that fails keeps the project and is told, unless the user has gone elsewhere', async () => {
  const { selectProject, setActiveProjectId, now, errors } = windowOn('C');
  const disk = new Error('disk full');
  selectProject('A', PROJECTS, yes, () => Promise.reject(disk));
  await settle();
  assert.deepEqual([now(), errors], ['C', [disk]]);
  const late = Promise.withResolvers();
  selectProject('A', PROJECTS, yes, () => late.promise);
  // Setting the project directly takes no ticket; the changed active id alone silences the late
  // failure.
  setActiveProjectId('B');
  late.reject(disk);
  await settle();
  assert.deepEqual([now(), errors], ['B', [disk]]);
});

test('the address names the first project, if it is one', () => {
  assert.equal(readWorkspaceQuery('?project=film').projectId, 'film');
  assert.equal(readWorkspaceQuery('?project=../x').projectId, '');
  assert.equal(windowOn('').now(), 'default');
});
