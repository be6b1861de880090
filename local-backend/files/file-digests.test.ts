/*
 * Checks that digests are remembered for each state of a file, taken anew after a change, and
 * dropped oldest first, on small files in a temporary folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createFileDigests } from './file-digests.ts';
import { hashFile } from './file-identity.ts';

test('a file is hashed once, and again after it was written', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-digests-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = (name: string) => join(folder, name);
  for (const name of ['a', 'b', 'c']) writeFileSync(path(name), name);
  const digests = createFileDigests(2);
  const first = await digests.digestOf(path('a'));
  assert.deepEqual(first, hashFile(path('a')));
  // The very same answer: nothing was read again.
  assert.equal(await digests.digestOf(path('a')), first);

  // The new content is one byte long like the old, so size alone can't tell the change.
  writeFileSync(path('a'), 'x');
  assert.deepEqual(await digests.digestOf(path('a')), hashFile(path('a')));
  // The map has a cap: what was hashed longest ago goes.
  const b = await digests.digestOf(path('b'));
  // With room for two, b has pushed out the first state of a; c now pushes out the second, so b
  // stays.
  await digests.digestOf(path('c'));
  assert.equal(await digests.digestOf(path('b')), b);
  await assert.rejects(digests.digestOf(path('missing')), { code: 'ENOENT' });
});
