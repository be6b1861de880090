/*
 * Runs the file service against real project folders in temporary places, with the repository and
 * the storage it has in use, and then looks at both the record and the disk. Most tests import or
 * upload an asset, change it through the service, and read its `artifactPath` back to find the
 * file. Every change carries the revision it expects, so the revision is read again before each
 * one. Where a failure has to come at an exact moment, a single part is replaced: a probe that
 * deletes the project, or a staging folder that can't be removed.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join, relative } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { createProjectFileStorage } from '../../files/project-file-storage.ts';
import { mountDisk } from '../../files/test-disk.ts';
import { createTestMedia } from '../../media/test-media.ts';
import { attachProjectCanvasStore } from '../../repositories/canvases/canvas-collection.ts';
import { createProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createFileService } from './file-service.ts';

const projectId = 'film';

/**
 * Opens one empty project under the given root and closes its stores when the test ends. The
 * `files` returned here have no media probe; tests that need one build their own service from the
 * same repository and storage.
 */
async function openProject(t: TestContext, projectsRoot: string) {
  const manager = createProjectStoreManager(projectsRoot);
  t.after(() => manager.close());
  const repository = attachProjectCanvasStore(projectsRoot, manager);
  const storage = createProjectFileStorage(undefined, { projectsRoot });
  await repository.createProject(projectId, { nodes: [], edges: [] });
  // A function rather than a number, because each accepted change moves the revision on and an
  // earlier one would be refused.
  const expectedRevision = async () => (await repository.openProject(projectId)).revision;
  return { repository, storage, files: createFileService(repository, storage), expectedRevision };
}

test('a text that was saved, and a file that was linked, are there after a power cut', async (t) => {
  const disk = mountDisk(t);
  // Mounting depends on the machine, so the test is skipped where it can't be done.
  if (!disk) return t.skip('no disk can be mounted here');
  const { repository, files, expectedRevision } = await openProject(t, disk.root);
  const sourcePath = join(disk.root, 'scene.txt');
  writeFileSync(sourcePath, 'first');
  const assetId = 'asset:scene';
  const item = { kind: 'file', nodeId: 'scene', sourcePath, assetId } as const;
  await repository.importAsset(projectId, { ...item, expectedRevision: await expectedRevision() });
  // Takes the recorded path relative to the live disk and reads the same place under the root that
  // `cut()` gives. A record whose file didn't reach the disk fails here.
  const storedAfterCut = async () => {
    const { artifactPath } = (await repository.getAsset(projectId, assetId))!;
    return readFileSync(join(disk.cut(), relative(disk.root, String(artifactPath))), 'utf8');
  };
  assert.equal(await storedAfterCut(), 'first');

  // Built anew for each change: the write moves the revision that the relinking has to name.
  const change = async () => ({ projectId, assetId, expectedRevision: await expectedRevision() });
  // A write and a relinking put their bytes in place by different ways, so each is followed by a
  // cut of its own.
  assert.ok((await files.writeContent({ ...(await change()), content: 'second' })).ok);
  assert.equal(await storedAfterCut(), 'second');
  const dataBase64 = Buffer.from('third').toString('base64');
  assert.ok((await files.relink({ ...(await change()), name: 'scene.txt', dataBase64 })).ok);
  assert.equal(await storedAfterCut(), 'third');
});

test('an asset that takes the content of a page of another project is known as that page, and changes nothing else', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-relink-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { repository, files, expectedRevision } = await openProject(t, root);
  const sourcePath = join(root, 'page.html');
  writeFileSync(sourcePath, 'own');
  const assetId = 'asset:page';
  const item = { kind: 'file', nodeId: 'page', sourcePath, assetId } as const;
  await repository.importAsset(projectId, { ...item, expectedRevision: await expectedRevision() });
  // The three marks that relinking takes over from the metadata of a request.
  const marks = { webPage: { sourceUrl: 'https://site.test/' }, ofOthers: true, writtenByAgent: true };
  const dataBase64 = Buffer.from('theirs').toString('base64');
  // The path and the label are there to be ignored: the path of the stored file is not for the
  // request to choose, and the label comes from `name`.
  const metadata = { ...marks, artifactPath: sourcePath, label: 'other' };
  const change = { projectId, assetId, expectedRevision: await expectedRevision() };
  assert.ok((await files.relink({ ...change, name: 'page.html', dataBase64, metadata })).ok);
  const stored = (await repository.getAsset(projectId, assetId))!;
  // Compares just the named fields. The label must be `page.html` and not `other`, and the path
  // must differ from the one that was sent.
  assert.partialDeepStrictEqual(stored, { ...marks, label: 'page.html' });
  assert.notEqual(stored.artifactPath, sourcePath);
});

