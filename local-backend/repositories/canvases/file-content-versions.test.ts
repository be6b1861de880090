/*
 * Runs undo and redo of text file edits against a real project on disk and checks the asset row
 * and the file it names. A shared setup writes one text, pins it in a history entry and then
 * writes a second, which leaves the project at revision 3 with both files in the asset folder.
 * From there the tests step back and forth, move or purge files beforehand, or damage the history
 * and expect a refusal. Each step states the revision it expects, so the numbers follow from the
 * writes before it.
 */
import assert from 'node:assert/strict';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { hashFile } from '../../files/file-identity.ts';
import { registerAssetBlob } from '../assets/asset-rows.ts';
import { canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { planAssetBlobGc, purgeAssetBlobs } from '../removal/blob-gc.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { canvasHistoryStep, readStoredHistory, recordCanvasHistory } from './canvas-history.ts';
import type { FileContentVersion } from './file-content-versions.ts';

/**
 * It starts as missing and without a path: a path found in its data after a step can only have
 * come from the restored asset.
 */
const fileNode = {
  ...textNode('notes'),
  type: 'file',
  assetId: 'asset:notes',
  data: { name: 'notes.md', status: 'missing', assetId: 'asset:notes' },
};

/** Points the asset at a new file with this text, as the editor of a text file does. */
function writeContent(
  store: ProjectStore,
  name: string,
  text: string,
  previous: Record<string, unknown> = {},
) {
  // Each content gets a file name of its own. Reusing a name would overwrite the text that an undo
  // entry still points to.
  const path = join(store.assetDirectory, name);
  writeFileSync(path, text);
  // `previous` is spread first, so it can add fields such as `contentVersion` but can't replace
  // the path or digest of the file just written.
  const asset = registerAssetBlob(store.image.db, {
    ...previous,
    assetId: 'asset:notes',
    kind: 'file',
    lifecycle: 'independent',
    label: 'notes.md',
    artifactPath: path,
    ...hashFile(path),
  });
  // Replaces the row on the second call: the table knows the newest text alone, while the older
  // file stays on disk.
  store.image.db.run(
    'INSERT OR REPLACE INTO assets (asset_id, metadata_json, updated_at) VALUES (?, ?, 1)',
    'asset:notes',
    JSON.stringify(asset),
  );
  return asset;
}

function readAsset(store: ProjectStore) {
  const row = store.image.db.get("SELECT metadata_json FROM assets WHERE asset_id = 'asset:notes'");
  return JSON.parse(String(row?.metadata_json));
}

/** A project whose text file was edited once, with a step back to the older text. */
function openEditedProject(t: Parameters<typeof openTestProject>[0], ending = 'md') {
  // The new project is at revision 1, and each of the two writes below adds one.
  const store = openTestProject(t, canvas(fileNode));
  revisionedWrite(store, 1, () => {
    writeContent(store, `one.${ending}`, 'older');
    return { ledger: { action: 'asset.create' } };
  });
  revisionedWrite(store, 2, ({ current }) => {
    // Must come before the new content is written: the entry pins what the asset row names at this
    // moment, which is still `older`.
    recordCanvasHistory(store, current.document, ['asset:notes']);
    writeContent(store, 'two.md', 'newer', { contentVersion: 2 });
    return { ledger: { action: 'asset.update' }, document: current.document };
  });
  return store;
}

test('undo of a text file edit brings its older text back, and redo the newer one', (t) => {
  const store = openEditedProject(t);
  const newer = readAsset(store);
  const undone = canvasHistoryStep(store, { expectedRevision: 3, action: 'undo' });
  assert.ok(undone.ok);
  const older = readAsset(store);
  assert.equal(readFileSync(older.artifactPath, 'utf8'), 'older');
  // The edit was version 2. A step back to other content counts on to 3 instead of returning to 1,
  // and keeps the blob it replaced as the previous one.
  assert.deepEqual([older.contentVersion, older.previousBlobId], [3, newer.blobId]);
  assert.equal(undone.document.nodes[0]?.data.artifactPath, older.artifactPath);

  assert.ok(canvasHistoryStep(store, { expectedRevision: 4, action: 'redo' }).ok);
  assert.equal(readFileSync(readAsset(store).artifactPath, 'utf8'), 'newer');
  // Redo counts on as well, from 3 to 4.
  assert.equal(readAsset(store).contentVersion, 4);
});

test('undo finds the older text of a script that came in an archive and is only read now', (t) => {
  const store = openEditedProject(t, 'js');
  // The entry still pins `one.js`. As that file is gone, the lookup falls back to the same name
  // with the read-only ending.
  renameSync(join(store.assetDirectory, 'one.js'), join(store.assetDirectory, 'one.js.txt'));
  assert.ok(canvasHistoryStep(store, { expectedRevision: 3, action: 'undo' }).ok);
  assert.equal(readFileSync(readAsset(store).artifactPath, 'utf8'), 'older');
});

test('a text can be brought back after a clean-up has removed another file with the same text', (t) => {
  const store = openEditedProject(t);
  const copy = join(store.assetDirectory, 'copy.md');
  writeFileSync(copy, 'older');
  // An asset that is gone by now had brought this text into the project.
  store.image.db.run(
    'UPDATE asset_blobs SET artifact_path = ? WHERE sha256 = ?',
    copy,
    hashFile(copy).sha256,
  );
  const { confirmationToken } = planAssetBlobGc(store);
  // The one blob removed is the row that now names `copy.md`. The pinned `one.md` stays, and the
  // undo has to list its content again.
  assert.equal(purgeAssetBlobs(store, { confirm: true, confirmationToken }).removed.length, 1);

  assert.ok(canvasHistoryStep(store, { expectedRevision: 3, action: 'undo' }).ok);
  assert.equal(readFileSync(readAsset(store).artifactPath, 'utf8'), 'older');
});

test('a step to a text that is not what it was changes nothing', (t) => {
  // Rewrites the versions in the stored undo entry. `change` returns a list, so that a case can
  // also duplicate a version.
  const pinned = (store: ProjectStore, change: (version: FileContentVersion) => FileContentVersion[]) => {
    const [entry] = readStoredHistory(store).past;
    const { fileContentVersions: versions = [] } = entry as { fileContentVersions?: FileContentVersion[] };
    const fileContentVersions = versions.flatMap(change);
    const past = JSON.stringify([{ ...entry, fileContentVersions }]);
    store.image.db.run('UPDATE canvas_snapshots SET past_json = ?', past);
  };
  // Each case is a name, the damage and the message expected. `forged` differs from `older` in
  // digest and size; `twice` passes for the first version and fails at the second, before any
  // asset row is updated.
  const cases: [string, (store: ProjectStore) => void, RegExp][] = [
    ['altered', (store) => writeFileSync(join(store.assetDirectory, 'one.md'), 'forged'), /文件历史校验失败/],
    [
      'outside',
      (store) => pinned(store, (version) => [{ ...version, path: '../one.md' }]),
      /文件历史身份无效/,
    ],
    ['twice', (store) => pinned(store, (version) => [version, version]), /文件历史身份重复/],
    [
      'deleted',
      (store) =>
        store.image.db.run(
          "UPDATE assets SET metadata_json = json_set(metadata_json, '$.tombstoned', json('true'))",
        ),
      /文件已删除/,
    ],
  ];
  for (const [name, damage, message] of cases) {
    const store = openEditedProject(t);
    damage(store);
    // Taken after the damage, so that the comparison shows only what the refused step did.
    const before = contentsOf(store);
    assert.throws(() => canvasHistoryStep(store, { expectedRevision: 3, action: 'undo' }), message, name);
    assert.deepEqual(contentsOf(store), before, name);
  }
});
