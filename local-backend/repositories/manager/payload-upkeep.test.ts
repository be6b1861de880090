/*
 * Runs the upkeep against real project folders in a temporary directory and judges it by which
 * payload files are left on disk. Each test puts files that nothing names into the history folder
 * of `film`, dates them far back, and awaits `run()` directly in place of a timer. Whether
 * `noteCall` comes before a run decides if the project counts as left alone or as being worked on.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createProjectFileLock } from '../projects/project-lock.ts';
import { createPayloadUpkeep } from './payload-upkeep.ts';
import { createProjectAccess } from './project-access.ts';

test('a project folder that can’t be looked at keeps nobody from looking after the others', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-upkeep-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, 'a-closed'));
  // The link names itself, so following it fails with a loop error and not with a plain "not
  // found".
  symlinkSync('project.sqlite', join(root, 'a-closed', 'project.sqlite'));
  const access = createProjectAccess(root);
  t.after(() => access.discard('film'));
  const { payloadFiles } = access.get('film');
  payloadFiles.put({ text: 'long gone' }, 'canvases/history/objects');
  const folder = payloadFiles.folder('canvases/history/objects');
  const [name = ''] = readdirSync(folder);
  utimesSync(join(folder, name), 1, 1);
  t.mock.method(console, 'error', () => {});
  // Without a `noteCall`, `film` is due from the moment the upkeep is created.
  await createPayloadUpkeep(access, createProjectFileLock(root), () => false).run();
  assert.ok(!existsSync(join(folder, name)));
});

test('a project that somebody works on all day gets its turn as well, only later', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-upkeep-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const access = createProjectAccess(root);
  t.after(() => access.discard('film'));
  const { payloadFiles } = access.get('film');
  payloadFiles.put({ text: 'long gone' }, 'canvases/history/objects');
  const folder = payloadFiles.folder('canvases/history/objects');
  const [name = ''] = readdirSync(folder);
  utimesSync(join(folder, name), 1, 1);
  // Must come before the upkeep is created, which reads the clock then as its starting point.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const upkeep = createPayloadUpkeep(access, createProjectFileLock(root), () => false);
  const isThereAfterMinutes = [];
  // The clock stands at 1, 9 and 12 minutes; a called project that was never looked after is due
  // from 10.
  for (const minutes of [1, 8, 3]) {
    t.mock.timers.tick(minutes * 60_000);
    // Needed in every round, as each run empties the set of called projects.
    upkeep.noteCall('film');
    await upkeep.run();
    isThereAfterMinutes.push(existsSync(join(folder, name)));
  }
  assert.deepEqual(isThereAfterMinutes, [true, true, false]);
});

test('a project that has grown by much has its turn at once, also while somebody works on it', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-upkeep-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const access = createProjectAccess(root);
  t.after(() => access.discard('film'));
  const folder = access.get('film').payloadFiles.folder('canvases/history/objects');
  mkdirSync(folder, { recursive: true });
  const upkeep = createPayloadUpkeep(access, createProjectFileLock(root), () => false);
  const left = [];
  for (const name of ['a', 'b', 'c']) {
    const path = join(folder, `${name.repeat(64)}.json`);
    writeFileSync(path, '');
    // Lengthens the empty file to 100 MiB without writing its content.
    truncateSync(path, 100 * 1024 ** 2);
    utimesSync(path, 1, 1);
    upkeep.noteCall('film');
    await upkeep.run();
    left.push(readdirSync(folder).length);
  }
  // 100 and 200 MiB stay below the 256 MiB of growth, 300 exceeds it, and all three files go.
  assert.deepEqual(left, [1, 2, 0]);
});