// Each original has a format that is stored as another one: avi as mp4, aiff as flac, tiff as png.
// Relinking with the original must therefore convert it again instead of refusing it for its
// extension.
test('what was made of somebody’s film, sound or scan comes back from the original, made anew', async (t) => {
  const { folder, make } = createTestMedia(t);
  const { repository, storage, expectedRevision } = await openProject(t, join(folder, 'projects'));
  const files = createFileService(repository, storage, createMediaProbeService());
  // A fifth of a second of plain red and of a plain tone: real media for the converter, yet quick
  // to make.
  const color = ['-f', 'lavfi', '-i', 'color=red:s=64x48:d=0.2'];
  const tone = ['-f', 'lavfi', '-i', 'sine=d=0.2'];
  for (const [name, kind, source, expected] of [
    ['beach.avi', 'video', color, '.mp4'],
    ['song.aiff', 'audio', tone, '.flac'],
    ['scan.tiff', 'image', [...color, '-frames:v', '1'], '.png'],
  ] as const) {
    const sourcePath = make(name, ...source);
    const assetId = `asset:${kind}`;
    const item = { kind, nodeId: kind, sourcePath, assetId };
    await repository.importAsset(projectId, { ...item, expectedRevision: await expectedRevision() });
    const stored = async () => String((await repository.getAsset(projectId, assetId))!.artifactPath);
    const lost = await stored();
    // The stored file is removed and the original is kept, which is the case of somebody who has
    // only the source left.
    rmSync(lost);
    const dataBase64 = readFileSync(sourcePath, 'base64');
    const relinked = { projectId, assetId, name, dataBase64, expectedRevision: await expectedRevision() };
    assert.ok((await files.relink(relinked)).ok);
    // The extension is checked before the loss and after the relinking, since both must be the
    // converted one and not that of the original.
    assert.deepEqual([extname(lost), extname(await stored())], [expected, expected]);
    assert.ok(existsSync(await stored()));
    if (kind === 'image') continue;
    // A film is offered under the name of a sound, and a sound under that of a film. The request
    // still holds the revision from before the relinking that succeeded, so the refusal of the
    // extension has to come before any complaint about the revision.
    const other = { ...relinked, name: kind === 'video' ? 'song.wma' : 'beach.avi' };
    await assert.rejects(files.relink(other), /asset_relink_extension_invalid/);
  }
});

test('a project that is deleted while a film is linked anew can come back', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-relink-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { repository, storage, expectedRevision } = await openProject(t, root);
  const sourcePath = join(root, 'scene.mp4');
  writeFileSync(sourcePath, 'film');
  const assetId = 'asset:scene';
  const item = { kind: 'video', nodeId: 'scene', sourcePath, assetId } as const;
  await repository.importAsset(projectId, { ...item, expectedRevision: await expectedRevision() });
  // Stands in for a slow look at the film: by the time it answers, the project is gone, while the
  // relinking already has its file staged.
  const probe = async () => {
    await repository.deleteProject(projectId);
    return { duration: 1 };
  };
  const dataBase64 = Buffer.from('new').toString('base64');
  const change = { projectId, assetId, expectedRevision: await expectedRevision() };
  const files = createFileService(repository, storage, { probe });
  await assert.rejects(files.relink({ ...change, name: 'scene.mp4', dataBase64 }));
  // Neither the relinking that failed nor its cleaning up may leave the project folder behind or
  // make it again.
  assert.equal(existsSync(storage.roots(projectId).project), false);
  // A result that arrives later must be refused as well, instead of creating the folder for its
  // own staging. The folder is looked for once more after it.
  await assert.rejects(storage.stageStream(projectId, 'result.png', [Buffer.from('late')]));
  assert.equal(existsSync(storage.roots(projectId).project), false);
});

test('an upload on an outdated canvas says so, even while its file is held by another program', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-upload-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { repository, storage, expectedRevision } = await openProject(t, root);
  // Removing staged files fails as it does when another program holds them. The rest of the
  // storage stays real.
  const removeStaging = () => {
    throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  };
  const files = createFileService(repository, { ...storage, removeStaging });
  const file = { name: 'scene.png', dataBase64: Buffer.from('new').toString('base64') };
  const item = { ...file, kind: 'image', nodeId: 'scene', assetId: 'asset:scene' };
  // One more than the current revision is enough for a conflict, as the two only have to differ.
  const outdated = (await expectedRevision()) + 1;
  const request = {
    projectId,
    canvasId: projectId,
    expectedRevision: outdated,
    item,
    view: 'node-attachment',
  };
  const answer = await files.upload(request);
  // The conflict must be what the caller gets, not the EBUSY of the cleaning up. The `in` check is
  // there because only some kinds of answer have an `error`.
  assert.deepEqual([answer.ok, 'error' in answer && answer.error], [false, 'revision_conflict']);
});

