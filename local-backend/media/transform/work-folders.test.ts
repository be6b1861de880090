/*
 * Checks, on real folders in a temporary root, which neighbours are swept away when a work folder
 * is made.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createWorkFolders } from './work-folders.ts';

test('what a dead process left behind goes, and nothing that is in use or of others', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-work-'));
  t.after(() => rmSync(root, { recursive: true }));
  const [old, recent, own] = ['a', 'b', 'c'].map((letter) => letter.repeat(32)) as [string, string, string];
  for (const name of [old, recent, 'notes']) {
    mkdirSync(join(root, name));
    writeFileSync(join(root, name, 'film.mp4'), 'x');
  }
  // Writing film.mp4 renews a folder's time, so both are dated back to 1970 only afterwards.
  // 'notes' is then just as old, and stays because its name isn't 32 hexadecimal digits.
  for (const name of [old, 'notes']) utimesSync(join(root, name), 0, 0);
  assert.equal(createWorkFolders(root)(own), join(root, own));
  assert.deepEqual(readdirSync(root).sort(), [recent, own, 'notes']);
});
