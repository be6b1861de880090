import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { finding } from '../../config/contracts/failure.ts';
import { takeOwnedLock } from './lock-markers.ts';

test('a lock is held while its process runs, and not by a later one that has got its number', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-owned-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const lock = join(folder, 'work', 'active.lock');
  takeOwnedLock(lock, finding('held'));
  assert.throws(() => takeOwnedLock(lock, finding('held')), { message: 'held' });

  // After a restart in a container the program often has the number that it had before.
  writeFileSync(lock, JSON.stringify({ pid: process.pid }));
  utimesSync(lock, 1, 1);
  takeOwnedLock(lock, finding('held'));
  assert.throws(() => takeOwnedLock(lock, finding('held')), { message: 'held' });
});