// The same name is sent once from a phone and once not: `Rome.exe` becomes `.txt` in the first
// case and stays `.exe` in the second. `notes.md` keeps its ending although it comes from a phone.
test('what a phone has sent never lies among the pictures as a program', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-phone-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { repository, files, expectedRevision } = await openProject(t, root);
  const endings: string[] = [];
  for (const [name, fromPhone] of [
    ['Rome.exe', true],
    ['Rome.library-ms', true],
    ['notes.md', true],
    ['Rome.exe', false],
  ] as const) {
    // The count of endings so far numbers the assets and nodes from 0 to 3, so each upload is an
    // asset of its own.
    const assetId = `asset:${endings.length}`;
    // The content holds the name and the origin, so that even the two files called `Rome.exe`
    // differ in their bytes.
    const dataBase64 = Buffer.from(`${name} ${fromPhone}`).toString('base64');
    const item = { name, label: name, kind: 'file', nodeId: `n${endings.length}`, assetId, dataBase64 };
    const request = { projectId, canvasId: projectId, expectedRevision: await expectedRevision(), item };
    assert.ok((await files.upload({ ...request, view: 'node-attachment', fromPhone })).ok);
    endings.push(extname(String((await repository.getAsset(projectId, assetId))?.artifactPath)));
  }
  assert.deepEqual(endings, ['.txt', '.txt', '.md', '.exe']);
});

test('a picture that was deleted leaves its file to another one of the same content', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-files-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { repository, storage, files, expectedRevision } = await openProject(t, root);
  const place = (name: string, content: string) => {
    const path = join(root, name);
    writeFileSync(path, content);
    return path;
  };
  // Two films that both end in black hand the very same picture on.
  const frames: string[] = [];
  // Each round makes a film, a second film that follows it, the edge between them and the last
  // frame handed along that edge.
  for (const name of ['first', 'second']) {
    const film = { kind: 'video', nodeId: name, assetId: `asset:${name}` } as const;
    // The content of a film is its own name, which is why `sha256(name)` can serve below as the
    // digest of the source.
    const sourcePath = place(`${name}.mp4`, name);
    await repository.importAsset(projectId, {
      ...film,
      sourcePath,
      expectedRevision: await expectedRevision(),
    });
    const next = { kind: 'video', nodeId: `${name}-next`, assetId: `asset:${name}-next` } as const;
    const nextPath = place(`${name}-next.mp4`, `${name}-next`);
    await repository.importAsset(projectId, {
      ...next,
      sourcePath: nextPath,
      expectedRevision: await expectedRevision(),
    });
    const edge = { id: name, sourceNodeId: name, sourcePortId: 'out_last_frame' };
    const { document, revision } = await repository.openProject(projectId);
    const to = { targetNodeId: next.nodeId, targetPortId: 'in_first_frame' };
    // The edge is in the canvas before the frame is registered, and it joins the same two nodes
    // that the frame names as source and target.
    await repository.transact(projectId, {
      document: { ...document, edges: [...document.edges, { ...edge, ...to }] },
      expectedRevision: revision,
    });
    const artifactPath = join(storage.roots(projectId).assets, `frame_${name}.png`);
    // Written under a different name for each film but with the same 5 bytes, so that the digests
    // agree and the assets don't.
    writeFileSync(artifactPath, 'black');
    const frame = await repository.registerDerivedFrameAsset(projectId, {
      assetId: `asset:frame_${sha256(name)}`,
      sourceAssetId: film.assetId,
      sourceNodeId: name,
      targetNodeId: next.nodeId,
      sourceSha256: sha256(name),
      artifactPath,
      sha256: sha256('black'),
      size: 5,
      atSec: 1,
      expectedRevision: await expectedRevision(),
    });
    assert.ok(frame.ok);
    frames.push(frame.assetId);
  }
  const [first = '', second = ''] = frames;
  const change = async (assetId: string) => ({
    projectId,
    assetId,
    expectedRevision: await expectedRevision(),
  });
  const pathOf = async (assetId: string) =>
    String((await repository.getAsset(projectId, assetId))?.artifactPath);
  // The precondition of all that follows: two assets, one file. Without it the steps below would
  // prove nothing about sharing.
  assert.equal(await pathOf(first), await pathOf(second));

  // While the second picture is in use, deleting the first must leave the file where it is, and
  // the first can still come back from there.
  assert.ok((await files.delete(await change(first))).ok);
  assert.ok(existsSync(await pathOf(second)));
  assert.ok((await files.restore(await change(first))).ok);
  // Now both are deleted, the second before the first. The last deletion must not carry the file
  // off to a place that the second doesn't know, or restoring the second would fail.
  assert.ok((await files.delete(await change(second))).ok);
  assert.ok((await files.delete(await change(first))).ok);
  assert.ok((await files.restore(await change(second))).ok);
  assert.equal(readFileSync(await pathOf(second), 'utf8'), 'black');
});
