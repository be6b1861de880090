import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { loadProviderCatalog, loadProviderCatalogIsolated } from './provider-catalog.ts';
import { authorizationHeaders } from './provider-credentials.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-catalog-'));
after(() => rmSync(folder, { recursive: true }));

const CLOUD = {
  id: 'one',
  label: 'One',
  kind: 'cloud-api',
  driver: 'openai-compatible',
  enabled: true,
  model: '',
  baseUrl: 'https://one.example/v1',
  allowedHosts: ['one.example'],
  apiKeyEnv: 'QUILLION_ONE',
};
const LOCAL = { ...CLOUD, id: 'two', kind: 'local-http', baseUrl: 'http://[::1]:11434' };

function files(providers: JsonObject[], override?: JsonObject) {
  const configPath = join(folder, 'base.json');
  const overridePath = join(folder, 'override.json');
  writeFileSync(configPath, JSON.stringify({ schemaVersion: 1, defaultProvider: 'one', providers }));
  rmSync(overridePath, { force: true });
  if (override) writeFileSync(overridePath, JSON.stringify(override));
  return { configPath, overridePath };
}

test('the user’s file is laid over the shipped one', () => {
  const own = {
    schemaVersion: 2,
    providers: [
      { id: 'one', kind: 'cloud-api', label: 'Mine' },
      { ...CLOUD, id: 'three' },
    ],
  };
  const { providers } = loadProviderCatalog(files([CLOUD, LOCAL], own));
  assert.deepEqual(
    providers.map(({ id, label, tier }) => [id, label, tier]),
    [
      ['one', 'Mine', 'api'],
      ['two', 'One', 'local'],
      ['three', 'One', 'api'],
    ],
  );
  assert.deepEqual(providers[0]?.credential, { type: 'environment', variable: 'QUILLION_ONE' });
  const removed = loadProviderCatalog(files([CLOUD, LOCAL], { removedProviderIds: ['one'] }));
  assert.equal(removed.defaultProvider, 'two');
});

test('a wrong entry fails the whole list, and costs only itself where the agent must go on', () => {
  for (const [detail, wrong] of [
    ['two:cloud allowlist', { kind: 'cloud-api', baseUrl: 'https://other.example' }],
    ['two:cloud endpoint', { kind: 'cloud-api', baseUrl: 'http://one.example' }],
    ['two:local endpoint', { baseUrl: 'http://127.0.0.2' }],
    ['two:proxyUrl', { proxyUrl: 'http://127.0.0.1/path' }],
    ['two:apiKeyEnv', { apiKeyEnv: 'HOME', credential: { type: 'none' } }],
    ['two:default model missing from models', { model: 'a', models: ['b'] }],
  ] as const) {
    const places = files([CLOUD, { ...LOCAL, ...wrong }]);
    assert.throws(() => loadProviderCatalog(places), { message: `AGENT_PROVIDER_CONFIG_INVALID:${detail}` });
    const { catalog, configurationError } = loadProviderCatalogIsolated(places);
    assert.deepEqual([catalog.providers.length, configurationError], [1, 'AGENT_PROVIDER_CONFIG_PARTIAL']);
  }
  const secret = files([{ ...CLOUD, headers: { Token: 'x' } }]);
  assert.throws(
    () => loadProviderCatalog(secret),
    /^Error: AGENT_PROVIDER_SECRET_IN_CONFIG:config.providers.0.headers.Token/,
  );
  const nothing = loadProviderCatalogIsolated({ configPath: join(folder, 'none.json') });
  assert.deepEqual(
    [nothing.catalog.defaultProvider, nothing.configurationError],
    ['configuration-error', 'AGENT_PROVIDER_CONFIG_INVALID'],
  );
});

test('a key goes into the header that its provider wants', () => {
  const definition = {
    id: 'opencode-go',
    credential: { type: 'environment', variable: 'EMPTY', fallbackVariable: 'KEY' } as const,
    headers: { 'X-Chat': '{{conversationId}}' },
  };
  const environment = { EMPTY: ' ', KEY: 'k' };
  assert.deepEqual(authorizationHeaders(definition, environment, 'c1'), {
    'X-Chat': 'c1',
    Authorization: 'Bearer k',
    'x-opencode-session': 'c1',
    'user-agent': 'fabrio-agent/1.0',
  });
  const other = { ...definition, id: 'one', apiKeyHeader: 'x-api-key', apiKeyScheme: '' };
  assert.deepEqual(authorizationHeaders(other, environment), {
    'x-api-key': 'k',
    'user-agent': 'fabrio-agent/1.0',
  });
  assert.throws(() => authorizationHeaders(definition, {}), {
    code: 'AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE',
  });
});
