import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { userFolder } from './user-folders.ts';

test('a Chinese Windows names the documents folder in its own code page', {
  skip: process.platform === 'win32',
}, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-folders-'));
  const [system, root] = [process.platform, process.env.SystemRoot];
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: system });
    if (root === undefined) delete process.env.SystemRoot;
    else process.env.SystemRoot = root;
    rmSync(folder, { recursive: true, force: true });
  });
  // "文档" as GBK, which is no UTF-8.
  const program = `#!/bin/sh\nprintf '    Personal    REG_EXPAND_SZ    C:\\\\OneDrive\\\\\\316\\304\\265\\265\\r\\n'\n`;
  mkdirSync(join(folder, 'System32'));
  writeFileSync(join(folder, 'System32/reg.exe'), program, { mode: 0o755 });
  process.env.SystemRoot = folder;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  assert.equal(userFolder('documents'), 'C:\\OneDrive\\文档');
});
