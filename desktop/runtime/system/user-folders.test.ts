import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { userFolder } from './user-folders.ts';

test('a Chinese Windows names the documents folder in its own code page', {
  skip: process.platform === 'win32',
}, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-folders-'));
  const [system, path] = [process.platform, process.env.PATH];
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: system });
    process.env.PATH = path;
    rmSync(folder, { recursive: true, force: true });
  });
  // "文档" as GBK, which is no UTF-8.
  const program = `#!/bin/sh\nprintf '    Personal    REG_EXPAND_SZ    C:\\\\OneDrive\\\\\\316\\304\\265\\265\\r\\n'\n`;
  writeFileSync(join(folder, 'reg.exe'), program, { mode: 0o755 });
  process.env.PATH = `${folder}${delimiter}${path}`;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  assert.equal(userFolder('documents'), 'C:\\OneDrive\\文档');
});
