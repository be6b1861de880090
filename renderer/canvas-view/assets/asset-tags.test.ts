/*
 * Checks how a typed line is split into tags when known tags contain separators themselves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { tagsIn } from './asset-tags.ts';

test('a tag that holds a comma stays whole when others are written beside it', () => {
  const known = ['Paris', 'Paris, 1920', 'night'];
  assert.deepEqual(tagsIn('Paris, Paris, 1920, night, sea；dusk,', known), [
    'Paris',
    'Paris, 1920',
    'night',
    'sea',
    'dusk',
  ]);
  // The known tag fits the start, but an s follows it instead of a separator, so the comma splits.
  assert.deepEqual(tagsIn('Paris, 1920s', known), ['Paris', '1920s']);
  assert.deepEqual(tagsIn(' ，海边，黄昏 ', []), ['海边', '黄昏']);
});
