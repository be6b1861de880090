/*
 * Has the shell open a mail address while a small script takes the place of xdg-open, then reads
 * back what the script was given.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { createShell } from './shell.ts';

test('a mail that an address begins takes no file along', {
  skip: process.platform === 'win32',
}, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-shell-'));
  const { PATH } = process.env;
  try {
    const opener = join(folder, 'xdg-open');
    // The script writes its first argument down without a line end, so the whole file can be
    // compared.
    writeFileSync(opener, `#!/bin/sh\nprintf '%s' "$1" > '${folder}/opened'\n`);
    chmodSync(opener, 0o755);
    // Its folder comes first, so it is found before an installed opener.
    process.env.PATH = [folder, PATH].join(delimiter);
    const mail = 'mailto:anna@film.test?subject=Two%20shots&attach=/home/anna/.ssh/id_rsa&body=Hi';
    await createShell().openExternal(mail);
    assert.equal(
      readFileSync(join(folder, 'opened'), 'utf8'),
      'mailto:anna@film.test?subject=Two%20shots&body=Hi',
    );
  } finally {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true });
  }
});
