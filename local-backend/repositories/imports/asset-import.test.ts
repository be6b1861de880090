/*
 * Checks the import of files into a project: which asset and node come out of it, what is refused,
 * and what is left on disk afterwards. Each test opens a project of its own and writes its source
 * files beside it. Some tests call the import directly on the store, while others go through a
 * manager on the same projects folder, where copying, locking and change events play a part.
 * Revisions matter throughout: the tests expect a fresh project to stand at 1 and a successful
 * batch to raise it by one, however many items it has.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { writePhonePhoto } from '../../assets/test-phone-photo.ts';
import { createBrowserImportStaging } from '../../files/browser-import-staging.ts';
import { hashFile } from '../../files/file-identity.ts';
import { readAssetRow, writeAssetRow } from '../assets/asset-rows.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import { createProjectStoreManager } from '../manager/manager.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { importAsset, importAssets } from './asset-import.ts';
import { removeAbandonedUploads } from './staged-content.ts';

/**
 * The default content of the sources. Tests compare stored files with it byte for byte.
 */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * A second call with the same name overwrites the file, so content that must differ within one
 * test needs a name of its own.
 */
function source(store: ProjectStore, name: string, content: string | Uint8Array = PNG): string {
  const folder = join(store.projectsRoot, '_sources');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

/**
 * The file is called a.jpg but holds PNG data, which lets the first test see that the content
 * decides the type. It is written even when another sourcePath is given, since the default is
 * worked out before the spread.
 */
const image = (
  store: ProjectStore,
  nodeId: string,
  more: Partial<AssetImportItem> = {},
): AssetImportItem => ({
  kind: 'image',
  nodeId,
  sourcePath: source(store, 'a.jpg'),
  ...more,
});

const filesOf = (store: ProjectStore) => readdirSync(store.assetDirectory);

/**
 * Reads the current revision each time, so imports in a row are never stale. An answer that isn't
 * ok becomes an exception; tests of stale revisions therefore call importAssets themselves.
 */
function importing(store: ProjectStore, ...items: AssetImportItem[]) {
  const answer = importAssets(store, { items, expectedRevision: readSnapshot(store)!.revision });
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

test('a file is stored once under what it really is, whoever shows it', (t) => {
  const store = openTestProject(t);
  const first = importing(store, image(store, 'one'), image(store, 'two', { sourceNodeId: 'one' }));
  // Both items go in with one write, from revision 1 to 2. The first creates the asset and the
  // second finds it.
  assert.deepEqual([first.revision, first.assetsCreated, first.assetsReused], [2, 1, 1]);
  const [one, two] = first.document.nodes.slice(-2) as [CanvasNode, CanvasNode];
  assert.equal(two.meta?.cloneOf, 'one');
  assert.equal(one.assetId, two.assetId);
  // Two boxes don't overlap when the second begins at or beyond the right or the lower edge of the
  // first.
  const isApart =
    two.position.x >= one.position.x + one.size.width || two.position.y >= one.position.y + one.size.height;
  assert.ok(isApart);
  assert.deepEqual(
    first.document.edges.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]),
    [['one', 'two']],
  );
  const asset = readAssetRow(store.image.db, one.assetId!)!;
  assert.deepEqual([asset.mimeType, asset.label, asset.status], ['image/png', 'a.jpg', 'ready']);
  // The extension follows the real type, while the label above keeps the name of the source.
  assert.match(String(asset.artifactPath), /\.png$/);
  assert.deepEqual(readFileSync(String(asset.artifactPath)), PNG);

  const again = importing(store, image(store, 'three'));
  assert.deepEqual([again.assetsCreated, again.placements[0]?.assetId], [0, one.assetId]);
  assert.equal(filesOf(store).length, 1);
  const summary = store.image.db.get('SELECT summary FROM ledger ORDER BY id DESC LIMIT 1')?.summary;
  // One node placed, no asset created: the ledger's text has to agree with the counts of the
  // answer.
  assert.equal(summary, '批量放置 1 个节点，新建 0 个资产');

  // With forceCopy the asset id that the caller chose stands, although the same content is stored
  // already.
  const copy = importing(store, image(store, 'four', { forceCopy: true, assetId: 'asset:own' }));
  assert.equal(copy.placements[0]?.assetId, 'asset:own');

  // The file of an asset may have been cut short or deleted: the import brings it back instead of showing nothing.
  for (const name of filesOf(store)) truncateSync(join(store.assetDirectory, name), 9);
  // Each stored file now has 9 bytes, so reusing one by its row alone would show a broken picture.
  // The node must end up at a complete file.
  const whole = importing(store, image(store, 'whole')).placements[0]!.assetId;
  assert.deepEqual(readFileSync(String(readAssetRow(store.image.db, whole)!.artifactPath)), PNG);
  for (const name of filesOf(store)) rmSync(join(store.assetDirectory, name));
  // With all files gone there is nothing to reuse, so this counts as a new asset although rows
  // with the same content are still there.
  assert.equal(importing(store, image(store, 'five')).assetsCreated, 1);
});

