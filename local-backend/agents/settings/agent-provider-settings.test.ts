import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createCliProviderDiscovery } from '../providers/cli-discovery.ts';
import { loadProviderCatalog } from '../providers/provider-catalog.ts';
import { credentialAvailable } from '../providers/provider-credentials.ts';
import { createAgentProviderSettings } from './agent-provider-settings.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-providers-'));
const shipped = join(import.meta.dirname, '..', '..', '..', 'config', 'agent-providers.json');
const places = { userDataPath: folder, bundledConfigPath: shipped };
const overridePath = join(folder, 'agent', 'agent-providers.local.json');
/** Turns the bytes around, so that no file holds a key in the clear. */
const secureStorage = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
};

/** A tool that speaks as Codex does about its models. */
const tool = join(folder, 'codex');
writeFileSync(
  tool,
  `#!/usr/bin/env node
  const answers = {
    initialize: {}, 'account/read': { account: { type: 'chatgpt' } },
    'model/list': { data: [
      { model: 'gpt-large', displayName: 'Large', supportedReasoningEfforts: [{ reasoningEffort: 'high' }] },
      { model: 'gpt-small', isDefault: true }, { model: 'secret', hidden: true }] },
  };
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    if (id) console.log(JSON.stringify({ id, result: answers[method] }));
  });`,
);
chmodSync(tool, 0o755);
const environment = { ...process.env, PATH: `${folder}:${process.env.PATH}` };

