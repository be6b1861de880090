/*
 * These tests check that large undo steps can be packed without losing a state. A temporary
 * project is edited through the ordinary patch path, so each edit leaves a whole step in
 * "objects"; packSteps then moves those into "packed" as differences plus two copies of their
 * base. The tests damage, delete or age these files, or kill the packer, and count or replay the
 * steps through the history functions. They mostly reopen the project for this, so that the answer
 * comes from a store opened after the change on disk.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { archivedFiles } from '../archives/archive-writer.ts';
import { canvasHistoryStep, readableCanvasHistory } from '../canvases/canvas-history.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canonicalPatch } from '../writes/transact.ts';
import { removeUnusedPayloads } from './payload-cleanup.ts';
import { packSteps } from './step-packing.ts';
import { addCanvas, canvas, openAgain, openTestProject, textNode } from './test-project.ts';

const DAY = 24 * 60 * 60 * 1000;
/**
 * With leastRoom at 0 a single waiting step is enough to start packing, and isWanted never
 * interrupts it, so a call runs to its end.
 */
const turn = { exclusively: async (work: () => void) => work(), isWanted: () => false, leastRoom: 0 };
/**
 * Each of the 100 random bytes becomes a word numbered 0 to 31, for example ff is 255 and gives
 * "word 31 ". The text differs each time but has a small vocabulary, so it compresses well.
 */
const words = () =>
  randomBytes(100)
    .toString('hex')
    .replaceAll(/../g, (code) => `word ${parseInt(code, 16) % 32} `);
/**
 * 200 texts of at least 700 characters make over 140,000 bytes, well above the 64 KiB below which
 * packSteps leaves a step whole.
 */
const largeNodes = () => Array.from({ length: 200 }, (_, index) => textNode(`n${index}`, { text: words() }));

const shown = (store: ProjectStore): CanvasDocument => requireSnapshot(store).stored.document;
const filesIn = (store: ProjectStore, folder: 'objects' | 'packed') =>
  readdirSync(join(store.projectDirectory, 'canvases/history', folder));

function edit(store: ProjectStore, path: string, value: unknown): void {
  const { revision: expectedRevision } = requireSnapshot(store);
  assert.ok(canonicalPatch(store, { expectedRevision, patch: [{ op: 'replace', path, value }] }).ok);
}

function step(store: ProjectStore, action: 'undo' | 'redo'): CanvasDocument {
  const { revision: expectedRevision } = requireSnapshot(store);
  const answer = canvasHistoryStep(store, { action, expectedRevision });
  assert.ok(answer.ok, JSON.stringify(answer));
  return shown(store);
}

/** Every state that the canvas was in, the first one first. */
function openEdited(context: TestContext, edits: number) {
  const store = openTestProject(context, canvas(...largeNodes()));
  const states = [shown(store)];
  const editOn = (count: number) => {
    for (let time = 0; time < count; time += 1) {
      // The number of states so far picks the node, so the first edit changes node 1 and no node
      // is edited twice. This holds for fewer than 200 edits in total.
      edit(store, `/nodes/${states.length}/data/text`, words());
      states.push(shown(store));
    }
  };
  editOn(edits);
  return { store, states, editOn };
}

test('packed steps take a fraction of the room, and lead to exactly the earlier states, back and forth', async (t) => {
  const { store, states, editOn } = openEdited(t, 30);
  const oldest = join(store.projectDirectory, 'canvases/history/objects', filesIn(store, 'objects')[0]!);
  const { size } = statSync(oldest);
  // Given in seconds, so the packed file must show 1_000_000 milliseconds if packStep carries the
  // time over.
  utimesSync(oldest, 1000, 1000);
  assert.equal(await packSteps(store.projectDirectory, turn), true);
  assert.deepEqual(filesIn(store, 'objects'), []);
  const files = filesIn(store, 'packed').map((name) =>
    statSync(join(store.projectDirectory, 'canvases/history/packed', name)),
  );
  assert.ok(files.reduce((sum, file) => sum + file.size, 0) < 2 * size, 'thirty take less than two did');
  assert.ok(
    files.some(({ mtimeMs }) => mtimeMs === 1_000_000),
    'each tells when it was stored',
  );

  const archived = archivedFiles(store.projectDirectory).map(({ path }) => basename(path));
  assert.deepEqual(
    filesIn(store, 'packed').filter((name) => !archived.includes(name)),
    [],
    'an archive holds them',
  );

  // Else a hundred of a large canvas would fill the memory of whoever looks through all of them.
  const [first] = readableCanvasHistory(store).past;
  assert.deepEqual(first!.document, states[0]);
  // Thirty edits changed nodes 1 to 30, so the other 170 of 200 must be the very same objects as
  // in the current document, not equal copies.
  assert.equal(first!.document.nodes.filter((node, index) => node === shown(store).nodes[index]).length, 170);

  // Some are whole again, as those of an older version are.
  editOn(5);
  const again = openAgain(t, store);
  for (const state of states.slice(0, -1).reverse()) assert.deepEqual(step(again, 'undo'), state);
  // Everything has been undone by now, so this packs steps that stand on the redo side.
  assert.equal(await packSteps(store.projectDirectory, turn), true);
  for (const state of states.slice(1)) assert.deepEqual(step(again, 'redo'), state);
});

