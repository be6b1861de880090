/*
 * Checks that a new storage root is open to its owner alone, and that a later start leaves rights
 * alone which the owner has changed since.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureStorageRoot } from './application-folders.ts';

const isForWindows = process.platform === 'win32';

test('other users of the machine read no projects, unless their owner lets them', {
  skip: isForWindows,
}, async () => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-home-'));
  try {
    const root = join(home, 'Documents/Fabrio/projects');
    const rights = () => statSync(root).mode & 0o777;
    await ensureStorageRoot(root);
    assert.equal(rights(), 0o700);
    chmodSync(root, 0o755);
    // `mkdir` applies its mode only to a folder that it creates.
    await ensureStorageRoot(root);
    assert.equal(rights(), 0o755);
  } finally {
    rmSync(home, { recursive: true });
  }
});
