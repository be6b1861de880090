/*
 * Checks which hint wins when an asset's kind and MIME type are inferred from its declared type,
 * MIME type and path.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inferAssetKind, inferAssetMimeType } from './media-types.ts';

test('what is declared counts first, then the MIME type, then the name', () => {
  // The last path, '.png', is all name and no extension to extname, so nothing is left but 'file'.
  const cases = [
    ['video', 'image/png', 'a.png', 'video'],
    ['file', 'audio/x-new', 'a.png', 'audio'],
    ['file', undefined, '/music/SONG.OPUS', 'audio'],
    ['file', 'model/gltf-binary', 'a.glb', 'file'],
    ['toString', null, 'a', 'toString'],
    ['', '', '.png', 'file'],
  ] as const;
  for (const [declared, mimeType, path, kind] of cases) {
    assert.equal(inferAssetKind(declared, mimeType, path), kind, path);
  }
  // Without a slash, 'png' is no MIME type, so the name decides, whatever its case.
  assert.equal(inferAssetMimeType('png', 'a.JPG'), 'image/jpeg');
  assert.equal(inferAssetMimeType(undefined, 'a.avi'), 'application/octet-stream');
});
