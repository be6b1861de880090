/*
 * Runs the asset functions against real test projects, with their database and files on disk, and
 * checks them together with canvas, undo, import and blob removal. A test usually imports one file
 * as "asset:clip", changes it through the public functions and then reads back the asset row, the
 * canvas document or the file system. Requests carry the revision that is current when they are
 * built, so the order of the steps within a test matters. Where a state cannot come from a normal
 * request, such as a forged asset or a blob without an owner, the row is written straight into the
 * database.
 */
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { hashFile } from '../../files/file-identity.ts';
import { canvasHistoryStep } from '../canvases/canvas-history.ts';
import { cloneCanvasNode, cloneCanvasNodes } from '../canvases/node-clones.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import { importAssets } from '../imports/asset-import.ts';
import { portableAsset } from '../portable/project-file-codec.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { planAssetBlobGc, purgeAssetBlobs } from '../removal/blob-gc.ts';
import { transact } from '../writes/transact.ts';
import { writeDirectorCapture, writeWaveformArtifact } from './artifacts.ts';
import { addAssetDependency, listAssetDependencies, removeAssetDependency } from './asset-dependencies.ts';
import { createAssetFolder, deleteAssetFolder, setAssetFolder, setAssetHidden } from './asset-folders.ts';
import { promoteAsset } from './asset-promotion.ts';
import { readAssetRow, writeAssetRow } from './asset-rows.ts';
import { updateManagedAsset } from './managed-assets.ts';

/**
 * Gives the current revision, not a time. It has to be called anew for each request: a value kept
 * from before an earlier write would be answered as a conflict.
 */
const now = (store: ProjectStore) => ({ expectedRevision: requireSnapshot(store).revision });
const documentOf = (store: ProjectStore) => requireSnapshot(store).stored.document;

/** A project with one stored file, "asset:clip", that no node shows. */
function projectWithFile(t: TestContext, kind: 'video' | 'file' = 'video') {
  const store = openTestProject(t);
  const sourcePath = join(store.projectsRoot, kind === 'video' ? 'clip.mp4' : 'note.txt');
  writeFileSync(sourcePath, 'first');
  // The importer wants a node id, but with attachOnly no node is made, so tests that need one on
  // the canvas promote the asset themselves.
  const item = { kind, nodeId: 'unused', assetId: 'asset:clip', sourcePath, metadata: { duration: 10 } };
  assert.ok(importAssets(store, { items: [{ ...item, attachOnly: true }], ...now(store) }).ok);
  // Read from the row rather than taken from sourcePath, since the row says where the project now
  // holds the file.
  return { store, path: String(readAssetRow(store.image.db, 'asset:clip')?.artifactPath) };
}

/**
 * Puts a second file beside the first and returns the patch that links the asset to it, without
 * changing the asset. It reads the blob id from the row as it stands, so it has to be called
 * before the update that makes that blob the previous one.
 */
function newVersion(store: ProjectStore, path: string, content: string) {
  // Goes in before the extension, which stays last: asset_clip.mp4 with the content "v60" becomes
  // asset_clip.v2-v60.mp4. Different contents thus get different files.
  const next = path.replace(/(\.\w+)$/, `.v2-${content}$1`);
  copyFileSync(path, next);
  writeFileSync(next, content);
  return {
    artifactPath: next,
    ...hashFile(next),
    contentVersion: 2,
    previousBlobId: readAssetRow(store.image.db, 'asset:clip')?.blobId as string,
  };
}

