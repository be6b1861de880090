/*
 * Runs the project store on a disk of its own that can lose power, fill up or stop taking writes.
 * `cut()` answers with another root, which a fresh manager opens, so nothing the first manager
 * holds in memory can hide a missing write. The first manager meanwhile goes on working on the
 * original disk, and one test can cut several times. Where no disk can be mounted, the tests are
 * skipped.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { mountDisk } from '../../files/test-disk.ts';
import { attachProjectCanvasStore } from '../canvases/canvas-collection.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { createProjectStoreManager } from './manager.ts';
import { makeFilm } from './test-film.ts';

/**
 * Each call makes a separate manager, even for a root that already has one, and closes it when the
 * test ends.
 */
function open(t: TestContext, root: string) {
  const manager = createProjectStoreManager(root);
  t.after(() => manager.close());
  return attachProjectCanvasStore(root, manager);
}

test('what was answered is there after a power cut', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const manager = open(t, disk.root);
  await manager.createProject('film', canvas(textNode('a')));
  await manager.createProject('gone', canvas());
  // The cut follows directly on the answers, with no flush or close between them, so an answer has
  // to mean that the data is on the disk.
  const created = open(t, disk.cut());
  assert.deepEqual((await created.openProject('film')).document.nodes[0]?.id, 'a');

  await manager.createCanvas('film', { canvasId: 'scene' });
  await manager.renameCanvas('film', { canvasId: 'scene', displayName: '终稿' });
  const { canvases } = await open(t, disk.cut()).listCanvases('film');
  // The first name belongs to the canvas the project was created with. The second shows that both
  // the creation of `scene` and its renaming survived.
  assert.deepEqual(
    canvases.map(({ displayName }) => displayName),
    ['画布1', '终稿'],
  );

  await manager.deleteProject('gone');
  const root = disk.cut();
  // A deletion has to last as well: the id must not open, and its folder must not reappear in the
  // root.
  await assert.rejects(open(t, root).openProject('gone'), /^Error: project_not_found$/);
  assert.equal(readdirSync(root).includes('gone'), false);
});

test('a project that arrived, or went elsewhere, is whole after a power cut', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const manager = open(t, disk.root);
  const { projectId, scene } = await makeFilm(manager, disk.root);
  const { content } = await manager.exportProjectFile(projectId, {});
  // Opens every canvas of a project on the cut disk, wants at least one node in each, and reads
  // the files its nodes point to.
  const whole = async (root: string, id: string, canvases: number) => {
    const later = open(t, root);
    const list = await later.listCanvases(id);
    assert.equal(list.canvases.length, canvases);
    for (const { canvasId } of list.canvases) {
      const { document } = await later.openProject(id, { canvasId });
      assert.ok(document.nodes.length > 0, canvasId);
      for (const { data } of document.nodes) {
        // A path may still name the original disk, where the file surely exists. Putting the new
        // root in its place makes the check read the copy that went through the cut. An empty file
        // fails too, as its length is 0.
        if (data.artifactPath)
          assert.ok(readFileSync(String(data.artifactPath).replace(disk.root, root)).length);
      }
    }
  };
  const copy = await manager.importProjectFile({ content });
  await whole(disk.cut(), copy.projectId, 2);
  const { archivePath } = await manager.archiveProject(projectId);
  await manager.deleteProject(projectId);
  // The id was deleted just before, and an archive is the one arrival that may bring a deleted id
  // back.
  await manager.restoreArchive(archivePath);
  await whole(disk.cut(), projectId, 2);
  await manager.moveProject(projectId, 'next');
  await whole(disk.cut(), 'next', 2);
  // The node is needed because `whole` refuses an empty canvas. With `scene` moved in, `other` has
  // two canvases.
  await manager.createProject('other', canvas(textNode('a')));
  await manager.moveCanvas('next', { canvasId: scene, targetProjectId: 'other' });
  await whole(disk.cut(), 'other', 2);
});

