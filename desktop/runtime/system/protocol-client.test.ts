/*
 * Registers a small script for a scheme, has `gio` open such an address, and compares the
 * arguments that reached the script.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import { registerProtocolClient } from './protocol-client.ts';

const isServed = process.platform === 'linux' && spawnSync('gio', ['version']).status === 0;

test('the system opens an address with the program', { skip: !isServed }, async (context) => {
  // The blanks get into the program's path, which must still arrive as one argument.
  const home = mkdtempSync(join(tmpdir(), 'protocol client '));
  context.after(() => rmSync(home, { recursive: true }));
  // With these unset, the entry and the list of choices go below the temporary home, not into the
  // user's own folders.
  delete process.env.XDG_DATA_HOME;
  delete process.env.XDG_CONFIG_HOME;
  process.env.HOME = home;
  const [program, opened] = [join(home, 'program.mjs'), join(home, 'opened')];
  // The rename lets the file appear only when complete, so the wait can't end on half of it.
  writeFileSync(
    program,
    `import fs from 'node:fs';
     fs.writeFileSync('${opened}.part', JSON.stringify(process.argv.slice(2)));
     fs.renameSync('${opened}.part', '${opened}');`,
  );
  // The one backslash becomes four in the entry: doubled within the quotes, then doubled again
  // with the whole line.
  const odd = '--odd=100% "q" $x \\ `';
  await registerProtocolClient({
    name: 'Test',
    scheme: 'fabrio-test',
    command: [process.execPath, program, odd],
  });
  const address = 'fabrio-test://import?a=1&b=2';
  assert.equal(spawnSync('gio', ['open', address]).status, 0);
  await until(() => existsSync(opened), 'the opened address');
  assert.deepEqual(JSON.parse(readFileSync(opened, 'utf8')), [odd, address]);
});