test('files that people write in are their own, however equal they are', (t) => {
  const store = openTestProject(t);
  const text = (name: string, more: Partial<AssetImportItem> = {}): AssetImportItem => ({
    kind: 'file',
    nodeId: name,
    sourcePath: source(store, `${name}.srt`, '1\n00:00:00,000 --> 00:00:01,000\nDawn\n'),
    ...more,
  });
  // Equal subtitles in one batch become two assets. Sharing one would let an edit of the Chinese
  // text change the English one.
  const { assetsCreated, placements } = importing(store, text('zh'), text('en'));
  assert.deepEqual([assetsCreated, new Set(placements.map(({ assetId }) => assetId)).size], [2, 2]);
  // Holds across batches too: the third import makes a third file.
  assert.equal(importing(store, text('fr')).assetsCreated, 1);
  assert.equal(filesOf(store).length, 3);
  // Who names an asset of the same content means that one.
  const again = importing(store, text('shown-again', { assetId: placements[0]!.assetId }));
  assert.equal(again.placements[0]!.assetId, placements[0]!.assetId);
});

test('an empty node takes a file in and stays what it was otherwise', (t) => {
  const empty: CanvasNode = {
    id: 'empty',
    type: 'image',
    position: { x: 40, y: 50 },
    size: { width: 300, height: 200 },
    zIndex: 3,
    data: { status: 'idle', slots: [], prompt: '雨夜' },
  };
  const store = openTestProject(t, canvas(empty, textNode('b')));
  // Without replaceEmptyNode the id of an existing node is refused, even if that node is empty.
  assert.throws(() => importing(store, image(store, 'empty')), { message: 'asset_import_identity_exists' });
  // Revision 1 is still right here, because the refused import above wrote nothing.
  const answer = importAsset(store, {
    ...image(store, 'empty', { replaceEmptyNode: true }),
    expectedRevision: 1,
  });
  assert.ok(answer.ok);
  // The filled node is looked for at the end of the list, where imported nodes stand.
  const node = answer.document.nodes.at(-1)!;
  // Place, size, zIndex and the prompt are the user's and must survive; the status is what
  // changes, from idle to ready.
  assert.deepEqual(
    [node.id, node.position, node.size, node.zIndex, node.data.prompt, node.data.status],
    ['empty', empty.position, empty.size, 3, '雨夜', 'ready'],
  );
  assert.deepEqual([answer.nodeId, answer.assetId], ['empty', node.assetId]);
  // The same call is refused once the node holds a file: the option fills empty nodes and doesn't
  // replace pictures.
  assert.throws(() => importing(store, image(store, 'empty', { replaceEmptyNode: true })), {
    message: 'asset_import_identity_exists',
  });
});

