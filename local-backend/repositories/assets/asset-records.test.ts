/*
 * Exercises creating, moving, replacing and counting the catalogue's records against a project
 * opened anew for each test. That project starts at revision 1 with two nodes on its canvas.
 * Writes name the revision they expect, so tests either count on from 1 by hand or read the
 * current one from the snapshot. Results are checked through the reading functions and, where
 * these don't show enough, through the database itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readSnapshot } from '../canvases/snapshots.ts';
import { addCanvas, canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import { readProjectCoverAssets } from '../projects/project-list.ts';
import { registerEpochs } from '../writes/generated-output-epochs.ts';
import { transact } from '../writes/transact.ts';
import { assetCreate, assetTransition, getAsset, listAssets, upsertAsset } from './asset-records.ts';

test('an asset goes through its states, and keeps when it was made', (context) => {
  const store = openTestProject(context);
  // The metadata claims a status, lifecycle and creation time, but assetCreate spreads its own
  // values last; of these four fields just the label gets through.
  const created = assetCreate(store, {
    assetId: 'take-1',
    metadata: { label: '第一条', status: 'ready', lifecycle: 'projection', createdAt: 1 },
    expectedRevision: 1,
  });
  assert.deepEqual(created, { ok: true, projectId: 'film', revision: 2, ledgerId: 2 });
  const { createdAt } = getAsset(store, 'take-1')!;
  assert.ok(createdAt! > 1);

  // Reads the revision at the time of the call, so successful moves can follow one another without
  // counting.
  const move = (status: unknown, metadata?: object) =>
    assetTransition(store, {
      assetId: 'take-1',
      status,
      metadata,
      expectedRevision: readSnapshot(store)!.revision,
    });
  // From 'created' to 'ready' is a listed step. The status and createdAt inside the metadata lose
  // to the real ones, while width is merged in.
  assert.equal(move('ready', { status: 'failed', createdAt: 2, width: 640 }).ok, true);
  const { label, status, lifecycle, width, ...asset } = getAsset(store, 'take-1')!;
  assert.deepEqual([label, status, lifecycle, width], ['第一条', 'ready', 'independent', 640]);
  assert.equal(asset.createdAt, createdAt);

  const before = contentsOf(store);
  const invalid = /^Error: asset_transition_invalid$/;
  assert.throws(() => move('ready'), invalid);
  // The list of next statuses is searched by identity, so an array that holds the right word is
  // not that word.
  assert.throws(() => move(['deleted']), invalid);
  assert.deepEqual(contentsOf(store), before);
  assert.equal(move('deleted').ok, true);
  // 'deleted' has no entry among the next statuses, so nothing leads out of it.
  assert.throws(() => move('created'), invalid);
});

test('ids are taken once, also by the rows of nodes, which nobody else moves', (context) => {
  const store = openTestProject(context);
  const create = (assetId: unknown) => () => assetCreate(store, { assetId, expectedRevision: 1 });
  // The id fits the pattern, colon included; it is refused because the row of node a already has
  // it.
  assert.throws(create('node:a'), /^Error: asset_already_exists$/);
  assert.throws(create('-a'), /^Error: asset_id_invalid$/);
  const move = (assetId: string) => () =>
    assetTransition(store, { assetId, status: 'deleted', expectedRevision: 1 });
  assert.throws(move('node:a'), /^Error: asset_transition_invalid$/);
  assert.throws(move('gone'), /^Error: asset_not_found$/);
  // The string '1' does not match revision 1. The bad id raises no error here, because the
  // conflict is answered before the id is looked at.
  const stale = assetCreate(store, { assetId: '-a', expectedRevision: '1' });
  assert.deepEqual([stale.ok, !stale.ok && stale.current.document.nodes.length], [false, 2]);
});

test('an upsert replaces the record as it is given, and a waiting generation learns of it', (context) => {
  const store = openTestProject(context);
  registerEpochs(store, { assetIds: ['a:1'] });
  const upsert = (request: object) =>
    upsertAsset(store, { assetId: 'a:1', expectedRevision: readSnapshot(store)!.revision, ...request });
  upsert({ metadata: { lifecycle: 'independent', label: 'old', url: 'x' } });
  // Leaves out lifecycle and url, which must then be gone, and carries a different assetId. The
  // row is still found under a:1, but its references are counted for 'other'.
  upsert({ metadata: { assetId: 'other', label: 'new' }, action: 'asset.settle', summary: '完成' });
  assert.deepEqual(getAsset(store, 'a:1'), { assetId: 'other', label: 'new', referenceCount: 0 });
  const { db } = store.image;
  const entries = db.all('SELECT action, summary FROM ledger ORDER BY id DESC LIMIT 2');
  assert.deepEqual(
    entries.map(({ action, summary }) => [action, summary]),
    [
      ['asset.settle', '完成'],
      ['asset.upsert', '登记资产 a:1'],
    ],
  );
  // Two upserts of the registered asset have been noted, one step each.
  const epoch = db.get('SELECT value FROM meta WHERE key LIKE ?', 'generated_output_asset_epoch:%');
  assert.equal(epoch?.value, '2');
  assert.throws(() => upsert({ action: 'canvas.activate' }), /^Error: project_reserved_audit_action$/);
  // An upsert demands an id that isn't blank, not the stricter pattern of assetCreate.
  assert.throws(() => upsert({ assetId: ' ' }), /^Error: asset_id_invalid$/);
});

test('the first image of a project becomes its cover', (context) => {
  const store = openTestProject(context);
  const cover = () => readProjectCoverAssets(store.projectDirectory, 'film').map(({ assetId }) => assetId);
  assert.deepEqual(cover(), []);
  assetCreate(store, { assetId: 'photo', metadata: { kind: 'image' }, expectedRevision: 1 });
  assert.deepEqual(cover(), ['photo']);
  // The upsert replaces the kind, which leaves the project without an image and so without a
  // cover.
  upsertAsset(store, { assetId: 'photo', metadata: { kind: 'file' }, expectedRevision: 2 });
  assert.deepEqual(cover(), []);
});

test('references are counted on the addressed canvas', (context) => {
  const store = openTestProject(context);
  const create = assetCreate(store, { assetId: 'photo', expectedRevision: 1 });
  assert.equal(create.ok, true);
  const users = ['a', 'b'].map((id) => ({ ...textNode(id), assetId: 'photo' }));
  transact(store, { expectedRevision: 2, document: canvas(...users) });
  const other = addCanvas(store, 'other');
  // Both readers work out the count on their own, so both are asked.
  const counts = (view: typeof store) => [
    getAsset(view, 'photo')?.referenceCount,
    listAssets(view).find(({ assetId }) => assetId === 'photo')?.referenceCount,
  ];
  assert.deepEqual(counts(store), [2, 2]);
  // The record is visible from the other canvas too, but that canvas has no node that uses it.
  assert.deepEqual(counts(other), [0, 0]);
  assert.equal(getAsset(store, 'unknown'), undefined);
});
