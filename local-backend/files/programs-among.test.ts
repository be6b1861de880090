import assert from 'node:assert/strict';
import fs, { mkdirSync, mkdtempSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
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

test('a program is no other one since its user works in his projects', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (path: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), path);
  };
  for (const path of ['above.mjs', 'film/project.sqlite', 'film/shop.mjs']) write(path);
  const content = () => ['above.mjs', 'film/shop.mjs'].map((path) => contentOfPrograms(root, [path]).join());
  const changed: [path: string, isOther: [above: boolean, within: boolean]][] = [
    ['film/assets/camera/clip.mts', [false, false]],
    ['.quillion/skills/draw/draw.py', [false, false]],
    ['film/tools/prices.mjs', [false, true]],
    ['tools/assets/prices.mjs', [true, false]],
  ];
  for (const [path, isOther] of changed) {
    const before = content();
    write(path);
    const now = content();
    assert.deepEqual(
      now.map((each, at) => each !== before[at]),
      isOther,
      path,
    );
  }
});
