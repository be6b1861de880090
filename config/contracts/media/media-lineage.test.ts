/*
 * A table of paths pins what is shown of each, then one record pins which fields survive, and two
 * byte samples pin the format. The results are compared exactly, so a field that ought to be
 * dropped fails the test as soon as it appears.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaLineageFields, mediaLineageFormat, mediaLineagePath } from './media-lineage.ts';

test('the account of media names no folder of anybody’s machine', () => {
  const cases: [path: string, shown: string][] = [
    ['job/a.png?x', 'job/a.png'],
    ['/home/anna/a.png', '<external>/a.png'],
    ['C:\\Users\\Anna\\a.png', '<external>/a.png'],
    ['job/../../a.png', '<external>/a.png'],
    ['https://media.test/a.png', '<remote>'],
    ['data:image/png;base64,x', '<inline>'],
    ['asset:a', '<asset-reference>'],
    ['magnet:a', '<external-reference>'],
    ['a'.repeat(300), 'a'.repeat(192)],
  ];
  for (const [path, shown] of cases) assert.equal(mediaLineagePath(path), shown);
  // Neither the size nor the digest may come through: -1 is below zero, and a digest counts only
  // beside the status 'full'.
  const output = { hashStatus: 'size-limit' as const, sizeBytes: -1, sha256: 'a'.repeat(64) };
  const fields = mediaLineageFields({
    stage: 'two words',
    durationMs: -1,
    declaredMime: 'image/png',
    output,
  });
  assert.deepEqual(fields, {
    schema: 1,
    stage: 'unknown',
    declaredMime: 'image/png',
    outputHashStatus: 'size-limit',
  });
  assert.equal(mediaLineageFormat(new Uint8Array()), 'unknown');
  assert.equal(mediaLineageFormat(Buffer.from('\0\0\0 ftypavif')), 'avif');
});