test('assets are hidden and filed, and each of it can be undone', (t) => {
  const { store } = projectWithFile(t);
  // A function, so that the second call asks with the revision that the first one left behind.
  const hide = () => setAssetHidden(store, { assetId: 'asset:clip', hidden: true, ...now(store) });
  assert.ok(hide().ok);
  assert.equal(readAssetRow(store.image.db, 'asset:clip')?.hidden, true);
  // The document and the row both say hidden already, so nothing is written. The undo that follows
  // therefore takes back the first hiding and not an empty step.
  const again = hide();
  assert.ok(again.ok && again.idempotent);
  assert.ok(canvasHistoryStep(store, { action: 'undo', ...now(store) }).ok);
  assert.equal(readAssetRow(store.image.db, 'asset:clip')?.hidden, false);

  // The blanks around the name are there to be trimmed; the next check expects only the two
  // characters between them.
  const folder = { folderId: 'folder:a', name: '  镜头 ' };
  assert.ok(createAssetFolder(store, { ...folder, ...now(store) }).ok);
  assert.equal(documentOf(store).assetFolders?.[0]?.name, '镜头');
  assert.ok(setAssetFolder(store, { assetId: 'asset:clip', folderId: 'folder:a', ...now(store) }).ok);
  // The asset was filed in this folder a line before. Deleting the folder must take that
  // assignment along, which is why an empty object is expected afterwards.
  assert.ok(deleteAssetFolder(store, { folderId: 'folder:a', ...now(store) }).ok);
  assert.deepEqual(documentOf(store).assetFolderAssignments, {});
  // By now folder:a is deleted, so filing into it fails for the folder before the unknown asset
  // "x" matters. The name with a tab inside fails because trimming reaches only the ends.
  for (const [code, run] of [
    ['asset_folder_name_invalid', () => createAssetFolder(store, { ...folder, name: 'a\tb', ...now(store) })],
    [
      'asset_folder_not_found',
      () => setAssetFolder(store, { assetId: 'x', folderId: 'folder:a', ...now(store) }),
    ],
    ['asset_not_found', () => setAssetHidden(store, { assetId: 'x', hidden: true, ...now(store) })],
  ] as const) {
    assert.throws(run, { message: code });
  }
  // The revision is compared before the asset is looked up, so an outdated request is answered
  // with ok: false and does not throw asset_not_found.
  assert.equal(setAssetHidden(store, { assetId: '', hidden: true, expectedRevision: 0 }).ok, false);
});

test('an asset comes onto the canvas once, and only with a file of the project', (t) => {
  const { store } = projectWithFile(t);
  const promote = (nodeId: string, more: object = {}) =>
    promoteAsset(store, { assetId: 'asset:clip', nodeId, nodeType: 'video', ...more, ...now(store) });
  // A video cannot be shown by an image node, and the refusal leaves the asset free to be promoted
  // properly right after.
  assert.throws(() => promote('shown', { nodeType: 'image' }), { message: 'asset_promotion_type_invalid' });
  const answer = promote('shown');
  assert.ok(answer.ok);
  assert.equal(answer.document.nodes.at(-1)?.data.status, 'ready');
  // Repeating the promotion with the same node id is harmless and answers as idempotent; a
  // different node id for the same asset is an error.
  const again = promote('shown');
  assert.ok(again.ok && again.idempotent);
  assert.throws(() => promote('other'), { message: 'asset_already_promoted' });

  // This file lies directly in the projects folder and was never imported. The row below claims
  // everything a good import would have, ready, available and validated, so only a check of the
  // path itself can refuse it.
  const secret = join(store.projectsRoot, 'secret.mp4');
  writeFileSync(secret, 'x');
  const record = { lifecycle: 'independent', status: 'ready', available: true, validatedImport: true };
  const url = pathToFileURL(secret).href;
  writeAssetRow(
    store.image.db,
    'asset:forged',
    { ...record, assetId: 'asset:forged', artifactPath: secret, url },
    1,
  );
  assert.throws(() => promote('forged', { assetId: 'asset:forged' }), {
    message: 'asset_artifact_unavailable',
  });
});

test('clones keep what they show, their group and the edges among them, generation after generation', (t) => {
  const group = {
    ...textNode('group'),
    type: 'group',
    data: { title: 'g', color: 'ivory', collapsed: false },
  };
  // Node a lies in the group and b outside it, while the edge joins the two. Cloning all three
  // must keep both relations.
  const store = openTestProject(t, {
    ...canvas(group, { ...textNode('a'), parentId: 'group' }, textNode('b')),
    edges: [{ id: 'edge', sourceNodeId: 'a', targetNodeId: 'b' }],
  });
  // Each round clones the clones of the round before, not the first nodes, so that anything which
  // piles up from copy to copy would show.
  let last = ['group', 'a', 'b'];
  for (let generation = 1; generation <= 10; generation += 1) {
    // The old number is cut off before the new one is added: a becomes a_1, then a_2, and never
    // a_1_2.
    const next = last.map((id) => `${id.split('_')[0]}_${generation}`);
    const clones = last.map((sourceNodeId, at) => ({ sourceNodeId, cloneNodeId: next[at]! }));
    const answer = cloneCanvasNodes(store, { clones, ...now(store) });
    assert.ok(answer.ok);
    last = next;
  }
  const { nodes, edges } = documentOf(store);
  assert.equal(nodes.find(({ id }) => id === 'a_10')?.parentId, 'group_10');
  // One edge at the start and one more for each of ten generations make 11. The id of the last
  // still begins with plain "edge", so ids do not grow by nesting the earlier clone's id.
  assert.deepEqual([edges.length, edges.at(-1)?.id], [11, 'edge::clone:a_10:b_10:0']);
  // The node b exists already, and a clone may not take its id.
  assert.throws(() => cloneCanvasNode(store, { sourceNodeId: 'a', cloneNodeId: 'b', ...now(store) }), {
    message: 'clone_identity_invalid',
  });
});

