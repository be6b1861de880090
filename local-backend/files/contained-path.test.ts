/*
 * Builds a small tree with a folder, a file, links and a sibling whose name begins like the
 * root's, and tries paths against it. The server check at the end needs no such files: it works on
 * text and takes the platform as an argument, so Windows rules are tested on any system.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { ensureContained, isOnOtherServer } from './contained-path.ts';

const base = mkdtempSync(join(tmpdir(), 'fabrio-paths-'));
const root = join(base, 'root');
// A name that merely begins with two dots is no step upwards.
mkdirSync(join(root, 'real', '..name'), { recursive: true });
mkdirSync(join(base, 'root-sibling'));
symlinkSync(join(base, 'root-sibling'), join(root, 'link'));
symlinkSync(root, join(base, 'root-link'));
writeFileSync(join(root, 'file'), '');
after(() => rmSync(base, { recursive: true, force: true }));

test('a path is confined to its root by whole components', () => {
  for (const inner of ['.', 'real/new/deeper', 'real/..name/x', 'real/../file']) {
    assert.equal(ensureContained(root, join(root, inner)), join(root, inner));
  }
  // Only components below the root are examined, so a root that is itself a link is accepted.
  assert.ok(ensureContained(join(base, 'root-link'), join(base, 'root-link', 'real')));
  // '../root-sibling' would pass a plain comparison of prefixes.
  for (const outer of ['..', '../root-sibling', 'real/../../x']) {
    assert.throws(() => ensureContained(root, join(root, outer), 'other'), {
      message: 'file_path_outside_project',
    });
  }
});

test('a link below the root is refused, and an unreadable component has the code of the caller', () => {
  assert.throws(() => ensureContained(root, join(root, 'link', 'x'), 'other'), {
    message: 'file_reparse_point_denied',
  });
  // Looking below a plain file gives ENOTDIR, which is replaced by the caller's code when there is
  // one and passed on otherwise.
  assert.throws(() => ensureContained(root, join(root, 'file', 'x'), 'other'), { message: 'other' });
  assert.throws(() => ensureContained(root, join(root, 'file', 'x')), { code: 'ENOTDIR' });
});

test('Windows asks no server for a file but those of its user’s own folders', () => {
  // Servers are compared without regard to case and share, so \\nas\films counts as own because of
  // \\NAS\projects.
  const own = ['C:\\Users\\me', '\\\\NAS\\projects'];
  const cases: [path: string, isOther: boolean][] = [
    ['\\\\evil\\share\\a.mp4', true],
    ['//evil/share/a.mp4', true],
    ['\\\\?\\UNC\\evil\\share\\a.mp4', true],
    ['\\\\nas\\films\\a.mp4', false],
    ['C:\\films\\a.mp4', false],
  ];
  for (const [path, isOther] of cases) {
    assert.deepEqual(
      [isOnOtherServer(path, own, 'win32'), isOnOtherServer(path, own, 'linux')],
      [isOther, false],
    );
  }
});
