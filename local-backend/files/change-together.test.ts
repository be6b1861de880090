/*
 * Runs a change of two files, one existing and one missing, through three endings: an exception, a
 * killed process and success. After each, the contents show whether the change was undone as a
 * whole or kept as a whole.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { changeTogether, undoCutChange } from './change-together.ts';

test('two files are changed together or not at all, also when the process is killed in between', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-together-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const files = ['address', 'key'].map((name) => join(folder, name)) as [string, string];
  const [address, key] = files;
  // A missing file reads as false, which tells it from an empty one.
  const texts = () => files.map((path) => existsSync(path) && readFileSync(path, 'utf8'));
  writeFileSync(address, 'old');
  // Put in place as files are here: by a new one that takes the name.
  const replace = (path: string, text: string) => {
    // The earlier content may be a hard link to this same file, so writing in place would change
    // it too.
    rmSync(path, { force: true });
    writeFileSync(path, text);
  };
  assert.throws(() =>
    changeTogether(files, () => {
      for (const path of files) replace(path, 'new');
      throw new Error('full');
    }),
  );
  assert.deepEqual(texts(), ['old', false]);

  // A separate process is needed: SIGKILL lets no catch or finally run, so only the next call can
  // undo.
  const script = `
    import { rmSync, writeFileSync } from 'node:fs';
    import { changeTogether } from '${import.meta.resolve('./change-together.ts')}';
    changeTogether(${JSON.stringify(files)}, () => {
      for (const path of ${JSON.stringify(files)}) { rmSync(path, { force: true }); writeFileSync(path, 'new'); }
      process.kill(process.pid, 'SIGKILL');
    });`;
  assert.equal(spawnSync(process.execPath, ['--input-type=module', '-e', script]).signal, 'SIGKILL');
  undoCutChange(files);
  assert.deepEqual(texts(), ['old', false]);
  changeTogether(files, () => replace(key, 'new'));
  // After a success this must find nothing to undo, so 'new' stays.
  undoCutChange(files);
  assert.deepEqual(
    [texts(), readdirSync(folder)],
    [
      ['old', 'new'],
      ['address', 'key'],
    ],
  );
});