/** An endpoint with the given answers; it keeps what it was asked. */
const asked: { path: string; key: string }[] = [];
let answers: Record<string, [status: number, body?: JsonObject]> = {};
const endpoint = createServer((request: IncomingMessage, response) => {
  const path = request.url ?? '';
  asked.push({ path, key: request.headers.authorization ?? '' });
  const [status, body] = answers[path] ?? [404];
  response.writeHead(status, { 'Content-Type': 'application/json', Location: 'http://127.0.0.1:9/' });
  response.end(JSON.stringify(body ?? {}));
  request.resume();
});
await new Promise<void>((resolve) => endpoint.listen(0, '127.0.0.1', resolve));
const baseUrl = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}/v1`;

const settings = createAgentProviderSettings({
  ...places,
  secureStorage,
  cliDiscovery: createCliProviderDiscovery({ environment }),
});

beforeEach(() => {
  rmSync(join(folder, 'agent'), { recursive: true, force: true });
  asked.length = 0;
  answers = {};
});
after(() => {
  endpoint.close();
  rmSync(folder, { recursive: true });
});

const GATEWAY = { label: 'My GW', baseUrl: 'https://gw.example/v1//', model: 'big', apiKey: ' k-4711 ' };

test('a provider is stored with its key apart, becomes the default, and goes again', () => {
  const saved = settings.save(GATEWAY);
  assert.deepEqual([saved.selectedProviderId, saved.defaultProvider], ['cloud-my-gw', 'cloud-my-gw']);
  assert.deepEqual(
    [saved.provider?.baseUrl, saved.provider?.credentialConfigured],
    ['https://gw.example/v1', true],
  );
  for (const file of [overridePath, settings.credentialPath]) {
    assert.equal(readFileSync(file, 'utf8').includes('k-4711'), false, file);
  }
  assert.equal(JSON.stringify(saved).includes('4711'), false);
  const variable = /^QUILLION_PROVIDER_CLOUD_MY_GW_[0-9A-F]{10}_API_KEY$/;
  const [[name = '', key] = []] = Object.entries(settings.runtimeEnvironment()).filter(([each]) =>
    variable.test(each),
  );
  assert.equal(key, 'k-4711');
  const catalog = loadProviderCatalog({ configPath: shipped, overridePath });
  assert.equal(catalog.providers.find(({ id }) => id === 'cloud-my-gw')?.credential.variable, name);

  assert.equal(settings.save({ ...GATEWAY, makeDefault: false }).selectedProviderId, 'cloud-my-gw-2');
  assert.equal(settings.publicState().defaultProvider, 'cloud-my-gw');
  assert.equal(settings.remove('cloud-my-gw').defaultProvider, 'opencode-go');
  settings.remove('cloud-my-gw-2');
  assert.equal(existsSync(settings.credentialPath), false);
  assert.throws(() => settings.remove('codex-cli'), { code: 'AGENT_PROVIDER_BUILTIN_CANNOT_DELETE' });
});

test('no phone is told where a service lies: with some of them the address is the key', async () => {
  settings.save(GATEWAY);
  const told = async (fromPhone: boolean) =>
    JSON.stringify(await settings.read({ discoverCli: '0', fromPhone })).includes('gw.example');
  assert.deepEqual([await told(false), await told(true)], [true, false]);
});

test('when a changed service can’t be saved whole, it keeps its address and its key', () => {
  const { provider } = settings.save(GATEWAY);
  const id = provider!.id;
  const failing = createAgentProviderSettings({
    ...places,
    secureStorage: {
      ...secureStorage,
      encrypt() {
        throw new Error('the keyring is locked');
      },
    },
  });
  const moved = { ...GATEWAY, id, baseUrl: 'https://other.example/v1', apiKey: 'another' };
  assert.throws(() => failing.save(moved), /locked/);
  // A folder in the place of the file is what no write replaces.
  const file = readFileSync(settings.credentialPath);
  rmSync(settings.credentialPath);
  mkdirSync(settings.credentialPath);
  assert.throws(() => settings.save({ ...moved, apiKey: '' }));
  rmSync(settings.credentialPath, { recursive: true });
  writeFileSync(settings.credentialPath, file);
  const [known] = settings.publicState().providers.filter((each) => each.id === id);
  assert.deepEqual([known?.baseUrl, known?.credentialConfigured], ['https://gw.example/v1', true]);
  assert.deepEqual(
    readdirSync(join(folder, 'agent')).filter((name) => name.includes('before')),
    [],
  );
});

test('a damaged file of keys costs the keys in it, and no new one', () => {
  settings.save(GATEWAY);
  writeFileSync(settings.credentialPath, '{"version":2,"prov');
  assert.equal(settings.publicState().provider?.credentialConfigured, false);
  assert.equal(settings.save(GATEWAY).provider?.credentialConfigured, true);
  const kept = readdirSync(join(folder, 'agent')).filter((name) => name.includes('.damaged-'));
  assert.equal(kept.length, 1);
});

test('a damaged file of providers is put aside by the next one', () => {
  settings.save(GATEWAY);
  writeFileSync(overridePath, '{"schemaVersion":2,"ti');
  assert.equal(
    settings.publicState().providers.some(({ id }) => id === 'cloud-my-gw'),
    false,
  );
  assert.equal(settings.save(GATEWAY).provider?.id, 'cloud-my-gw');
  const kept = readdirSync(join(folder, 'agent')).filter((name) =>
    name.startsWith('agent-providers.local.json.damaged-'),
  );
  assert.equal(kept.length, 1);
});

test('a key stays with the place that it was entered for', async () => {
  settings.save({ ...GATEWAY, id: 'own', kind: 'local-http', baseUrl });
  answers['/v1/models'] = [200, { data: [{ id: 'big', context_window: '4096' }] }];
  const found = await settings.probe({ providerId: 'own' });
  assert.deepEqual(
    [found.probe, found.modelPresent, found.modelMetadata],
    ['models', true, { big: { contextLength: 4096 } }],
  );
  assert.equal(asked.at(-1)?.key, 'Bearer k-4711');
  settings.save({ ...GATEWAY, id: 'own', kind: 'local-http', baseUrl, apiKey: '', label: 'Renamed' });
  assert.ok(Object.values(settings.runtimeEnvironment()).includes('k-4711'));
  const elsewhere = { providerId: 'own', baseUrl: 'https://elsewhere.example', model: 'big' };
  await assert.rejects(settings.probe(elsewhere), { code: 'AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE' });
  settings.save({
    ...GATEWAY,
    id: 'own',
    kind: 'cloud-api',
    baseUrl: 'https://elsewhere.example',
    apiKey: '',
  });
  assert.equal(settings.publicState().provider?.credentialConfigured, false);
});

test('a key follows no provider that somebody else has moved, or made anew under its name', () => {
  settings.save({ ...GATEWAY, id: 'own' });
  const moved = JSON.parse(readFileSync(overridePath, 'utf8'));
  const entry = moved.tiers.api.providers.find(({ id }: { id: string }) => id === 'own');
  Object.assign(entry, { baseUrl: 'https://elsewhere.example', allowedHosts: ['elsewhere.example'] });
  writeFileSync(overridePath, JSON.stringify(moved));
  assert.equal(settings.publicState().provider?.credentialConfigured, false);
  assert.equal(JSON.stringify(settings.runtimeEnvironment()).includes('k-4711'), false);

  // The server has its keys from the environment.
  const server = createAgentProviderSettings({ userDataPath: join(folder, 'server'), overridePath });
  process.env[entry.credential.variable] = 'k-0815';
  server.remove('own');
  server.save({ ...GATEWAY, id: 'own', baseUrl: 'https://elsewhere.example', apiKey: '' });
  assert.equal(server.publicState().provider?.credentialConfigured, false);
});

test('who gives a service the name of one that another program knows doesn’t send it the key of that', (context) => {
  const file = join(folder, 'auth.json');
  const secret = { type: 'api', key: 'k-2342' };
  writeFileSync(file, JSON.stringify({ v4evudr: secret, 'opencode-go': secret }));
  process.env.QUILLION_OPENCODE_AUTH_PATH = file;
  context.after(() => delete process.env.QUILLION_OPENCODE_AUTH_PATH);
  const isConfigured = (wanted: string) =>
    settings.publicState().providers.find(({ id }) => id === wanted)?.credentialConfigured;
  assert.equal(isConfigured('opencode-go'), true);

  settings.save({ ...GATEWAY, label: 'V4evudr', apiKey: '' });
  settings.save({ ...GATEWAY, id: 'opencode-go', apiKey: '' });
  const { providers } = loadProviderCatalog({ configPath: shipped, overridePath });
  for (const id of ['cloud-v4evudr', 'opencode-go']) {
    assert.equal(isConfigured(id), false, id);
    assert.equal(credentialAvailable(providers.find((each) => each.id === id)!), false, id);
  }
  settings.save({ ...GATEWAY, id: 'opencode-go', baseUrl: 'https://opencode.ai/zen/go/v1', apiKey: '' });
  assert.equal(isConfigured('opencode-go'), true);
});

test('an endpoint without a list of models is tried with a word; what refuses is told', async () => {
  const draft = { kind: 'local-http', baseUrl, model: 'big', providerId: 'draft' };
  answers['/v1/responses'] = [200];
  assert.equal((await settings.probe(draft)).probe, 'responses');
  answers['/v1/chat/completions'] = [401];
  await assert.rejects(settings.probeModel(draft), { message: 'AGENT_PROVIDER_PROBE_FAILED:401' });
  answers['/v1/models'] = [307];
  await assert.rejects(settings.probe(draft), { message: 'AGENT_PROVIDER_PROBE_FAILED:307' });
});

test('what can’t be a provider is refused before anything is written', () => {
  for (const [code, wrong] of [
    ['AGENT_PROVIDER_BASE_URL_INVALID', { baseUrl: 'http://gw.example' }],
    ['AGENT_PROVIDER_BASE_URL_INVALID', { kind: 'local-http', baseUrl: 'https://192.168.1.5/v1' }],
    ['AGENT_PROVIDER_BASE_URL_INVALID', { baseUrl: 'https://me:word@gw.example' }],
    ['AGENT_PROVIDER_MODEL_INVALID', { model: ' ' }],
    ['AGENT_PROVIDER_TOKEN_LIMIT_INVALID', { contextLength: 1023 }],
    ['AGENT_PROVIDER_TOKEN_LIMIT_INVALID', { contextLength: 2048, maxOutputTokens: 2049 }],
    ['AGENT_PROVIDER_REASONING_INVALID', { reasoningEfforts: ['!'] }],
    ['AGENT_PROVIDER_CREDENTIAL_INVALID', { apiKey: 'x'.repeat(16_385) }],
    ['AGENT_PROVIDER_ID_INVALID', { id: 'Own' }],
  ] as const) {
    assert.throws(() => settings.save({ ...GATEWAY, ...wrong }), { code });
  }
  const bare = createAgentProviderSettings(places);
  assert.throws(() => bare.save(GATEWAY), { code: 'AGENT_PROVIDER_SECURE_STORAGE_UNAVAILABLE' });
  assert.equal(existsSync(overridePath), false);
});

test('the models of a command-line tool are offered once it was asked', async () => {
  const choice = { id: 'codex-cli', kind: 'cli', enabledModels: ['gpt-large'], reasoningEffort: 'high' };
  assert.throws(() => settings.save(choice), { code: 'AGENT_PROVIDER_CLI_MODEL_UNAVAILABLE' });
  const { providers } = await settings.publicStateAsync();
  const codex = providers.find(({ id }) => id === 'codex-cli');
  assert.deepEqual(
    [codex?.available, codex?.models, codex?.model],
    [true, ['gpt-large', 'gpt-small'], 'gpt-small'],
  );
  const other = providers.find(({ id }) => id === 'antigravity-cli');
  assert.equal(other?.discovery?.status, 'runtime-unavailable');
  assert.equal(settings.save(choice).restartRequired, true);
  assert.equal(settings.save(choice).restartRequired, false, 'nothing changed');
});