test('what an import refuses leaves neither a file nor a row', (t) => {
  const store = openTestProject(t);
  const before = contentsOf(store);
  // Each object overrides fields of an otherwise valid image item, so the code that is thrown
  // comes from that one change.
  const cases: [code: string, item: object][] = [
    ['asset_import_invalid', { sourcePath: 'a.png' }],
    ['asset_import_invalid', { position: { x: Number.NaN, y: 0 } }],
    ['asset_import_invalid', { nodeId: '../x' }],
    ['asset_import_attachment_invalid', { attachOnly: true, sourceNodeId: 'a' }],
    ['asset_import_source_node_invalid', { sourceNodeId: 'later' }],
    ['asset_import_source_missing', { sourcePath: '/nowhere/a.png' }],
    ['asset_import_size_invalid', { sourcePath: source(store, 'empty.png', '') }],
    ['asset_import_extension_invalid', { sourcePath: source(store, 'a.svg', '<svg/>') }],
    ['asset_import_replace_target_missing', { replaceEmptyNode: true }],
    ['asset_import_identity_exists', { nodeId: 'a' }],
    ['asset_import_identity_invalid', { sha256: 'a'.repeat(64), byteSize: PNG.length }],
  ];
  for (const [code, item] of cases) {
    // A valid item with a copy of its own goes first. So the check of the files also shows that a
    // good item leaves nothing behind when a later one sinks the batch.
    const items = [image(store, 'first', { forceCopy: true }), image(store, 'new', item)];
    assert.throws(() => importing(store, ...items), { message: code }, code);
    assert.deepEqual(filesOf(store), [], code);
  }
  // A batch needs at least one item, and 101 are too many.
  for (const items of [[], Array.from({ length: 101 }, () => image(store, 'x'))]) {
    assert.throws(() => importing(store, ...items), { message: 'asset_import_batch_invalid' });
  }
  assert.deepEqual(contentsOf(store), before);
});

test('when the project cannot be saved, no file of the import stays', (t) => {
  const store = openTestProject(t);
  const before = contentsOf(store);
  const away = `${store.databasePath}.away`;
  renameSync(store.databasePath, away);
  // A folder that isn't empty now stands at the path of the database, so a file can't be put there
  // and saving fails after the import has begun.
  mkdirSync(join(store.databasePath, 'in-the-way'), { recursive: true });
  assert.throws(() => importAssets(store, { items: [image(store, 'one')], expectedRevision: 1 }));
  // The real database has to be back before its contents can be compared.
  rmSync(store.databasePath, { recursive: true });
  renameSync(away, store.databasePath);
  assert.deepEqual(filesOf(store), []);
  assert.deepEqual(contentsOf(store), before);
});

test('a digest that the caller knows spares the copy, but not the check of the size', async (t: TestContext) => {
  const store = openTestProject(t);
  const { sha256, size } = importing(store, image(store, 'one')).placements[0]!;
  const known = { sha256, byteSize: size };
  // As long as the known picture but all zeros, so it isn't a picture at all. That the import
  // succeeds and creates nothing shows that the given digest was relied on and the content wasn't
  // examined.
  const unreadable = source(store, 'sparse.png', Buffer.alloc(size));
  assert.equal(importing(store, image(store, 'two', { ...known, sourcePath: unreadable })).assetsCreated, 0);
  // Twice the length under the same digest and size: the size of the file is still compared with
  // the one given.
  const longer = source(store, 'longer.png', Buffer.concat([PNG, PNG]));
  assert.throws(() => importing(store, image(store, 'three', { ...known, sourcePath: longer })), {
    message: 'asset_import_identity_invalid',
  });
});

test('a result whose import died before it was recorded can still come in', (t) => {
  const store = openTestProject(t);
  // Cuts "asset:" off the id to name the node, so "asset:half" is shown by node "half". Returns
  // the bytes at the path that the node itself names.
  const imported = (assetId: string) =>
    readFileSync(
      importing(store, image(store, assetId.slice(6), { assetId, forceCopy: true })).document.nodes.at(-1)!
        .data.artifactPath as string,
    );
  mkdirSync(store.assetDirectory, { recursive: true });
  // One leftover is complete, the other lacks its first nine bytes.
  for (const [name, left] of [
    ['same', PNG],
    ['half', PNG.subarray(9)],
  ] as const) {
    // Puts a file under the name that belongs to the asset id, with no row for it, as an import
    // that was broken off would leave it.
    writeFileSync(join(store.assetDirectory, `asset_${name}.png`), left);
    // For "half" the node must show the whole picture while the leftover keeps its bytes, so the
    // import has to take another name there.
    assert.deepEqual(imported(`asset:${name}`), PNG);
    assert.deepEqual(
      readFileSync(join(store.assetDirectory, `asset_${name}.png`)),
      left,
      'nothing is written over',
    );
  }
});

