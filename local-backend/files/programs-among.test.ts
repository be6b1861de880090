import assert from 'node:assert/strict';
import fs, { mkdirSync, mkdtempSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { contentOfPrograms } from './programs-among.ts';

test('a program among the projects stays the same on a disk that numbers its folders anew, and beside a file of any size', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const folder = join(root, 'shop');
  const library = join(folder, 'graphics.so');
  const write = () => {
    mkdirSync(folder);
    writeFileSync(join(folder, 'shop.mjs'), '1');
    writeFileSync(library, '');
    truncateSync(library, 3 * 1024 ** 3);
  };
  write();
  const content = () => contentOfPrograms(root, ['shop/shop.mjs']);
  const before = content();
  const { statSync } = fs;
  let number = 1;
  fs.statSync = ((path: string, options: object) => {
    const found = statSync(path, options);
    return found && Object.assign(found, { ino: number++ });
  }) as typeof statSync;
  syncBuiltinESMExports();
  try {
    assert.deepEqual(content(), before);
  } finally {
    fs.statSync = statSync;
    syncBuiltinESMExports();
  }
  writeFileSync(library, 'x');
  assert.notDeepEqual(content(), before);
  // Another folder in its place is another program.
  const again = content();
  renameSync(folder, join(root, 'earlier'));
  write();
  writeFileSync(library, 'x');
  assert.notDeepEqual(content(), again);
});
