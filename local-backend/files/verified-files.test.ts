/*
 * Works on real files in temporary folders, since the results hang on times, modes and owners that
 * the system keeps. The first test takes a file through identity, record and lookup, then writes
 * it again. The second tries folders by mode, kind and owner. Both change state of the whole
 * process, `LOCALAPPDATA` or `getuid`, and put it back when they end.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { privateTemporaryFolder } from './private-temporary-folder.ts';
import { alreadyVerified, fileIdentity, rememberVerified } from './verified-files.ts';

test('a file counts as checked until it is written again', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-verified-'));
  const { LOCALAPPDATA } = process.env;
  // The records go below this folder, so the test starts with none and leaves none.
  process.env.LOCALAPPDATA = root;
  t.after(() => {
    if (LOCALAPPDATA === undefined) delete process.env.LOCALAPPDATA;
    else process.env.LOCALAPPDATA = LOCALAPPDATA;
    rmSync(root, { recursive: true });
  });
  const file = join(root, 'weights');
  writeFileSync(file, 'one');
  const before = fileIdentity(file);
  assert.ok(!alreadyVerified('digest', before));
  rememberVerified(file, 'digest', before);
  assert.ok(alreadyVerified('digest', before));
  assert.ok(!alreadyVerified('other', before));

  const { atime, mtime } = statSync(file);
  writeFileSync(file, 'two');
  // Same length and the old times: the change time, which `utimesSync` can't set, still gives the
  // write away.
  utimesSync(file, atime, mtime);
  assert.ok(!alreadyVerified('digest', fileIdentity(file)));
  // `before` no longer matches the file, so nothing is recorded.
  rememberVerified(file, 'late', before);
  assert.ok(!alreadyVerified('late', before));
  assert.equal(fileIdentity(root), null);
});

test('a temporary folder that others can write is closed, and one of another user is not taken', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-private-'));
  t.after(() => rmSync(root, { recursive: true }));
  const open = join(root, 'work');
  mkdirSync(open);
  chmodSync(open, 0o777);
  assert.equal(privateTemporaryFolder('work', root), open);
  assert.equal(statSync(open).mode & 0o777, 0o700);
  writeFileSync(join(root, 'file'), '');
  symlinkSync(join(root, 'nowhere'), join(root, 'link'));
  const own = process.getuid?.();
  for (const name of ['file', 'link'])
    assert.equal(privateTemporaryFolder(name, root), join(root, `${name}-${own}`));
  const { getuid } = process;
  t.after(() => Object.assign(process, { getuid }));
  // The process still makes folders as its real user, so even the new `work-4242` belongs to
  // somebody else and is refused.
  Object.assign(process, { getuid: () => 4242 });
  assert.throws(() => privateTemporaryFolder('work', root), { message: 'temporary_folder_unavailable' });
  assert.deepEqual(statSync(`${open}-4242`).isDirectory(), true);
});
