/*
 * Checks that reading a node's data hides damaged members without changing what is stored, and
 * that repeated reads give the same object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dataOf, readNodeData } from './node-data.ts';

test('damaged members of a node are read as absent, and stay stored as they are', () => {
  const stored = { title: 7, slots: [{ url: 'a' }, null, { id: 's', status: [] }], somethingLater: [1] };
  const node = { type: 'image' as const, data: stored };
  const { title, slots } = dataOf(node);
  assert.deepEqual(
    [title, slots],
    [undefined, [{ id: '', url: 'a' }, { id: '' }, { id: 's', status: undefined }]],
  );
  assert.equal(stored.title, 7);
  assert.equal(dataOf(node), dataOf(node), 'cards that ask again get the same object');
  // With nothing damaged no copy is made: the stored object itself comes back, unknown names
  // included.
  const sound = { title: 'Sea', slots: [{ id: 's' }], somethingLater: [1] };
  assert.equal(readNodeData(sound), sound);
  assert.deepEqual([dataOf(undefined), readNodeData([1])], [{}, {}]);
});
