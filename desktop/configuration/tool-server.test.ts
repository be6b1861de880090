/*
 * Runs the tool server, the resources and the credential settings together on a temporary folder,
 * with preferences kept in memory. Requests go over real HTTP with the origin and token from the
 * pointer file, while changes by agents call `resources.update` directly. The tests share one
 * folder and one bridge and build on each other: the connector file that one test leaves is the
 * starting point of the next. The test that closes the bridge has to come last.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createMediaProviderSettings } from '../media/providers/provider-settings.ts';
import type { SecretStorage } from '../runtime/system/secrets.ts';
import { DEFAULTS, type PreferenceSet } from '../shared/desktop-preferences.ts';
import { createConnectorCredentialSettings } from './connector-credentials.ts';
import { createDesktopConfigurationResources } from './desktop-resources.ts';
import { createDesktopPreferenceToolBridge } from './tool-server.ts';

const directory = mkdtempSync(join(tmpdir(), 'fabrio-configuration-'));
/** Turns the bytes around, so that no file holds a key in the clear. */
const secrets: SecretStorage = {
  available: () => true,
  encrypt: (text) => Buffer.from(text).reverse(),
  // `reverse` works in place, so the bytes are copied first and the caller's own stay as they are.
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
};
let preferences: PreferenceSet = { ...DEFAULTS };
const connectors = createConnectorCredentialSettings(directory, secrets);
const resources = createDesktopConfigurationResources({
  directory,
  // A function and not the object itself, because `save` replaces `preferences` as a whole.
  read: () => preferences,
  save: async (value) => {
    preferences = value as unknown as PreferenceSet;
  },
  mediaProviderSettings: createMediaProviderSettings(directory, secrets),
  connectorCredentialSettings: connectors,
  agentBridgeRefresh: { schedule: async () => ({ pending: true, restarted: false }) },
});
const bridge = await createDesktopPreferenceToolBridge({ directory, resources });
/**
 * Taken from the file, as a tool would do it, so each request below also proves that the pointer
 * is right.
 */
const { origin, token } = JSON.parse(readFileSync(bridge.pointer, 'utf8'));
after(() => rmSync(directory, { recursive: true }));

/**
 * A text goes out as it stands, which allows bodies that are no JSON; anything else is serialized.
 * Given headers come after the token and can replace it.
 */
