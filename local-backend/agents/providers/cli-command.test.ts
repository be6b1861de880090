/*
 * Builds a folder that looks like a Windows machine and asks `resolveCliCommand` what a command
 * name stands for there. Environment and platform are handed in, so the test runs on any system.
 * Files are added step by step, and later checks rely on the earlier ones.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { resolveCliCommand } from './cli-command.ts';

test('on Windows the newest Codex is meant, and of a script for the console the program behind it', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-commands-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const write = (path: string, content = '') => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
    return join(folder, path);
  };
  const shim = 'endLocal & goto #_# 2>NUL || "%_prog%"  "%dp0%\\node_modules\\agy\\bin\\agy.js" %*\r\n';
  write('path/agy.cmd', shim);
  write('path/codex.cmd', shim);
  const found = (command: string, more: object = {}, platform = 'win32') =>
    resolveCliCommand(command, { Path: join(folder, 'path'), ...more }, platform);
  const program = join(folder, 'path/node_modules/agy/bin/agy.js');
  // The program needn't exist: its path is taken from the text of the script. A name that leads
  // nowhere comes back as it was.
  assert.deepEqual([found('agy'), found('codex'), found('other')], [program, program, 'other']);
  assert.equal(found('agy', {}, 'linux'), 'agy');

  const old = write('data/OpenAI/Codex/bin/2/codex.exe');
  const newest = write('data/OpenAI/Codex/bin/1/codex.exe');
  // The older version lies in the folder with the higher number, so the time of change must
  // decide, not the name.
  utimesSync(old, 1, 1);
  const data = { LOCALAPPDATA: join(folder, 'data') };
  assert.deepEqual([found('Codex.exe', data), found('codex.cmd', data)], [newest, 'codex.cmd']);
  assert.equal(found('codex', { ...data, QUILLION_CODEX_CLI: old }), old);
  write('path/agy.exe');
  // With a real program on the path, the script beside it no longer counts.
  assert.equal(found('agy'), 'agy');
});
