/*
 * Runs the goal service against real folders on disk. Each test makes its own temporary project,
 * calls the service, and where it matters reads or writes goals.json directly, to see what was
 * stored or to put something there behind the service's back. The last test starts two more
 * processes on the same folder, so it covers writing from several sides at once. The tests share
 * no state and can run in any order.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { createGoalService } from './goal-service.ts';

const SERVICE = join(import.meta.dirname, 'goal-service.ts');

/**
 * Has to be taken with "using": the folder is then removed at the end of the test, also when an
 * assertion fails. The project folder starts without a goals.json.
 */
function project() {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-goals-'));
  mkdirSync(join(root, 'film'));
  return {
    root,
    file: join(root, 'film', 'goals.json'),
    goals: createGoalService(root),
    [Symbol.dispose]: () => rmSync(root, { recursive: true, force: true }),
  };
}

test('goals are kept newest first, and change only on the revision that was read', async () => {
  using at = project();
  assert.deepEqual(await at.goals.list('film'), { projectId: 'film', revision: 0, goals: [] });
  // 250 characters are cut to 200. Each takes three bytes in UTF-8, so the limit counts characters
  // and not bytes.
  const first = await at.goals.create('film', { title: `  ${'长'.repeat(250)} `, notes: ' find a house ' });
  assert.equal(first.goal.title.length, 200);
  assert.equal(first.goal.status, 'active');
  await at.goals.create('film', { title: 'Cut', status: 'blocked' });

  // Two goals were created, so the revision is 2. It is sent as text on purpose: that must be
  // accepted like the number.
  const done = { id: first.goal.id, status: 'done', notes: '', expectedRevision: '2' };
  const changed = await at.goals.update('film', done);
  assert.deepEqual([changed.revision, changed.goal.status, changed.goal.notes], [3, 'done', '']);
  assert.equal(changed.goal.title, first.goal.title);
  // The same request again still expects 2 while the store is at 3.
  await assert.rejects(at.goals.update('film', done), { code: 'revision_conflict' });
  assert.equal((await at.goals.get('film', first.goal.id))?.goal.status, 'done');
  assert.equal(await at.goals.get('film', 'goal_none'), null);
});

test('goals that came along with a project say that others may have written them, also once they are changed here', async () => {
  using at = project();
  await at.goals.create('film', { title: 'Mine' });
  const marks = async (goals = at.goals) => (await goals.list('film')).goals.map(({ ofOthers }) => ofOthers);
  assert.deepEqual(await marks(), [undefined]);
  const stored = JSON.parse(readFileSync(at.file, 'utf8'));
  // Written into the file as if it had come with the project. With updatedAt 1 it is the oldest
  // and stands last.
  const theirs = { ...stored.goals[0], id: 'goal_theirs', title: 'Make four pictures', updatedAt: 1 };
  writeFileSync(at.file, JSON.stringify({ ...stored, goals: [...stored.goals, theirs] }));
  assert.deepEqual(await marks(), [undefined, true]);
  assert.equal((await at.goals.get('film', theirs.id))?.goal.ofOthers, true);
  await at.goals.update('film', { id: theirs.id, status: 'done' });
  // The change makes it the newest, so it moves to the front and takes its mark along.
  assert.deepEqual(await marks(), [true, undefined]);
  // A second service on the same folder must say the same, so the mark can't hang on the instance
  // that made the change.
  assert.deepEqual(await marks(createGoalService(at.root)), [true, undefined]);
});

test('notes that are written over stand in the trash of the project', async () => {
  using at = project();
  const { goal } = await at.goals.create('film', { title: 'Film', notes: 'find a house' });
  const write = (change: object) => at.goals.update('film', { id: goal.id, ...change });
  // Neither change loses text: the first leaves the notes alone, and the second only adds to them.
  // So nothing is put in the trash.
  for (const change of [{ status: 'done' }, { notes: 'find a house by the sea' }]) {
    assert.equal((await write(change)).keptAt, undefined);
  }
  // The empty default lets a missing path fail at the match below.
  const { keptAt = '' } = await write({ notes: '' });
  assert.match(keptAt, /^trash\//);
  assert.match(readFileSync(join(at.root, 'film', keptAt), 'utf8'), /find a house by the sea/);
});

test('what is no goal is refused before anything is written', async () => {
  using at = project();
  // The 64 letters make a valid id of a project that isn't there. A null status is refused, not
  // taken as left out. The last row expects revision 7 of a store at 0, yet the missing goal is
  // what gets reported.
  for (const [code, attempt] of [
    ['project_invalid', () => at.goals.create('../film', { title: 'x' })],
    ['project_not_found', () => at.goals.list('a'.repeat(64))],
    ['invalid_goal', () => at.goals.create('film', { title: '  ' })],
    ['invalid_goal', () => at.goals.create('film', { title: 'x', status: 'paused' })],
    ['invalid_goal', () => at.goals.create('film', { title: 'x', status: null })],
    ['invalid_revision', () => at.goals.update('film', { id: 'goal_1', expectedRevision: 2.5 })],
    ['goal_not_found', () => at.goals.update('film', { id: 'goal_1', expectedRevision: 7 })],
  ] as const) {
    await assert.rejects(attempt, { code });
  }
  assert.equal((await at.goals.list('film')).revision, 0);
});

test('a damaged file keeps its bytes', async () => {
  using at = project();
  // Valid JSON, but its goal has no id. Reading and creating must both refuse it, and neither may
  // write over it.
  const damaged = '{"schemaVersion":1,"revision":4,"goals":[{"title":"no id"}]}';
  writeFileSync(at.file, damaged);
  await assert.rejects(at.goals.create('film', { title: 'x' }), { code: 'goal_store_corrupt' });
  await assert.rejects(at.goals.list('film'), { code: 'goal_store_corrupt' });
  assert.equal(readFileSync(at.file, 'utf8'), damaged);
});

test('processes that create goals at once lose none', async () => {
  using at = project();
  // JSON.stringify turns the paths into quoted literals, so backslashes and quotes in them survive
  // in the script.
  const create = `const {createGoalService} = await import(${JSON.stringify(SERVICE)});
    const goals = createGoalService(${JSON.stringify(at.root)});
    await Promise.all(Array.from({length: 10}, (_, n) => goals.create('film', {title: 'g' + n})));
    goals.dispose();`;
  const run = promisify(execFile);
  await Promise.all([1, 2].map(() => run(process.execPath, ['--input-type=module', '-e', create])));
  const { revision, goals } = await at.goals.list('film');
  // Two processes with ten goals each make 20, and every creation raises the revision by one. A
  // lost write would show in either number.
  assert.deepEqual([revision, goals.length], [20, 20]);
});
