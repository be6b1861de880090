import assert from 'node:assert/strict';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { cliProviderDiscovery } from './cli-discovery.ts';

const bin = resolve(import.meta.dirname, '../../../stand-ins/codex/bin');

test('a Codex tool tells its models, and one that is missing says so', async () => {
  const discover = (command: string) =>
    cliProviderDiscovery.discover({ id: 'codex-cli', kind: 'cli', driver: 'codex-jsonl', command } as never);
  const found = await discover(join(bin, 'codex'));
  assert.deepEqual([found.discovery.status, found.models], ['ready', ['words-only', 'sees']]);
  assert.equal((await discover(join(bin, 'gone'))).discovery.status, 'runtime-unavailable');
});