test('a node shows the length and the place of the file that its asset was linked to anew', (t) => {
  const { store, path } = projectWithFile(t);
  assert.ok(
    promoteAsset(store, { assetId: 'asset:clip', nodeId: 'shown', nodeType: 'video', ...now(store) }).ok,
  );
  // Links the asset to a new file whose content is made from the duration, so link(60) and
  // link(null) get files of their own. The cast lets null past the type; it stands for a length
  // that is not known.
  const link = (duration: number | null) => {
    const patch = { ...newVersion(store, path, `v${duration}`), duration: duration as number, label: '新' };
    return updateManagedAsset(store, { assetId: 'asset:clip', patch, action: 'asset.relink', ...now(store) });
  };
  const linked = link(60);
  assert.ok(linked.ok);
  const { data } = linked.document.nodes.at(-1)!;
  // The node was promoted before the relink, so all three values must have been carried over to
  // it: the length, the new label as its title, and the address of the new file.
  assert.deepEqual(
    [data.duration, data.title, data.videoUrl],
    [60, '新', pathToFileURL(linked.asset.artifactPath!).href],
  );
  // Works on a copy, so that the stored document is changed only by the transaction. From here on
  // the title is the user's own, and the next relink, though it brings a label again, must leave
  // it alone.
  const titled = structuredClone(documentOf(store));
  titled.nodes.at(-1)!.data.title = 'my own name';
  assert.ok(transact(store, { document: titled, ...now(store) }).ok);
  const unknown = link(null);
  // A length that is not known has to take the old 60 off the node, not leave it standing or store
  // null.
  assert.ok(unknown.ok && !('duration' in unknown.document.nodes.at(-1)!.data));
  assert.equal(unknown.document.nodes.at(-1)!.data.title, 'my own name');
  // An actionId that comes with neither an action nor any content in the patch is refused.
  const claim = { assetId: 'asset:clip', patch: {}, actionId: 'any', ...now(store) };
  assert.throws(() => updateManagedAsset(store, claim), { message: 'file_content_action_identity_invalid' });
});

test('an asset that an agent has suggested still says what it was made of', (t) => {
  const { store } = projectWithFile(t);
  const assetId = 'asset:clip';
  const sourceReferences = [{ assetId: 'asset:of-others' }];
  // Leaves the action out entirely when none is given, instead of passing undefined.
  const change = (provenance: Record<string, unknown>, action?: string) =>
    updateManagedAsset(store, {
      ...{ assetId, patch: { provenance }, ...now(store) },
      ...(action && { action }),
    });
  // The first change records the references, the second names only a new source. The source is
  // replaced while the references survive, although the second patch does not mention them.
  assert.ok(change({ source: 'image-edit', sourceReferences }, 'image.edit').ok);
  assert.ok(change({ source: 'agent.suggestion' }).ok);
  const { provenance } = readAssetRow(store.image.db, assetId)!;
  assert.deepEqual(provenance, { source: 'agent.suggestion', sourceReferences });
});

test('a deleted recording comes back although a dialogue without its own sound still uses it', (t) => {
  const { store } = projectWithFile(t);
  const assetId = 'asset:clip';
  const document = structuredClone(documentOf(store));
  // The asset is named only by a line in the draft; the audio node itself has no assetId and no
  // sound yet.
  const lines = [{ id: 'line', text: 'Hello', audioAssetId: assetId }];
  const data = { status: 'idle', duration: 0, audioDialogueDraft: { lines } };
  document.nodes.push({ ...textNode('dialogue'), type: 'audio', data });
  assert.ok(transact(store, { ...now(store), document }).ok);
  // The two flags are kept opposite: a deleted asset is unavailable and tombstoned, a restored one
  // neither.
  const change = (available: boolean) =>
    updateManagedAsset(store, { ...now(store), assetId, patch: { available, tombstoned: !available } });
  const dialogue = () => documentOf(store).nodes.find(({ id }) => id === 'dialogue')!.data;
  assert.ok(change(false).ok);
  assert.equal(dialogue().assetMissing, true);
  assert.ok(change(true).ok);
  // The mark for missing media goes, but the status stays idle: the line's recording is back, yet
  // the dialogue has no sound of its own that could be ready.
  assert.deepEqual([dialogue().assetMissing, dialogue().status], [false, 'idle']);
});

