/*
 * Asks what a program is, changes one file and asks again: a test fails when a change that matters
 * goes unseen and also when an unrelated one shows. Each test works in a fresh temporary folder
 * that is removed afterwards. The digests kept in memory outlive the single calls, so a changed
 * file has to be noticed by its size or times before it is read again.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { codeOfFolder, contentOfPrograms, inSteps } from './programs-among.ts';

test('a program among the projects is the same one in any place, whatever lies beside it, until its code is changed', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const [here, there] = [join(root, 'here'), join(root, 'there')];
  const library = join(here, 'shop/graphics.so.2');
  mkdirSync(dirname(library), { recursive: true });
  writeFileSync(join(here, 'shop/index.js'), '1');
  writeFileSync(library, '');
  // At 3 GiB it is far beyond the 32 MiB that are read, so its size and the second of its last
  // change stand for its content.
  truncateSync(library, 3 * 1024 ** 3);
  const content = (place: string) => contentOfPrograms(place, ['shop']);
  const before = content(here);
  assert.equal(before.length, 2);
  assert.deepEqual(contentOfPrograms(here, ['-c', `node '${here}/shop/index.js'`]), before);
  writeFileSync(library, 'x');
  assert.notDeepEqual(content(here), before);
  // The library is down to one byte by now, so both files are told by their hash and their path
  // below "shop". The copy's new times and place don't show.
  cpSync(here, there, { recursive: true });
  assert.deepEqual(content(there), content(here));
  for (const name of ['index.js', 'helper']) {
    const known = content(there);
    writeFileSync(join(there, 'shop', name), '#!/bin/sh', { mode: 0o700 });
    assert.notDeepEqual(content(there), known, name);
  }
});

test('a program is another one once somebody has changed what its packages load, however many they are', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const deep = join(root, 'node_modules/tools/dist/esm/server');
  mkdirSync(deep, { recursive: true });
  writeFileSync(join(root, 'server.mjs'), '');
  // Folders are gone through nearest first, so start.js comes last, as number 3002. A limit below
  // that would cut it off, and its change would go unseen.
  for (let at = 0; at < 3000; at += 1) writeFileSync(join(root, `node_modules/tools/${at}.js`), '');
  writeFileSync(join(deep, 'start.js'), '1');
  const before = contentOfPrograms(root, ['server.mjs']);
  writeFileSync(join(deep, 'start.js'), '2');
  assert.notDeepEqual(contentOfPrograms(root, ['server.mjs']), before);
});

test('others go on while the code of a project is looked at, however much that is', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  for (let at = 0; at < 3000; at += 1) writeFileSync(join(root, `${at}.js`), `${at}`);
  let turns = 0;
  const other = setInterval(() => (turns += 1), 1);
  const code = await inSteps(codeOfFolder(root));
  clearInterval(other);
  assert.equal(code.size, 3000);
  // The timer can run only while inSteps waits, which it does after some 10 ms of work. Without
  // such a pause it would still be 0.
  assert.ok(turns > 1);
});

test('a program in a folder of its tool is another one once its code beside that is changed, or its packages above', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (path: string, text = path) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  for (const path of ['film/project.sqlite', 'film/shop/dist/start.js', 'shop/dist/start.js']) write(path);
  const content = () =>
    ['film/shop/dist/start.js', 'shop/dist/start.js'].map((path) => contentOfPrograms(root, [path]).join());
  // For the first program "film" is the project, so it has film/shop and the packages in film and
  // in the root. The second has shop and the root's packages. Code that lies directly in film, or
  // in another folder, belongs to neither.
  const changed: [path: string, isOther: [ofProject: boolean, beside: boolean]][] = [
    ['film/shop/lib/prices.js', [true, false]],
    ['film/node_modules/colours/index.js', [true, false]],
    ['shop/lib/prices.js', [false, true]],
    ['node_modules/colours/index.js', [true, true]],
    ['film/scenes.js', [false, false]],
    ['other/prices.js', [false, false]],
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

test('a program is no other one since its user works in his projects', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-programs-'));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (path: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), path);
  };
  for (const path of ['above.mjs', 'film/project.sqlite', 'film/shop.mjs']) write(path);
  const content = () => ['above.mjs', 'film/shop.mjs'].map((path) => contentOfPrograms(root, [path]).join());
  // The walk from the root stops at film because of its project.sqlite. "assets" is passed over
  // only directly in a project, so the one below tools still counts.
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