test('a damaged file takes one step with it at the most', async (t) => {
  const { store } = openEdited(t, 12);
  await packSteps(store.projectDirectory, turn);
  const stepsLeft = () => readableCanvasHistory(openAgain(t, store)).past.length;
  for (const name of filesIn(store, 'packed')) {
    const path = join(store.projectDirectory, 'canvases/history/packed', name);
    const content = readFileSync(path);
    // Names ending in .1.zst or .2.zst are the two copies of a base. Losing one costs nothing
    // while the other is there; any other file holds the difference of one step, so 11 of 12
    // remain.
    const isOfBase = /\.[12]\.zst$/.test(name);
    writeFileSync(path, content.subarray(0, -9));
    assert.equal(stepsLeft(), isOfBase ? 12 : 11, name);
    rmSync(path);
    assert.equal(stepsLeft(), isOfBase ? 12 : 11, name);
    // Put back before the next file is damaged, so that losses don't add up.
    writeFileSync(path, content);
  }
  assert.equal(stepsLeft(), 12);
});

test('steps that are added later don’t rely on a base that was damaged meanwhile', async (t) => {
  const { store, editOn } = openEdited(t, 5);
  await packSteps(store.projectDirectory, turn);
  const bases = filesIn(store, 'packed').filter((name) => name.endsWith('.1.zst'));
  const remove = (name: string) => rmSync(join(store.projectDirectory, 'canvases/history/packed', name));
  // One copy of each base is gone, so the old steps can still be read, but latestBaseOf must
  // refuse that base for new ones.
  bases.forEach(remove);
  editOn(5);
  await packSteps(store.projectDirectory, turn);
  assert.deepEqual(filesIn(store, 'objects'), []);
  // With the second copies gone too, the five early steps are lost. The five later ones survive
  // only if they were packed against a base of their own.
  for (const base of bases) remove(base.replace('.1.', '.2.'));
  assert.equal(readableCanvasHistory(openAgain(t, store)).past.length, 5);
});

test('killed at any moment of packing, no step is lost, and the next time completes it', async (t) => {
  const { store, states } = openEdited(t, 4);
  const { projectDirectory } = store;
  // Until there is no such call any more.
  for (let last = 1, signal: unknown = 'SIGKILL'; signal === 'SIGKILL'; last += 1) {
    // The child counts its calls that change files and kills itself just before call number
    // "last". Syncing the exports makes the replaced functions reach modules that imported them by
    // name. The project isn't reset between rounds, so each packer starts from what the killed one
    // left.
    const script = `
      import fs from 'node:fs';
      import { syncBuiltinESMExports } from 'node:module';
      import { packSteps } from '${import.meta.resolve('./step-packing.ts')}';
      let calls = 0;
      for (const name of ['mkdirSync', 'openSync', 'writeFileSync', 'renameSync', 'utimesSync', 'rmSync']) {
        const original = fs[name];
        fs[name] = (...args) => {
          if (++calls === ${last}) process.kill(process.pid, 'SIGKILL');
          return original(...args);
        };
      }
      syncBuiltinESMExports();
      const exclusively = async (work) => work();
      await packSteps(${JSON.stringify(projectDirectory)}, { exclusively, isWanted: () => false, leastRoom: 0 });`;
    const packer = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
    // A packer that finishes with fewer calls exits without a signal, and null ends the loop.
    [, signal] = await once(packer, 'exit');
    assert.equal(readableCanvasHistory(openAgain(t, store)).past.length, 4, `call ${last}`);
  }
  assert.deepEqual(filesIn(store, 'objects'), []);
  for (const state of states.slice(0, -1).reverse()) assert.deepEqual(step(store, 'undo'), state);
});

test('what no canvas leads back to goes after a day, and the base of a step that is left stays', async (t) => {
  const { store, editOn } = openEdited(t, 8);
  const scene = addCanvas(store, 'scene');
  edit(scene, '/nodes', largeNodes());
  for (const title of ['a', 'b']) edit(scene, '/title', title);
  await packSteps(store.projectDirectory, turn);
  // Counted before the further edits: 8 and 98 make 106 steps, of which 100 are kept, so six of
  // the packed ones drop out while two still need their base.
  const packed = filesIn(store, 'packed');
  // The copies of the database name a few more steps than the database.
  editOn(98);
  const later = { ...turn, now: () => Date.now() + 2 * DAY };
  assert.equal(await removeUnusedPayloads(store.projectDirectory, later), true);
  const left = filesIn(store, 'packed');
  assert.ok(left.length < packed.length - 2, `${packed.length} were there, ${left.length} are left`);
  for (const [view, steps] of [
    [store, 100],
    [scene, 3],
  ] as const)
    assert.equal(readableCanvasHistory(view).past.length, steps);
});
