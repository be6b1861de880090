/*
 * Checks which names count as own: those present when marks were first kept, and those added
 * since. The marks lie on disk in a home made for each test, and write locks or a failing list
 * show what is answered when they can't be kept or read.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openOwnMarks, ownMarksFolder } from './own-marks.ts';
import { openTestHome } from './test-home.ts';
import { lockWrites } from './test-write-lock.ts';

test('what was there first and what was added is own, and a folder that takes no notes stops nobody', () => {
  using home = openTestHome();
  // Each call opens the marks anew, so what one call knows of another comes from the disk.
  const open = (...present: string[]) => openOwnMarks('things', '/shelf', () => present);
  assert.ok(open('first').has('first'));
  assert.ok(!open('first', 'theirs').has('theirs'));
  open().add('mine');
  assert.ok(open().has('mine'));
  assert.deepEqual(['first', 'mine', 'theirs'].map(open().read()), [true, true, false]);

  /** What is answered while a folder takes no writes. */
  function whileLocked<Answer>(folder: string, work: () => Answer): Answer {
    lockWrites(folder, true);
    try {
      return work();
    } finally {
      lockWrites(folder, false);
    }
  }
  whileLocked(ownMarksFolder('things', '/shelf'), () => {
    open().add('later');
    open().forget('mine');
  });
  // Both notes failed without throwing, so the marks are as they were before the lock.
  assert.deepEqual([open().has('later'), open().has('mine')], [false, true]);

  rmSync(join(home.path, '.local'), { recursive: true });
  // The list is empty, yet any name is own: it was read, but no folder could be made for it.
  assert.ok(whileLocked(home.path, () => open().has('anything')));
  assert.ok(whileLocked(home.path, () => open().read()('anything')));
});

test('a first list that can’t be read yet gives away nothing, and nothing in it is lost', (context) => {
  using _home = openTestHome();
  const told = context.mock.method(console, 'error', () => {});
  let isReadable = false;
  const marks = openOwnMarks('things', '/shelf', () => {
    if (!isReadable) throw new Error('EBUSY');
    return ['mine'];
  });
  // Opening and both questions each tried the list and failed, but only the first failure is told.
  assert.deepEqual([marks.has('mine'), marks.has('theirs'), told.mock.callCount()], [false, false, 1]);
  isReadable = true;
  assert.deepEqual([marks.has('mine'), marks.has('theirs')], [true, false]);
});
