/*
 * Takes one credential file through its life in a throwaway home folder: written, read back,
 * spoiled in several ways, replaced by a newer server's and removed. The steps share one folder
 * and mostly one port, so their order matters. The folder's mode is changed last, because no write
 * succeeds after it.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readAgentBridgeCredential, writeAgentBridgeCredential } from './agent-bridge-credential.ts';

const credential = {
  pid: process.pid,
  sessionToken: 's'.repeat(43),
  workspaceGrantToken: 'g'.repeat(43),
};

test('the credential is its user’s alone, and only a running server’s', {
  skip: process.platform === 'win32',
}, () => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-home-'));
  const formerHome = process.env.HOME;
  process.env.HOME = home;
  try {
    const remove = writeAgentBridgeCredential(17999, credential);
    const folder = join(home, '.local/state/Fabrio/bridge-sessions');
    const file = join(folder, '17999.json');
    assert.deepEqual(readdirSync(folder), ['17999.json']);
    assert.deepEqual([statSync(folder).mode & 0o777, statSync(file).mode & 0o777], [0o700, 0o600]);
    assert.deepEqual(readAgentBridgeCredential(17999), { port: 17999, ...credential });

    // spawnSync returns only after the child has exited, so this id belonged to a process that has
    // ended.
    const ended = spawnSync(process.execPath, ['-e', '']).pid;
    // Each entry spoils one thing in an otherwise valid file. The = keeps a token at 43 characters
    // but lies outside the alphabet, and the 1024 blanks leave valid JSON that is over the size
    // limit.
    const invalid: object[] = [
      { pid: ended },
      { port: 18000 },
      { sessionToken: 's'.repeat(42) },
      { workspaceGrantToken: `${'g'.repeat(42)}=` },
      { padding: ' '.repeat(1024) },
    ];
    for (const change of invalid) {
      // Writing over an existing file keeps its mode 0600, so the refusal comes from the changed
      // content.
      writeFileSync(file, JSON.stringify({ port: 17999, ...credential, ...change }));
      assert.equal(readAgentBridgeCredential(17999), undefined, Object.keys(change)[0]);
    }
    writeFileSync(file, JSON.stringify({ port: 17999, ...credential }));
    chmodSync(file, 0o640);
    assert.equal(readAgentBridgeCredential(17999), undefined);
    chmodSync(file, 0o600);
    symlinkSync(file, join(folder, '17998.json'));
    assert.equal(readAgentBridgeCredential(17998), undefined);

    // A newer server on the same port keeps its file.
    const removeNewer = writeAgentBridgeCredential(17999, { ...credential, sessionToken: 'n'.repeat(43) });
    // Both servers have the same pid here, so the session token alone tells the older removal that
    // the file is not its own.
    remove();
    assert.equal(readAgentBridgeCredential(17999)?.sessionToken, 'n'.repeat(43));
    removeNewer();
    assert.equal(readAgentBridgeCredential(17999), undefined);

    // mkdirSync leaves the mode of an existing folder as it is, so the next write finds 0755 and
    // refuses.
    chmodSync(folder, 0o755);
    assert.throws(
      () => writeAgentBridgeCredential(17999, credential),
      /^Error: AGENT_BRIDGE_CREDENTIAL_DIRECTORY_INVALID$/,
    );
    assert.throws(() => readAgentBridgeCredential(65536), /^Error: AGENT_BRIDGE_PORT_INVALID$/);
  } finally {
    process.env.HOME = formerHome;
    rmSync(home, { recursive: true });
  }
});
