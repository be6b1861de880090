/*
 * Builds projects through a manager, closes it, copies the whole projects folder to a temporary
 * one and opens that with a second manager. The first two tests run the relocator on the copy in
 * between and delete the old root before reopening, so that a path still naming the old place
 * fails its check. The third leaves out the relocator, so there opening alone has to bring the
 * paths over.
 */
import assert from 'node:assert/strict';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { canvas, textNode } from '../database/test-project.ts';
import { makeFilm, openTestManager } from '../manager/test-film.ts';
import { prepareProjectStorageRelocator } from './storage-relocation.ts';

test('a projects folder that moves takes every stored path along, also when it was interrupted', async (t) => {
  const { root, manager } = openTestManager(t);
  for (const id of ['a', 'b']) await makeFilm(manager, root, id);
  // Beside the projects folder, and on another disk: neither moves.
  const outside = { beside: `${root}2/x.png`, elsewhere: '/elsewhere/x.png' };
  // The first path begins with the text of `root` without lying inside it: replacing a bare prefix
  // would turn it into `${next}2/x.png`.
  await manager.createProject('plain', canvas(textNode('n', { ...outside, notes: root })));
  manager.close();
  const next = mkdtempSync(join(tmpdir(), 'fabrio-moved-'));
  t.after(() => rmSync(next, { recursive: true, force: true }));
  cpSync(root, next, { recursive: true });
  const deleted = '0'.repeat(36);
  mkdirSync(join(next, '_deleted'));
  cpSync(join(root, 'a'), join(next, '_deleted', deleted), { recursive: true });
  // The receipt gets this folder relocated at all, and its `projectId` sets the source path, here
  // `gone` under the old root.
  writeFileSync(
    join(next, '_deleted', deleted, '.deleted-project.json'),
    JSON.stringify({ format: 'fabrio-deleted-project', version: 1, deletionId: deleted, projectId: 'gone' }),
  );
  // Of the copies that stand by for a damaged database, one is damaged itself.
  const [copy] = readdirSync(join(next, 'a', '.recovery'));
  // The database itself is handled last, and its result alone decides here: since it can be
  // rewritten, the failure of this copy is dropped and "a" is not reported.
  writeFileSync(join(next, 'a', '.recovery', copy!), 'garbage');

  const relocate = prepareProjectStorageRelocator();
  // The deleted one is a copy of "a", whose id differs; nobody misses it.
  assert.deepEqual(relocate(next, root, next), []);
  // The second run meets paths that already name `next` and must leave them alone.
  assert.deepEqual(relocate(next, root, next), []);
  rmSync(root, { recursive: true });

  const { manager: later } = openTestManager(t, next);
  for (const id of ['a', 'b']) {
    const canvasId = `${id}-scene`;
    // Six openings and five undos: step 0 checks the current canvas, each later step the state
    // after one more undo. Moving only notes in the undo entries where they were written, so their
    // paths are rewritten as these steps are read.
    for (let step = 0; step <= 5; step += 1) {
      const { document, revision: expectedRevision } = await later.openProject(id, { canvasId });
      const sea = document.nodes.find((node) => node.id === 'sea')!;
      assert.ok(existsSync(String(sea.data.artifactPath)), String(sea.data.artifactPath));
      if (step < 5) await later.canvasHistoryStep(id, { action: 'undo', expectedRevision, canvasId });
    }
  }
  const { document } = await later.openProject('plain');
  // Laying `outside` over the node's own data lets only those two paths make a difference.
  assert.deepEqual({ ...document.nodes[0]?.data }, { ...document.nodes[0]?.data, ...outside });
});

test('a damaged project keeps no other one from moving: it comes back from its copy, or is named', async (t) => {
  const { root, manager } = openTestManager(t);
  for (const id of ['copied', 'lost', 'sound']) await makeFilm(manager, root, id);
  // A title unlike the id shows which of the two is reported; it has to be found without a
  // readable database.
  await manager.updateProjectMetadata('lost', {
    displayName: '夜景',
    expectedRevision: (await manager.openProject('lost')).revision,
  });
  manager.close();
  const next = mkdtempSync(join(tmpdir(), 'fabrio-moved-'));
  t.after(() => rmSync(next, { recursive: true, force: true }));
  cpSync(root, next, { recursive: true });
  for (const id of ['copied', 'lost']) writeFileSync(join(next, id, 'project.sqlite'), 'garbage');
  // Without copies no image of "lost" can be rewritten, which makes its relocation throw; "copied"
  // still has some and goes unreported.
  rmSync(join(next, 'lost', '.recovery'), { recursive: true });
  assert.deepEqual(prepareProjectStorageRelocator()(next, root, next), ['夜景']);
  rmSync(root, { recursive: true });
  const { manager: later } = openTestManager(t, next);
  for (const id of ['copied', 'sound']) {
    const { document, restored } = await later.openProject(id, { canvasId: `${id}-scene` });
    const path = String(document.nodes.find((node) => node.id === 'sea')!.data.artifactPath);
    assert.ok(path.startsWith(next) && existsSync(path), path);
    assert.equal(restored, undefined);
  }
  // An image is replaced only after its rewritten form was verified, so the damaged bytes stay as
  // they were.
  assert.equal(readFileSync(join(next, 'lost', 'project.sqlite'), 'utf8'), 'garbage');
});

test('a projects folder that was copied by hand shows its pictures, at every step of undo', async (t) => {
  const { root, manager } = openTestManager(t);
  await makeFilm(manager, root, 'a');
  manager.close();
  const next = mkdtempSync(join(tmpdir(), 'fabrio-copied-'));
  t.after(() => rmSync(next, { recursive: true, force: true }));
  cpSync(root, next, { recursive: true });
  const { manager: later } = openTestManager(t, next);
  const canvasId = 'a-scene';
  for (let step = 0; step <= 5; step += 1) {
    const { document, revision: expectedRevision } = await later.openProject('a', { canvasId });
    const path = String(document.nodes.find((node) => node.id === 'sea')!.data.artifactPath);
    // The old root still exists here, so existence alone would also accept a path that was never
    // rewritten.
    assert.ok(path.startsWith(next) && existsSync(path), path);
    if (step < 5) await later.canvasHistoryStep('a', { action: 'undo', expectedRevision, canvasId });
  }
});