/** To the last block. */
function fill(root: string): string {
  const filling = join(root, 'filling');
  // Each size is appended until the disk refuses it. The smaller ones then use up what was too
  // little for the larger.
  for (const size of [1 << 20, 4096, 512]) {
    try {
      // Only an exception ends this loop, and an error other than ENOSPC fails the test.
      for (;;) appendFileSync(filling, Buffer.alloc(size));
    } catch (error) {
      assert.equal((error as NodeJS.ErrnoException).code, 'ENOSPC');
    }
  }
  return filling;
}

test('media can be deleted on a full disk, after which there is room again', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-media-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const sourcePath = join(folder, 'notes.txt');
  // 3 << 20 bytes are 3 MiB, so deleting the imported copy frees a noticeable amount of room.
  writeFileSync(sourcePath, Buffer.alloc(3 << 20, 'x'));
  const manager = open(t, disk.root);
  await manager.createProject('film', canvas(textNode('a')));
  const { revision } = await manager.openProject('film');
  const assetId = 'asset:notes';
  const item = { kind: 'file', sourcePath, assetId, nodeId: 'notes', position: { x: 0, y: 500 } } as const;
  const imported = await manager.importAsset('film', {
    ...item,
    forceCopy: true,
    expectedRevision: revision,
  });
  assert.equal(imported.ok, true);
  const { artifactPath } = (await manager.getAsset('film', assetId))!;
  assert.ok(existsSync(String(artifactPath)));
  // The filling stays in place, so the purge has to manage with the room it makes itself.
  fill(disk.root);
  // The import raised the revision by one, so the purge has to expect `revision + 1`.
  const answer = await manager.purgeAsset('film', { assetId, expectedRevision: revision + 1 });
  assert.equal(answer.ok, true);
  assert.equal(existsSync(String(artifactPath)), false);
  const copies = join(disk.root, 'film', '.recovery');
  assert.equal(readdirSync(copies).length, 1);
  // Without the database the project can only come from the one copy in `.recovery`. That it opens
  // with node `a` alone shows that the copy was made after the media went.
  rmSync(join(disk.root, 'film', 'project.sqlite'));
  const { document } = await open(t, disk.root).openProject('film');
  assert.deepEqual(
    document.nodes.map(({ id }) => id),
    ['a'],
  );
});

test('a project on a full disk, or on one that takes no writes, can be looked at, and deleted', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const elsewhere = mkdtempSync(join(tmpdir(), 'fabrio-backups-'));
  t.after(() => rmSync(elsewhere, { recursive: true, force: true }));
  const first = open(t, disk.root);
  await first.createProject('film', canvas(textNode('a')));
  await first.createCanvas('film', { canvasId: 'scene' });
  await first.createProject('other', canvas());

  // Uses a new manager, so that reading can't lean on what `first` has in memory. It answers with
  // the refused edit, which the caller can try again later.
  const look = async (code: string) => {
    const manager = open(t, disk.root);
    const { document, revision } = await manager.openProject('film');
    assert.equal(document.nodes[0]?.id, 'a');
    assert.equal((await manager.listCanvases('film')).canvases.length, 2);
    assert.equal((await manager.openCanvas('film', { canvasId: 'scene', activate: true })).canvasId, 'scene');
    const edit = () =>
      manager.canonicalPatch('film', {
        expectedRevision: revision,
        patch: [{ op: 'replace', path: '/title', value: code }],
      });
    // The system's own error code has to reach the caller: ENOSPC on the full disk, EROFS on the
    // read-only one.
    await assert.rejects(edit, { code });
    // Another disk may have room for what is here.
    const backup = await manager.saveProjectBackup('film', { directory: elsewhere });
    assert.ok(readFileSync(backup.filePath).length > 0);
    return edit;
  };
  const filling = fill(disk.root);
  const edit = await look('ENOSPC');
  await first.deleteProject('other');
  assert.equal(existsSync(join(disk.root, 'other')), false);
  rmSync(filling);
  // The refused edit left the revision as it was, so the same call with the same
  // `expectedRevision` succeeds once there is room.
  assert.ok((await edit()).ok);
  disk.setReadOnly(true);
  await look('EROFS');
  // The disk takes writes again before the managers are closed at the end of the test.
  disk.setReadOnly(false);
});
