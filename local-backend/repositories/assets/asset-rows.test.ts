/*
 * Runs the asset rows against a database built from the store's own schema, with no project around
 * it. A helper bundles one database with functions that sync a canvas at a chosen time, insert a
 * raw row and read the rows back as short tuples. Within a test the calls build on earlier rows,
 * so their order matters, and the small numbers passed as the time tell which sync last wrote a
 * row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { createStoreSchema } from '../database/schema.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { contentKey, registerAssetBlob, reusableAssetByContent, syncAssetRows } from './asset-rows.ts';

function catalogue() {
  const db = new ProjectDatabase();
  createStoreSchema(db);
  return {
    db,
    sync: (now: number, hiddenAssetIds: string[], ...nodes: CanvasNode[]) =>
      syncAssetRows(db, { ...canvas(...nodes), hiddenAssetIds }, now),
    // Time 0 marks a row that no sync has written yet.
    add: (id: string, metadata: string) => db.run('INSERT INTO assets VALUES (?, ?, 0)', id, metadata),
    rows: () =>
      db
        .all<{ metadata_json: string; updated_at: number }>('SELECT metadata_json, updated_at FROM assets')
        .map(({ metadata_json, updated_at }) => {
          const { assetId, sourceNodeId, hidden, tombstoned } = JSON.parse(metadata_json);
          return [assetId, sourceNodeId, hidden, tombstoned, updated_at];
        }),
  };
}

test('the catalogue follows the nodes of the canvas, and touches only what changed', () => {
  const { sync, add, rows } = catalogue();
  // This row has no hidden member, and undefined differs from false, so the first sync writes it
  // once at time 1.
  add('asset:own', JSON.stringify({ assetId: 'asset:own', lifecycle: 'independent' }));
  const own = { ...textNode('own'), assetId: 'asset:own' };
  const copy = { ...textNode('copy'), meta: { cloneOf: 'a' } };
  // Two nodes of one asset that nobody imported share its row.
  const twins = ['b', 'c'].map((id) => ({ ...textNode(id), assetId: 'shared' }));

  sync(1, [], textNode('a'), own, copy, ...twins);
  const first = [
    ['asset:own', undefined, false, undefined, 1],
    ['node:a', 'a', false, false, 1],
    ['shared', 'c', false, false, 1],
  ];
  assert.deepEqual(rows(), first);
  // The same canvas at time 2 leaves every row at 1, because the comparison puts the row's own
  // time into the expected text.
  sync(2, [], textNode('a'), own, copy, ...twins);
  assert.deepEqual(rows(), first);

  sync(3, ['asset:own'], own);
  const buried = [
    ['asset:own', undefined, true, undefined, 3],
    ['node:a', 'a', true, true, 3],
    ['shared', 'c', true, true, 3],
  ];
  assert.deepEqual(rows(), buried);
  // The scan leaves buried rows out, so node a is written afresh over its old row, while the
  // shared row stays buried at time 3.
  sync(4, ['asset:own'], own, textNode('a'));
  assert.deepEqual(rows(), [buried[0], ['node:a', 'a', false, false, 4], buried[2]]);
});

test('a row that cannot be read is nobody else’s to write over', () => {
  const { db, sync, add } = catalogue();
  add('broken', '{');
  // An unreadable row that no node names is passed over without an error.
  sync(1, [], textNode('a'));
  assert.throws(() => sync(2, [], { ...textNode('b'), assetId: 'broken' }), SyntaxError);
  assert.equal(db.get("SELECT metadata_json FROM assets WHERE asset_id = 'broken'")?.metadata_json, '{');
});

test('equal bytes are found again, empty ones never', () => {
  const { db, add } = catalogue();
  const sha256 = 'AB'.repeat(32);
  const image = { kind: 'image', lifecycle: 'independent', sha256, size: 10, artifactPath: '/first' };
  const registered = registerAssetBlob(db, image);
  assert.equal(registerAssetBlob(db, { ...image, artifactPath: '/second' }).blobId, registered.blobId);
  assert.equal(db.get('SELECT artifact_path FROM asset_blobs')?.artifact_path, '/first');
  // Size 0 is accepted for kind file alone, so this image comes back without a blobId.
  assert.equal(registerAssetBlob(db, { ...image, size: 0 }).blobId, undefined);
  add('gone', JSON.stringify({ ...registered, assetId: 'gone', tombstoned: true }));
  assert.equal(reusableAssetByContent(db, sha256, 10), null);
  add('kept', JSON.stringify({ ...registered, assetId: 'kept' }));
  // The stored digest is in upper case and the one asked for in lower case; both sides are lowered
  // before they are compared.
  assert.equal(reusableAssetByContent(db, sha256.toLowerCase(), 10)?.assetId, 'kept');
  for (const size of [0, -1, 1.5]) assert.equal(contentKey(sha256, size), null);
});
