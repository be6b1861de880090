import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { isPlainPath, revealPath } from './reveal-path.ts';

test('a folder opens, a file is shown in its own, and nothing else reaches the system', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-reveal-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'a.txt');
  writeFileSync(file, '');
  // The link has an ordinary absolute path and passes the first check; only after realpath has
  // followed it does stat find neither file nor folder.
  symlinkSync('/dev/null', join(folder, 'device'));
  const shown: string[] = [];
  const shell = {
    openPath: async (path: string) => void shown.push(`open ${path}`),
    revealFile: async (path: string) => void shown.push(`reveal ${path}`),
  };
  assert.deepEqual(await revealPath(shell, folder), { ok: true });
  assert.deepEqual(await revealPath(shell, file), { ok: true });
  const refused: [path: unknown, error: string][] = [
    [' ', 'empty_path'],
    [7, 'empty_path'],
    ['a.txt', 'path_reveal_invalid'],
    [`${file}\0.png`, 'path_reveal_invalid'],
    [join(folder, 'gone'), 'path_reveal_unavailable'],
    [join(folder, 'device'), 'path_reveal_unavailable'],
  ];
  for (const [path, error] of refused) assert.deepEqual(await revealPath(shell, path), { ok: false, error });
  // Comparing the whole list also proves that no refused path reached the shell.
  assert.deepEqual(shown, [`open ${folder}`, `reveal ${file}`]);
});

test('on Windows a path begins with a drive or a share, and names no device and no hidden content', () => {
  for (const path of ['C:\\Films', 'c:/films/a.mp4', '\\\\server\\share\\a']) {
    assert.ok(isPlainPath(path, true), path);
  }
  // In turn: no separator after the drive, a single leading backslash, a server name starting with
  // a dot or question mark (two cases), a second colon, and a server without a share.
  for (const path of [
    'C:films',
    '\\films',
    '\\\\.\\COM1',
    '\\\\?\\C:\\a',
    'C:\\a.txt:hidden',
    '\\\\server',
  ]) {
    assert.ok(!isPlainPath(path, true), path);
  }
});
