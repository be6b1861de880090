import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createConnectorConfiguration } from './connector-configuration.ts';

test('a file of connectors that was cut off can be written again, and what is left of it stays', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-connectors-'));
  context.after(() => rmSync(folder, { recursive: true, force: true }));
  const configPath = join(folder, 'connectors.json');
  writeFileSync(configPath, '{"schemaVersion":1,"connec');
  const files = createConnectorConfiguration(
    { configPath, bundledConfigPath: join(folder, 'shipped.json') },
    (text) => text,
  );
  const { configuration, sourceDigest } = files.view();
  const methods = [{ name: 'echo', description: 'Answers', inputSchema: { type: 'object' } }];
  const connector = { id: 'shop', transport: 'http', url: 'https://shop.example/', methods };
  files.configure({
    configuration: { ...configuration, connectors: [connector] },
    expectedDigest: sourceDigest,
  });
  assert.deepEqual(
    files.load().map(({ id }) => id),
    ['shop'],
  );
  assert.equal(readdirSync(folder).filter((name) => name.includes('.damaged-')).length, 1);
});