async function ask(method: string, name: string, body?: unknown, headers: object = {}) {
  const answer = await fetch(`${origin}/configuration/v1/${name}`, {
    method,
    headers: { 'x-fabrio-configuration-token': token, ...headers },
    ...(body !== undefined && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
  });
  return [answer.status, await answer.json()] as const;
}

/** `fetch` names no host but the real one. */
const asHost = (host: string) =>
  new Promise((resolve, reject) => {
    const asked = request(`${origin}/configuration/v1/health`, { headers: { host } }, (answer) => {
      // Drains the body, which nobody reads; otherwise the answer would never end and would hold
      // its connection.
      answer.resume();
      resolve(answer.statusCode);
    });
    asked.on('error', reject).end();
  });

test('only who has read the user’s own file gets in', async () => {
  // The mask removes the bits for the file type and leaves the permissions: read and write for the
  // owner, nothing for others.
  assert.equal(statSync(bridge.pointer).mode & 0o777, 0o600);
  assert.equal((await ask('GET', 'desktop', undefined, { 'x-fabrio-configuration-token': 'no' }))[0], 401);
  assert.equal((await ask('GET', 'desktop', undefined, { origin: 'https://page.example' }))[0], 403);
  assert.equal(await asHost(origin.slice(7).replace('127.0.0.1', 'localhost')), 403);
  assert.equal(await asHost(origin.slice(7)), 200);
  // The query is not cut off, so the server looks for a resource called `desktop?x=1`.
  assert.equal((await ask('GET', 'desktop?x=1'))[0], 404);
  assert.equal((await ask('POST', 'desktop', {}))[0], 405);
});

test('a setting changes on the state that was read, and only on that', async () => {
  const [, { value, digest }] = await ask('GET', 'desktop');
  assert.deepEqual(value, DEFAULTS);
  // Sends the whole value, since preferences that are left out would fall back to their defaults.
  const change = { value: { ...value, preventSleep: true }, expectedDigest: digest };
  const [status, saved] = await ask('PUT', 'desktop', change);
  assert.deepEqual([status, saved.value.preventSleep], [200, true]);
  // The same change again: the first one has moved the digest, so the one it names is out of date.
  assert.deepEqual(await ask('PUT', 'desktop', change), [
    409,
    { ok: false, error: 'CONFIGURATION_TOOL_CONFLICT' },
  ]);
  // 70,000 bytes exceed the 65,536 of `media`. The text is no JSON either, but reading stops
  // before anything is parsed, hence 413 and not 400.
  assert.equal((await ask('PUT', 'media', 'x'.repeat(70_000)))[0], 413);
  assert.equal((await ask('PUT', 'media', 'no json'))[0], 400);
  // The digest is stale here too, but the fields are checked before it, which makes this 400 and
  // not 409.
  assert.equal((await ask('PUT', 'desktop', { value: { colour: 1 }, expectedDigest: digest }))[0], 400);
});

test('tools store keys, agents don’t, and an agent has no key sent to another host', async () => {
  const own = { providerId: 'own', apiKey: 'k-4711', baseUrl: 'https://api.example' };
  // `missing` is what the digest reads as long as the store has no file.
  assert.equal((await ask('PUT', 'media', { value: own, expectedDigest: 'missing' }))[0], 200);
  assert.equal(
    readFileSync(join(directory, 'media-providers', 'credentials.json'), 'utf8').includes('k-4711'),
    false,
  );

  // Reads the digest right before each change, so that a refusal comes from the value and not from
  // a conflict.
  const agent = (value: object) =>
    resources.update('media', { value, expectedDigest: resources.read('media').digest }, { agent: true });
  // The first value fails because it names `apiKey`, the second because it would take the stored
  // key to another host.
  for (const value of [own, { providerId: 'own', baseUrl: 'https://elsewhere.example' }]) {
    assert.equal((await agent(value)).error, 'CONFIGURATION_AGENT_VALUE_PROTECTED');
  }
  assert.equal((await agent({ providerId: 'own', baseUrl: 'https://api.example/v2' })).ok, true);
  // The address may change hosts here because the key is given up in the same step.
  const leaving = { providerId: 'own', baseUrl: 'https://elsewhere.example', clearCredential: true };
  assert.equal((await agent(leaving)).ok, true);
});

test('the key of a connector reaches the server’s environment and nothing else', async () => {
  const saved = { value: { id: 'my-shop', apiKey: ' k-0815 ' }, expectedDigest: 'missing' };
  const [status, answer] = await ask('PUT', 'mcp-credentials', saved);
  // `pending` comes from the `schedule` given above, which reports a restart that is still to
  // come.
  assert.deepEqual([status, answer.result.pending], [200, true]);
  assert.equal(JSON.stringify(answer).includes('k-0815'), false);
  // The spaces around the key are gone, and `my-shop` has become `MY_SHOP` in the name of the
  // variable.
  assert.deepEqual(connectors.runtimeEnvironment(), { FABRIO_MCP_MY_SHOP_KEY: 'k-0815' });
  connectors.save({ id: 'my-shop', clearCredential: true });
  // Clearing leaves the variable in place with an empty text instead of dropping it.
  assert.deepEqual(connectors.runtimeEnvironment(), { FABRIO_MCP_MY_SHOP_KEY: '' });
  assert.throws(() => connectors.save({ id: 'my-shop' }), { code: 'CONNECTOR_CREDENTIAL_REQUIRED' });
  assert.throws(() => connectors.save({ id: 'My_Shop' }), { code: 'connector_config_invalid' });
});

test('a file of keys in another form is named to the tool, and stays; one that was cut off makes way', async () => {
  const file = join(directory, 'connector-credentials.json');
  const stored = readFileSync(file, 'utf8');
  writeFileSync(file, '{"version": 2}');
  const refused = [400, { ok: false, error: 'CONNECTOR_CREDENTIAL_FILE_INVALID' }];
  assert.deepEqual(await ask('GET', 'mcp-credentials'), refused);
  // The digest can be taken even of a file whose content is refused. The change thus passes the
  // conflict check, and the refusal comes from the save.
  const change = { value: { id: 'my-shop', apiKey: 'k' }, expectedDigest: connectors.sourceDigest() };
  assert.deepEqual(await ask('PUT', 'mcp-credentials', change), refused);
  assert.equal(readFileSync(file, 'utf8'), '{"version": 2}');
  assert.deepEqual(connectors.runtimeEnvironment(), {}, 'the server starts all the same');

  // Without its last nine characters the text is no longer complete JSON. Unlike the file of
  // another version, it doesn't block the next save.
  writeFileSync(file, stored.slice(0, -9));
  assert.deepEqual(connectors.runtimeEnvironment(), {});
  connectors.save({ id: 'my-shop', apiKey: 'k-2' });
  assert.deepEqual(connectors.runtimeEnvironment(), { FABRIO_MCP_MY_SHOP_KEY: 'k-2' });
  connectors.forget('my-shop');
  assert.deepEqual(connectors.runtimeEnvironment(), { FABRIO_MCP_MY_SHOP_KEY: '' });
  // One file was set aside, the one cut short; the file with version 2 was left where it was.
  assert.equal(readdirSync(directory).filter((name) => name.includes('.damaged-')).length, 1);
  writeFileSync(file, stored);
});

test('the way in goes with the server', () => {
  bridge.close();
  assert.equal(existsSync(bridge.pointer), false);
});