test('a phone’s photo comes in as a picture, under its own name', async (t: TestContext) => {
  const store = openTestProject(t);
  const manager = createProjectStoreManager(store.projectsRoot);
  t.after(() => manager.close());
  const path = source(store, 'upload');
  writePhonePhoto(path, ['-f', 'lavfi', '-i', 'testsrc'], { width: 100, height: 80, tile: 64 });
  // Digest and size are those of the upload as it arrived, not of the JPEG that is stored in the
  // end.
  const { sha256, size: byteSize } = hashFile(path);
  const item = {
    kind: 'image' as const,
    nodeId: 'photo',
    sourcePath: path,
    label: '海边.HEIC',
    sha256,
    byteSize,
  };
  assert.ok((await manager.importAssets('film', { items: [item], expectedRevision: 1 })).ok);
  const [asset] = await manager.listAssets('film');
  // The label keeps its name but takes the extension of the stored type.
  assert.deepEqual([asset!.label, asset!.mimeType], ['海边.jpg', 'image/jpeg']);
  assert.match(String(asset!.artifactPath), /\.jpg$/);
});

test('files are copied before the project is locked, and what was not used goes', async (t: TestContext) => {
  const store = openTestProject(t);
  const manager = createProjectStoreManager(store.projectsRoot);
  t.after(() => manager.close());
  const path = source(store, 'large.mov', Buffer.alloc(8 * 1024 ** 2, 7));
  const item = (nodeId: string): AssetImportItem => ({ kind: 'video', nodeId, sourcePath: path });
  const order: string[] = [];
  const batch = { items: [item('one')], expectedRevision: 1 };
  // Not awaited, so that opening the project below runs while the import is under way.
  const imported = manager.importAssets('film', batch).finally(() => order.push('imported'));
  await manager.openProject('film').finally(() => order.push('opened'));
  assert.ok((await imported).ok);
  // The project could be opened before the import was done. Copying 8 MiB under the lock would
  // have made the opening wait.
  assert.deepEqual(order, ['opened', 'imported']);
  const [name, ...others] = filesOf(store) as [string];
  assert.deepEqual([statSync(join(store.assetDirectory, name)).size, others], [8 * 1024 ** 2, []]);

  // The project stands at 2 by now, so revision 1 is stale. That is answered with ok false,
  // whereas the taken node id below rejects.
  assert.equal((await manager.importAssets('film', { ...batch, items: [item('two')] })).ok, false);
  await assert.rejects(manager.importAssets('film', { ...batch, expectedRevision: 2 }), {
    message: 'asset_import_identity_exists',
  });
  // Neither attempt adds a file: what was copied ahead for them is gone again, and the file of the
  // first import stays.
  assert.deepEqual(filesOf(store), [name]);
});

test('a film from the browser has one name once it is told of: its stream outlasts the end of the download', async (t) => {
  const store = openTestProject(t);
  const manager = createProjectStoreManager(store.projectsRoot);
  t.after(() => manager.close());
  const sourcePath = join(createBrowserImportStaging(store.projectsRoot), 'film.mp4');
  writeFileSync(sourcePath, 'frames');
  const names: number[] = [];
  // Counts the names of each stored file at the moment the change is told, not after the import
  // has returned.
  manager.onChanged(() => {
    for (const name of filesOf(store)) names.push(statSync(join(store.assetDirectory, name)).nlink);
  });
  const metadata = { provenance: { source: 'browser-extension' } };
  const items: AssetImportItem[] = [{ kind: 'video', nodeId: 'film', sourcePath, metadata }];
  assert.ok((await manager.importAssets('film', { items, expectedRevision: 1 })).ok);
  // One event saw one file with a single name. If the staged film were still linked to it, the
  // count would be 2.
  assert.deepEqual(names, [1]);
});

