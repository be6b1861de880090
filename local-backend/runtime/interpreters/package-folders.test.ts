/*
 * Lays out interpreter folders in a temporary directory and checks which package directories are
 * found from folder names and a path file, without running Python.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { configuredPackageDirectories } from './package-folders.ts';

test('an interpreter has the folders beside it and those that its path file names', (context) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-python-'));
  context.after(() => rmSync(home, { recursive: true, force: true }));
  const folder = (...names: string[]) => {
    const path = join(home, 'python', ...names);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const own = folder('Lib', 'site-packages');
  const [important, beside] = [folder('important'), folder('..', 'beside')];
  // This folder and `#old` exist, so only the filter on lines can keep them out.
  folder('import site');
  folder('#old');
  // `important` shows that a word merely beginning with `import` still counts as a folder; `gone`
  // was never made, and `/` is a root.
  const lines = ['important', 'import site', '#old', '../beside', 'gone', '/', '*'];
  writeFileSync(join(home, 'python', 'python312._pth'), lines.join('\r\n'));
  const found = configuredPackageDirectories(join(home, 'python', 'python.exe'));
  assert.deepEqual(found, [own, important, beside]);
  // `Scripts` was never made, so it can't be listed.
  assert.deepEqual(configuredPackageDirectories(join(home, 'python', 'Scripts', 'python.exe')), []);

  const packages = folder('.venv', 'lib', 'python3.12', 'site-packages');
  // With nothing in `bin` the answer would be empty.
  writeFileSync(join(folder('.venv', 'bin'), 'python3'), '');
  assert.deepEqual(configuredPackageDirectories(join(home, 'python/.venv/bin/python3')), [packages]);
});
