/*
 * Backdates folders to 1970 so that they look abandoned, then makes a new work folder, which is
 * what sets off the clean-up of its neighbours. The list of the root afterwards tells what went.
 * The first round uses no prefix, the second `image-`, both in the same root.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createWorkFolders, newWorkFolder } from './work-folders.ts';

test('what a dead process left behind goes, and nothing that is in use, of others, or finished but not saved', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-work-'));
  t.after(() => rmSync(root, { recursive: true }));
  // Letters that are hexadecimal digits, so that the names count as those of work folders.
  const [old, recent, own] = ['a', 'b', 'c'].map((letter) => letter.repeat(32)) as [string, string, string];
  for (const name of [old, recent, 'notes']) {
    mkdirSync(join(root, name));
    writeFileSync(join(root, name, 'film.mp4'), 'x');
  }
  for (const name of [old, 'notes']) {
    for (const path of [join(root, name, 'film.mp4'), join(root, name)]) utimesSync(path, 0, 0);
  }
  assert.equal(createWorkFolders(root)(own), join(root, own));
  assert.deepEqual(readdirSync(root).sort(), [recent, own, 'notes']);

  const staged = [old, recent].map((name) => `image-${name}`) as [string, string];
  for (const name of staged) mkdirSync(join(root, name));
  writeFileSync(join(root, staged[1], 'recovery.json'), '{}');
  // Set last, because writing `recovery.json` into a folder renews its time.
  for (const name of staged) utimesSync(join(root, name), 0, 0);
  newWorkFolder(root, 'image-', own);
  assert.deepEqual(readdirSync(root).sort(), [recent, own, staged[1], `image-${own}`, 'notes']);
});
