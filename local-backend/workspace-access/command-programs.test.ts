/*
 * Passing `true` picks the Windows branch on every system, where the program must be a whole drive
 * path.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellFor } from './command-programs.ts';

test('the shell of Windows is never one that lies in the folder of the command', () => {
  const [program] = shellFor('git status', true);
  assert.match(program, /^[A-Z]:\\.*\\System32\\WindowsPowerShell\\v1\.0\\powershell\.exe$/i);
});
