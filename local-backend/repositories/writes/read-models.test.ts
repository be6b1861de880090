/*
 * Checks that asset rows are brought back in step when a remembered sync no longer describes them:
 * once after a rollback, once after a direct change to a row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssetRow, writeAssetRow } from '../assets/asset-rows.ts';
import { savedWrite, Unchanged } from '../database/saved-write.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { syncReadModels } from './read-models.ts';
import { canonicalPatch, transact } from './transact.ts';

test('the rows follow the canvas, whatever happened to them since the edit before', (context) => {
  const store = openTestProject(context, canvas(textNode('a')));
  const { db } = store.image;
  const label = () => readAssetRow(db, 'node:a')?.label;
  const renamed = canvas(textNode('a', { title: 'new' }));
  savedWrite<void>(store, () => {
    syncReadModels(store, renamed, Date.now());
    assert.equal(label(), 'new');
    return new Unchanged(undefined);
  });
  // The rollback undid the row, though the sync had already remembered the renamed document as
  // shown. The next write passes that same document and must still sync.
  assert.equal(label(), 'a');
  transact(store, { expectedRevision: 1, document: renamed });
  assert.equal(label(), 'new');

  savedWrite(store, () => writeAssetRow(db, 'node:a', { lifecycle: 'projection', label: 'other' }, 0));
  const patch = [{ op: 'replace' as const, path: '/nodes/0/position', value: { x: 1, y: 1 } }];
  // Moving a node changes nothing that its row shows, so only the altered row itself can cause
  // this sync.
  canonicalPatch(store, { expectedRevision: 2, patch });
  assert.equal(label(), 'new');
});
