/*
 * Only shipped paths gain a leading dot; '/files/id/x' and the empty path come back unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toRelativeAssetPath } from './application-assets.ts';

test('shipped files are found beside the page', () => {
  const paths = ['/assets/a.png', '/favicon.png', '/files/id/x', ''];
  assert.deepEqual(paths.map(toRelativeAssetPath), ['./assets/a.png', './favicon.png', '/files/id/x', '']);
});
