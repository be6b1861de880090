/*
 * Runs the cleanup against real projects on disk, edited until many canvas files have no name in
 * the database any more, and checks which files are left. Time never has to pass: a test hands in
 * a clock that runs ahead, while the files keep the times at which they were written. Files are
 * compared by name, room is measured per inode, and a last look through the database and its
 * recovery copies proves that all they refer to can still be read.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, readdirSync, readFileSync, renameSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { canvasSnapshotLifecycle } from '../canvases/canvas-lifecycle.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canonicalPatch } from '../writes/transact.ts';
import { ProjectDatabase } from './engine.ts';
import { removeUnusedPayloads } from './payload-cleanup.ts';
import { addCanvas, openAgain, openTestProject } from './test-project.ts';

const DAY = 24 * 60 * 60 * 1000;
/**
 * Stands in for the project's lock and runs the work at once. Being async, it turns an error of
 * the work into a rejection, which the cleanup awaits.
 */
const exclusively = async (work: () => void) => work();

/**
 * The revision is read anew for each edit, because a patch has to name the one it builds on.
 * Counting starts at 0 in each call, so a second call repeats the titles of the first. Each title
 * has a little over 20,000 characters, which makes the size of a canvas file predictable for the
 * limits below.
 */
function edit(store: ProjectStore, times: number): void {
  for (let time = 0; time < times; time += 1) {
    const patch = [{ op: 'replace' as const, path: '/title', value: `${time} ${'x'.repeat(20_000)}` }];
    assert.ok(canonicalPatch(store, { expectedRevision: readSnapshot(store)!.revision, patch }).ok);
  }
}

function payloadsOf({ projectDirectory }: ProjectStore): string[] {
  const names = readdirSync(projectDirectory, { encoding: 'utf8', recursive: true });
  // Packed steps and temporary files end otherwise and are not counted.
  return names.filter((name) => /[0-9a-f]{64}\.json$/.test(name));
}

/** Of the canvases. A file with two names counts once. */
function bytesOf(store: ProjectStore): number {
  const names = payloadsOf(store).filter((name) => name.startsWith('canvases'));
  const files = names.map((name) => statSync(join(store.projectDirectory, name)));
  // Keyed by inode, a checkpoint and an undo step that are links to one file add its size once.
  return [...new Map(files.map(({ ino, size }) => [ino, size])).values()].reduce(
    (sum, size) => sum + size,
    0,
  );
}

/** Whether everything that an image of the project refers to can be read. */
function assertWhole(store: ProjectStore): void {
  const copies = readdirSync(join(store.projectDirectory, '.recovery')).filter((name) =>
    name.endsWith('.sqlite'),
  );
  for (const file of [
    store.databasePath,
    ...copies.map((name) => join(store.projectDirectory, '.recovery', name)),
  ]) {
    const db = new ProjectDatabase(readFileSync(file));
    // The last part yields one row for each step of undo, as the JSON text of its reference.
    const references = db.all<{ text: string }>(
      `SELECT document_json AS text FROM canvas_snapshots UNION ALL SELECT payload_json FROM ledger
       UNION ALL SELECT step.value FROM canvas_snapshots, json_each(past_json) AS step`,
    );
    // No assertion is needed: reading throws when a file is gone or its digest differs.
    for (const { text } of references) store.payloadFiles.readText(text);
    db.close();
  }
}

function openEdited(t: TestContext, edits: number): ProjectStore {
  const store = openTestProject(t);
  edit(store, edits);
  return store;
}

