/*
 * Checks who counts as the holder of a lock marker and what becomes of files that resist removal.
 * The tests work on real files in temporary folders, set file times back to make markers look old,
 * and patch `fs` to make removals fail.
 */
import assert from 'node:assert/strict';
import fs, { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { finding } from '../../config/contracts/failure.ts';
import { removeLockRemains, takeOwnedLock, whileMarked } from './lock-markers.ts';

test('a lock is held while its process runs, and not by a later one that has got its number', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-owned-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const lock = join(folder, 'work', 'active.lock');
  takeOwnedLock(lock, finding('held'));
  assert.throws(() => takeOwnedLock(lock, finding('held')), { message: 'held' });

  // After a restart in a container the program often has the number that it had before.
  writeFileSync(lock, JSON.stringify({ pid: process.pid }));
  // The record has no `process` identity, so the file's time decides: one second after the epoch
  // is long before this process started, and the marker is stale although its number is alive.
  utimesSync(lock, 1, 1);
  takeOwnedLock(lock, finding('held'));
  assert.throws(() => takeOwnedLock(lock, finding('held')), { message: 'held' });
});

/** Each file resists its first removal, as one that a virus scanner has open. */
function whileFilesResist(work: () => void): void {
  const { unlinkSync, rmSync } = fs;
  const seen = new Set<string>();
  const resisting =
    <Removal extends (path: fs.PathLike, ...more: never[]) => void>(remove: Removal) =>
    (path: fs.PathLike, ...more: never[]) => {
      // Only the first try for each path fails; a later one reaches the real function.
      if (!seen.has(String(path))) {
        seen.add(String(path));
        throw Object.assign(new Error('EIO'), { code: 'EIO' });
      }
      remove(path, ...more);
    };
  Object.assign(fs, { unlinkSync: resisting(unlinkSync), rmSync: resisting(rmSync) });
  // Named imports of built-in modules see the replaced functions only after this call, and the
  // originals again only after the one below.
  syncBuiltinESMExports();
  try {
    work();
  } finally {
    Object.assign(fs, { unlinkSync, rmSync });
    syncBuiltinESMExports();
  }
}

test('a file that can’t be removed once blocks no later work, and what it left is swept', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-marked-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'connection.json');
  const done: string[] = [];
  whileFilesResist(() => whileMarked(file, () => done.push('first')));
  // This claim first removes the marker that the first run noted in `unremoved`. The temporary
  // file of the first run stays behind.
  whileMarked(file, () => done.push('second'));
  assert.deepEqual(done, ['first', 'second']);
  const left = readdirSync(folder);
  assert.equal(left.length, 1);
  const guard = `connection.json.lock.repair-${'a'.repeat(64)}`;
  // The number 4194305 lies above the highest that Linux gives out, so the guard's owner can't be
  // alive and the guard goes at once. The temporary file must first be older than a minute.
  writeFileSync(join(folder, guard), JSON.stringify({ pid: 2 ** 22 + 1 }));
  removeLockRemains(folder);
  assert.deepEqual(readdirSync(folder), left, 'it may be in use');
  utimesSync(join(folder, left[0]!), 1, 1);
  removeLockRemains(folder);
  assert.deepEqual(readdirSync(folder), []);
});
