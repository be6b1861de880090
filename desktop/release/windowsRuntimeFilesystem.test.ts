/*
 * Tries the rules for files on which an update rests, with real links, a real lock file and the id
 * of a process that has ended. Paths are compared first, then links are refused, and last the lock
 * is taken, refused, released and taken over. The tests share one temporary root, so the lock has
 * to be free again after each use.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { after, test } from 'node:test';
import {
  assertPlainAncestors,
  DEPLOYMENT_LOCK,
  isBeneath,
  withInstallationDeploymentLock,
} from './windowsRuntimeFilesystem.ts';

const root = mkdtempSync(join(tmpdir(), 'fabrio-installation-'));
const lock = join(root, DEPLOYMENT_LOCK);
after(() => rmSync(root, { recursive: true, force: true }));

test('a folder is not beneath itself, nor is its neighbour', () => {
  const cases: [string, boolean][] = [
    ['a/b', true],
    ['a/b/../c', true],
    ['a', false],
    ['ab', false],
    ['a/../b', false],
    ['.', false],
  ];
  // Both sides are resolved against the working folder, and none of them has to exist. `a/../b`
  // becomes `b`, which leads out of `a` again.
  for (const [child, expected] of cases) assert.equal(isBeneath('a', resolve(child)), expected, child);
});

test('a link anywhere on the way is refused and named', () => {
  const link = join(root, 'link');
  mkdirSync(join(root, 'real/inner'), { recursive: true });
  symlinkSync(join(root, 'real'), link, 'junction');
  // The parts that don't exist are passed over, and the check goes on with the folders above them.
  assertPlainAncestors(join(root, 'real/inner/not/there/yet'));
  assert.throws(() => assertPlainAncestors(join(link, 'inner/not/there/yet')), {
    code: 'RUNTIME_REPARSE_POINT_DENIED',
    message: `RUNTIME_REPARSE_POINT_DENIED:${link}`,
  });
});

test('one process at a time changes an installation, and a dead one holds up nobody', async () => {
  const busy = { code: 'INSTALLATION_DEPLOYMENT_BUSY' };
  await withInstallationDeploymentLock(root, async () => {
    assert.equal(JSON.parse(readFileSync(lock, 'utf8')).owner, 'installed-runtime-deployment');
    await assert.rejects(
      withInstallationDeploymentLock(root, () => {}),
      busy,
    );
  });
  // The error of the work comes through unchanged, and the lock is gone nevertheless.
  await assert.rejects(
    withInstallationDeploymentLock(root, () => Promise.reject(new Error('copy failed'))),
    /copy failed/,
  );
  assert.equal(existsSync(lock), false);
  // `spawnSync` returns only after the child has ended, so this id belongs to a dead process and
  // its marker may be taken over.
  const { pid } = spawnSync(process.execPath, ['--version']);
  writeFileSync(lock, JSON.stringify({ pid, owner: 'x', nonce: 'x', createdAt: 0 }));
  assert.equal(await withInstallationDeploymentLock(root, () => 'done'), 'done');
});