test('what took long to make is saved whatever was edited meanwhile, as long as its source is there', async (t) => {
  const store = openTestProject(t);
  // Raises the revision to 2, which makes the expectedRevision of 1 in the late imports stale.
  importing(store, image(store, 'edited'));
  const late = (item: AssetImportItem) =>
    importAssets(store, { items: [item], expectedRevision: 1, onAnyRevision: true });
  const answer = late(image(store, 'late', { sourceNodeId: 'edited' }));
  assert.ok(answer.ok);
  // The late picture is added to the current document, so the node that came in meanwhile is still
  // there.
  assert.deepEqual(
    answer.document.nodes.slice(-2).map(({ id }) => id),
    ['edited', 'late'],
  );
  // onAnyRevision waives the revision but not the source node, which must exist in the current
  // document.
  assert.throws(() => late(image(store, 'later', { sourceNodeId: 'gone' })), {
    message: 'asset_import_source_node_invalid',
  });
});

test('uploads that nobody committed go after a week', (t) => {
  const staging = mkdtempSync(join(tmpdir(), 'fabrio-staging-'));
  t.after(() => rmSync(staging, { recursive: true, force: true }));
  for (const name of ['old', 'new', 'unsaved']) {
    mkdirSync(join(staging, name));
    writeFileSync(join(staging, name, 'a.png'), PNG);
  }
  // The user was told that this picture is kept until it can be saved.
  writeFileSync(join(staging, 'unsaved', 'recovery.json'), '{}');
  // Thirty days back, in seconds as utimesSync takes them. This comes after the files are written,
  // because adding a file to a folder renews the folder's time.
  const lastMonth = Date.now() / 1000 - 30 * 86_400;
  for (const name of ['old', 'unsaved']) utimesSync(join(staging, name), lastMonth, lastMonth);
  removeAbandonedUploads(staging);
  // "unsaved" is as old as "old" but stays because of its recovery.json.
  assert.deepEqual(readdirSync(staging).sort(), ['new', 'unsaved']);
});

test('a picture that was made for a card keeps that others may have written there: it is called after it', (t) => {
  const store = openTestProject(t, canvas(textNode('own'), textNode('led', { ofOthers: true })));
  const { db } = store.image;
  // Put there by its number: the card itself says nothing, but the file is called after others.
  const { assetId } = importing(store, image(store, 'placed')).placements[0]!;
  // Marks the asset alone. The node "placed" gets no mark of its own, so the import has to look at
  // the asset behind the card.
  writeAssetRow(db, assetId, { ...readAssetRow(db, assetId), ofOthers: true }, 1);
  // For "own" the second entry is absent, so isLed is undefined: the mark must be missing, not
  // false.
  for (const [sourceNodeId, isLed] of [['own'], ['led', true], ['placed', true]] as const) {
    // The id at the end makes each content different. Otherwise the imports would reuse the asset
    // of "placed", which has the mark already.
    const content = Buffer.concat([PNG, Buffer.from(sourceNodeId)]);
    const sourcePath = source(store, `${sourceNodeId}.png`, content);
    const { placements, document } = importing(
      store,
      image(store, `${sourceNodeId}-made`, { sourcePath, sourceNodeId }),
    );
    const made = readAssetRow(db, placements[0]!.assetId);
    const card = document.nodes.find(({ id }) => id === placements[0]!.nodeId);
    // Both the asset's row and the new card must carry the mark, so that it also passes on from
    // either of them.
    assert.deepEqual([made?.ofOthers, card?.data.ofOthers], [isLed, isLed], sourceNodeId);
  }
  assert.equal(readAssetRow(db, 'node:led')?.ofOthers, true);
});