test('a page of the web is still known as such when it is put on the canvas again', (t) => {
  const { store } = projectWithFile(t);
  const assetId = 'asset:clip';
  const webPage = { version: 1, sourceUrl: 'https://site.test/' };
  // The mark is put on the asset while no node shows it, so the promotion that follows has to
  // derive ofOthers from the asset.
  assert.ok(updateManagedAsset(store, { ...now(store), assetId, patch: { webPage } }).ok);
  assert.ok(promoteAsset(store, { assetId, nodeId: 'shown', nodeType: 'video', ...now(store) }).ok);
  assert.equal(documentOf(store).nodes.at(-1)?.data.ofOthers, true);
});

test('what an agent has named that others may have led is known as such wherever it is shown, also from a backup', (t) => {
  const store = openTestProject(t);
  const { db } = store.image;
  // Stands for a finished agent request marked as led by others. Its requestId is what an asset's
  // provenance.actionId is matched with.
  const action = { requestId: 'led', action: { ofOthers: true } };
  db.run('INSERT INTO agent_runs VALUES (?, ?, 1)', 'led', store.payloadFiles.putRun(action));
  const sourcePath = join(store.projectsRoot, 'clip.mp4');
  writeFileSync(sourcePath, 'film');
  // Both assets come from the same file and differ only in their actionId. No run is stored for
  // "own", so it must stay unmarked.
  for (const actionId of ['own', 'led']) {
    const [assetId, metadata] = [`asset:${actionId}`, { provenance: { actionId } }];
    const item = { kind: 'video', nodeId: 'unused', assetId, sourcePath, metadata, forceCopy: true } as const;
    assert.ok(importAssets(store, { items: [{ ...item, attachOnly: true }], ...now(store) }).ok);
    assert.ok(promoteAsset(store, { assetId, nodeId: actionId, nodeType: 'video', ...now(store) }).ok);
  }
  const shown = documentOf(store).nodes.slice(-2);
  // Compares the node on the canvas with the form of the asset that goes into a portable project;
  // the two have to agree for each asset.
  assert.deepEqual(
    shown.map(({ data, assetId }) => [data.ofOthers, portableAsset(readAssetRow(db, assetId!)).ofOthers]),
    [
      [undefined, undefined],
      [true, true],
    ],
  );
});

test('undo shows media that were found again since the step as there', (t) => {
  const { store } = projectWithFile(t);
  const assetId = 'asset:clip';
  assert.ok(promoteAsset(store, { assetId, nodeId: 'shown', nodeType: 'video', ...now(store) }).ok);
  const change = (available: boolean) =>
    updateManagedAsset(store, { ...now(store), assetId, patch: { available, tombstoned: !available } });
  // Undoes one step and reports title, missing mark and status together. If the undo fails, the
  // last two come out as undefined and the comparison fails, rather than the test breaking off.
  const step = () => {
    const answer = canvasHistoryStep(store, { action: 'undo', ...now(store) });
    const { assetMissing, status } = (answer.ok && answer.document.nodes.at(-1)?.data) || {};
    return [documentOf(store).title, assetMissing, status];
  };
  const { title } = documentOf(store);
  assert.ok(change(false).ok);
  // Two steps taken while the file is missing, so the documents that undo goes back to were saved
  // with the node marked as missing.
  for (const next of ['first', 'second']) {
    assert.ok(transact(store, { ...now(store), document: { ...documentOf(store), title: next } }).ok);
  }
  assert.deepEqual(step(), ['first', true, 'error']);
  assert.ok(change(true).ok);
  // The document brought back was saved with the node in error. Undo has to show the asset as it
  // is now, so the old title returns but the old mark does not.
  assert.deepEqual(step(), [title, false, 'ready']);
});

