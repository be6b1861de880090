import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { cliProviderDiscovery, createCliProviderDiscovery } from './cli-discovery.ts';

const bin = resolve(import.meta.dirname, '../../../stand-ins/codex/bin');

test('a Codex tool tells its models, and one that is missing says so', async () => {
  const discover = (command: string) =>
    cliProviderDiscovery.discover({ id: 'codex-cli', kind: 'cli', driver: 'codex-jsonl', command } as never);
  const found = await discover(join(bin, 'codex'));
  assert.deepEqual([found.discovery.status, found.models], ['ready', ['words-only', 'sees']]);
  assert.equal((await discover(join(bin, 'gone'))).discovery.status, 'runtime-unavailable');
});

test('a Codex tool that is open anyway is asked for its models, as long as it rests and nothing was changed; ten questions at once are one', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-discovery-'));
  t.after(() => rmSync(home, { recursive: true }));
  const log = join(home, 'log');
  const environment = { ...process.env, CODEX_HOME: home, CODEX_STAND_IN_LOG: log };
  const provider = { id: 'codex-cli', driver: 'codex-jsonl', command: join(bin, 'codex') };
  const { bindNativeSession, discover } = createCliProviderDiscovery({ environment });
  const catalog = { authenticated: true, models: ['sees'], modelLabels: {}, modelMetadata: {} };
  // The test changes `busy` later on this same object, which the discovery reads anew at each
  // question.
  const session = { isOpen: true, busy: false, readModelCatalog: async () => catalog };
  bindNativeSession(provider, session);
  const starts = async () => {
    writeFileSync(log, '');
    // With `force` a stored result is passed over, but a question under way is still shared.
    const found = await Promise.all(Array.from({ length: 10 }, () => discover(provider, { force: true })));
    assert.ok(found.every(({ available }) => available));
    return readFileSync(log, 'utf8');
  };
  assert.equal(await starts(), '');
  session.busy = true;
  // A single line for ten questions: one process served them all.
  assert.equal(await starts(), 'app-server\n');
  session.busy = false;
  // The new file changes the fingerprint taken when the session was bound, so the session is
  // passed over although it rests.
  writeFileSync(join(home, 'auth.json'), '{}');
  assert.equal(await starts(), 'app-server\n');
});