test('after a day a project keeps its steps of undo and its copies, and nothing more', async (t) => {
  const store = openEdited(t, 110);
  const scene = addCanvas(store, 'scene');
  edit(scene, 3);
  const { revision } = readSnapshot(store)!;
  canvasSnapshotLifecycle(store, { action: 'remove', canvasId: 'scene', expectedRevision: revision });
  const turn = { exclusively, isWanted: () => false };
  const before = payloadsOf(store);
  // True also when there was nothing to do: no file is a day old and all of them together stay
  // below the default room, so no image is even opened.
  assert.equal(await removeUnusedPayloads(store.projectDirectory, turn), true);
  assert.deepEqual(payloadsOf(store), before, 'nothing is removed on the same day');

  // One file was written again just now, as an undo does.
  const names = before.filter((name) => name.includes('checkpoints'));
  const fresh = names.at(-1)!;
  // With this clock the limit of age lies a minute after the present, so whatever the test has
  // just written counts as old.
  const later = { ...turn, now: () => Date.now() + DAY + 60_000 };
  // In seconds, as utimesSync takes them. An hour ahead is later than that limit of one minute
  // ahead, so this file stays whether or not anything names it.
  const future = Date.now() / 1000 + 3600;
  utimesSync(join(store.projectDirectory, fresh), future, future);
  assert.equal(await removeUnusedPayloads(store.projectDirectory, later), true);
  assert.ok(payloadsOf(store).includes(fresh));
  // A hundred steps, the canvas of the latest images, the deleted canvas with its steps.
  assert.ok(bytesOf(store) < 109 * 20_500, `${bytesOf(store)} bytes`);
  assertWhole(store);
  const removed = store.image.db.get<{ text: string }>(
    "SELECT payload_json AS text FROM ledger WHERE action = 'canvas.remove'",
  );
  const { retiredSnapshot } = store.payloadFiles.read(removed!.text) as { retiredSnapshot: string[] };
  assert.match(store.payloadFiles.readText(retiredSnapshot[0]!), /"2 xxx/);
});

test('after many edits of one day, what nothing names takes no more room than the canvas and its steps of undo', async (t) => {
  const store = openEdited(t, 250);
  // Without a least room, the unnamed files are measured against the named canvases alone. In the
  // first run they are still protected by being less than a minute old.
  const turn = { exclusively, isWanted: () => false, leastRoom: 0 };
  const before = payloadsOf(store);
  assert.equal(await removeUnusedPayloads(store.projectDirectory, turn), true);
  assert.deepEqual(payloadsOf(store), before, 'what was just written stays');

  // Fifteen minutes are past that minute but far from a day, so only what exceeds the room may go,
  // the oldest first.
  const soon = { ...turn, now: () => Date.now() + 15 * 60_000 };
  assert.equal(await removeUnusedPayloads(store.projectDirectory, soon), true);
  const left = bytesOf(store) / 20_100;
  // About a hundred canvases are named and the unnamed ones may fill as much again, hence some 200
  // of the 250.
  assert.ok(left > 195 && left < 210, `${left} canvases`);
  assertWhole(store);
});

test('whoever works on the project goes first, and what is named again stays', async (t) => {
  const store = openEdited(t, 10);
  const now = () => Date.now() + DAY + 60_000;
  const before = payloadsOf(store);
  assert.equal(
    await removeUnusedPayloads(store.projectDirectory, { exclusively, isWanted: () => true, now }),
    false,
  );
  // The edit comes after the list of unused files was made and before the removal. It changes the
  // signature of the database, so the work finds another basis and removes nothing.
  const afterAnEdit = async (work: () => void) => {
    edit(openAgain(t, store), 1);
    work();
  };
  const outcome = await removeUnusedPayloads(store.projectDirectory, {
    exclusively: afterAnEdit,
    isWanted: () => false,
    now,
  });
  assert.equal(outcome, false);
  // Only the earlier files are looked for, since the edit may have added new ones.
  assert.deepEqual(
    before.filter((name) => !payloadsOf(store).includes(name)),
    [],
  );
});

test('a canvas whose files were away for a while is not cleaned up once they are back', async (t) => {
  const store = openEdited(t, 3);
  t.mock.method(console, 'error', () => {});
  const [folder, away] = ['canvases', 'away'].map((name) => join(store.projectDirectory, name));
  renameSync(folder!, away!);
  assert.deepEqual(readSnapshot(openAgain(t, store))?.document.nodes, []);
  cpSync(away!, folder!, { recursive: true });
  // By now no copy of the database names the lost state any more.
  edit(store, 3);
  // The copied files count as old too, so only the ledger's entry for the restored canvas can keep
  // them.
  const later = { exclusively, isWanted: () => false, now: () => Date.now() + 2 * DAY };
  assert.equal(await removeUnusedPayloads(store.projectDirectory, later), true);
  const restored = store.image.db.get<{ text: string }>(
    "SELECT payload_json AS text FROM ledger WHERE action = 'canvas.restore'",
  );
  const { retiredSnapshot } = store.payloadFiles.read(restored!.text) as { retiredSnapshot: string[] };
  const [document, past] = retiredSnapshot;
  // The steps are parsed along with their list, but readText takes the text of a column, so each
  // is turned back into JSON.
  for (const text of [document!, ...JSON.parse(past!).map((step: unknown) => JSON.stringify(step))])
    assert.ok(store.payloadFiles.readText(text));
});

test('killed in the middle of cleaning, a project is whole, and the next time completes it', async (t) => {
  const store = openEdited(t, 40);
  // The child kills itself after its first batch, which holds at most 20 files. Code passed by -e
  // has no folder of its own, so the import is resolved here.
  const script = `
    import { removeUnusedPayloads } from '${import.meta.resolve('./payload-cleanup.ts')}';
    await removeUnusedPayloads(${JSON.stringify(store.projectDirectory)}, {
      isWanted: () => false,
      now: () => Date.now() + ${2 * DAY},
      async exclusively(work) {
        work();
        process.kill(process.pid, 'SIGKILL');
      },
    });`;
  const before = payloadsOf(store).length;
  const cleaner = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  // A process ended by a signal has no exit code, hence the null.
  assert.deepEqual(await once(cleaner, 'exit'), [null, 'SIGKILL']);
  const between = payloadsOf(store).length;
  assert.ok(between < before);
  assertWhole(store);
  const later = { exclusively, isWanted: () => false, now: () => Date.now() + 2 * DAY };
  assert.equal(await removeUnusedPayloads(store.projectDirectory, later), true);
  // Holds only if more than one batch was unused, so that the kill left something to remove.
  assert.ok(payloadsOf(store).length < between);
  assertWhole(store);
});
