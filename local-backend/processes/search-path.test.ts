/*
 * Puts empty files into a working folder and a folder on the path, and checks which one a command
 * leads to.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openTestHome } from '../files/test-home.ts';
import { programToStart } from './search-path.ts';

test('on Windows no program in the working folder is taken for the one on the path', () => {
  using home = openTestHome();
  const [cwd, tools] = ['projects', 'tools'].map((name) => join(home.path, name)) as [string, string];
  for (const folder of [cwd, tools]) mkdirSync(folder);
  const started = (command: string, platform = 'win32') =>
    programToStart(command, { cwd, env: { Path: tools } }, platform);

  writeFileSync(join(tools, 'codex.exe'), '');
  // With nothing of that name in the working folder, the command stays as it is.
  assert.equal(started('codex'), 'codex');
  for (const name of ['codex.exe', 'agy.exe']) writeFileSync(join(cwd, name), '');
  assert.deepEqual(
    ['codex', 'codex.exe'].map((name) => started(name)),
    Array(2).fill(join(tools, 'codex.exe')),
  );
  // Only the working folder has agy.exe, so the answer is a place without such a file.
  assert.equal(started('agy'), join(import.meta.dirname, 'agy'));
  // Linux looks for plain "agy", which isn't there.
  assert.deepEqual([started('C:\\agy.exe'), started('agy', 'linux')], ['C:\\agy.exe', 'agy']);
});
