/*
 * Lays two folders of an ended host into a temporary directory, gives one to another user, and
 * checks that only the other is removed. It needs the right to change owners and is skipped
 * without it.
 */
import assert from 'node:assert/strict';
import { chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removeForsakenWork } from './motion-work.ts';

const OTHER_USER = 65534;
/** Of no process. */
const ENDED = 2 ** 22 + 1;

test('what an ended host has left is cleared, but nothing of another user', {
  skip: process.getuid?.() !== 0 && 'only the administrator gives folders away',
}, async (t) => {
  const shared = mkdtempSync(join(tmpdir(), 'fabrio-shared-'));
  const { TMPDIR } = process.env;
  // tmpdir() reads TMPDIR at each call, so the clearing sees only this directory and no work
  // folders elsewhere.
  process.env.TMPDIR = shared;
  t.after(() => {
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
    rmSync(shared, { recursive: true });
  });
  const [ours, theirs] = ['ours', 'theirs'].map((name) => `Fabrio-motion-render-${ENDED}-${name}`);
  for (const name of [ours!, theirs!]) mkdirSync(join(shared, name, 'frames'), { recursive: true });
  chownSync(join(shared, theirs!), OTHER_USER, OTHER_USER);
  await removeForsakenWork();
  assert.deepEqual(readdirSync(shared), [theirs]);
});
