/*
 * Checks how declared file formats are cleaned up and when two definitions get the same
 * registration key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { customNodeRegistrationKey, normalizeCustomNodeFormats } from './custom-nodes.ts';

test('formats are written alike, sorted and bounded', () => {
  // "*png" has no dot after the star, so the star stays and the pattern refuses it. The last entry
  // has 81 characters before trimming, one too many.
  const declared = ['*.PNG', ' .jpg ', 'png', 'tar.gz', '*png', 5, `a${' '.repeat(80)}`];
  assert.deepEqual(normalizeCustomNodeFormats(declared), ['jpg', 'png', 'tar.gz']);
  // Counts down from f99 to f50; sorting before the cut leaves f50 to f89.
  const many = Array.from({ length: 50 }, (_, index) => `f${99 - index}`);
  assert.deepEqual(normalizeCustomNodeFormats(many), many.toSorted().slice(0, 40));
  assert.deepEqual(normalizeCustomNodeFormats('png'), []);
});

test('documented definitions are one when they do the same, others when they also share a name', () => {
  const key = customNodeRegistrationKey;
  assert.equal(key({ name: 'A', description: 'd' }), key({ name: 'B', description: ' d ' }));
  assert.notEqual(key({ name: 'A' }), key({ name: 'B' }));
  assert.equal(key({}), key({ inputTypes: ['asset'], previewKind: '' }));
  // An empty list means no inputs, unlike a missing one, which means asset.
  assert.notEqual(key({}), key({ inputTypes: [] }));
  assert.notEqual(key({ inputTypes: ['mask', 'pose'] }), key({ inputTypes: ['pose', 'mask'] }));
});