test('undo brings the text of a file back, and its old content stays until nothing names it', (t) => {
  const { store, path } = projectWithFile(t, 'file');
  const patch = newVersion(store, path, 'second');
  const write = { assetId: 'asset:clip', action: 'file.content.write', patch };
  assert.ok(updateManagedAsset(store, { ...write, ...now(store) }).ok);
  // The asset has moved on to its second content, but undo can still lead back to the first, so
  // nothing may be offered for removal.
  assert.equal(planAssetBlobGc(store).count, 0);
  assert.ok(canvasHistoryStep(store, { action: 'undo', ...now(store) }).ok);
  assert.equal(readAssetRow(store.image.db, 'asset:clip')?.artifactPath, path);

  // A file and a blob row made by hand that no asset and no step of the history names. The digest
  // only has to have the form of a SHA-256, 64 hex digits; it is not the hash of the content.
  const orphan = join(store.assetDirectory, 'orphan.png');
  writeFileSync(orphan, 'x');
  const digest = 'a'.repeat(64);
  store.image.db.run(
    'INSERT INTO asset_blobs VALUES (?, ?, 1, ?, 1)',
    `blob:sha256:${digest}`,
    digest,
    orphan,
  );
  const plan = planAssetBlobGc(store);
  assert.deepEqual(
    plan.candidates.map(({ artifactPath }) => artifactPath),
    [orphan],
  );
  // Confirming is not enough: the token from the plan has to come with it, as in the purge below.
  assert.throws(() => purgeAssetBlobs(store, { confirm: true, confirmationToken: '' }), {
    message: 'asset_blob_gc_confirmation_required',
  });
  // Read before the purge, to show afterwards that removing blobs does not move the project's
  // revision.
  const { revision } = requireSnapshot(store);
  const { confirmationToken } = plan;
  assert.deepEqual(purgeAssetBlobs(store, { confirm: true, confirmationToken }).removed, [
    `blob:sha256:${digest}`,
  ]);
  assert.deepEqual(
    [existsSync(orphan), existsSync(path), requireSnapshot(store).revision],
    [false, true, revision],
  );
});

test('a captured picture never takes the place of imported media', (t) => {
  const { store, path } = projectWithFile(t);
  // Two bytes of signature and 14 of filling make 16, exactly the least that a JPEG may have.
  const jpeg = Buffer.concat([Buffer.from([0xff, 0xd8]), Buffer.alloc(14)]);
  const dataUrl = `data:image/jpeg;base64,${jpeg.toString('base64')}`;
  const capture = (assetId: string) => writeDirectorCapture(store, { assetId, dataUrl, ...now(store) });
  // Taken twice on purpose: the second capture meets the file and row of the first and may replace
  // them.
  for (const written of [capture('frame'), capture('frame')])
    assert.ok(written.ok && existsSync(written.artifactPath));
  // The imported clip lies in the asset directory as asset_clip.mp4, so this is asset_clip.jpg,
  // just where a capture with the id "asset_clip" would write. The row below makes the file belong
  // to asset:mine.
  const mine = path.replace('.mp4', '.jpg');
  mkdirSync(store.assetDirectory, { recursive: true });
  writeFileSync(mine, 'mine');
  writeAssetRow(store.image.db, 'asset:mine', { assetId: 'asset:mine', artifactPath: mine }, 1);
  assert.throws(() => capture('asset_clip'), { message: 'artifact_file_taken' });
  // The JPEG address fails on its prefix, before its bytes are decoded.
  assert.throws(() => writeWaveformArtifact(store, { assetId: 'w', dataUrl, ...now(store) }), {
    message: 'waveform_requires_png_data_url',
  });
});

test('an asset knows what it was made from until one of them is gone', (t) => {
  const { store } = projectWithFile(t);
  writeAssetRow(store.image.db, 'asset:parent', { assetId: 'asset:parent' }, 1);
  const dependency = { child_id: 'asset:clip', parent_id: 'asset:parent', role: 'source' };
  const added = addAssetDependency(store, { ...dependency, ...now(store) });
  assert.ok(added.ok);
  assert.throws(() => addAssetDependency(store, { ...dependency, ...now(store) }), {
    message: 'asset_dependency_exists',
  });
  assert.throws(() => addAssetDependency(store, { ...dependency, parent_id: 'asset:clip', ...now(store) }), {
    message: 'asset_dependency_invalid',
  });
  const before = contentsOf(store);
  // An id that does not exist is no error: the answer is ok with deleted false, and the contents
  // compared below show that nothing was written.
  const none = removeAssetDependency(store, { id: 999, ...now(store) });
  assert.ok(none.ok && !none.deleted);
  assert.deepEqual(contentsOf(store), before);
  assert.deepEqual(
    listAssetDependencies(store).map(({ id, role }) => [id, role]),
    [[added.id, 'source']],
  );
  // Removed straight from the table. The listing does not look at the assets, so an empty list
  // means that the dependency's row went together with its parent.
  store.image.db.run("DELETE FROM assets WHERE asset_id = 'asset:parent'");
  assert.deepEqual(listAssetDependencies(store), []);
});
