import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { mediaProviderIn } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { createMediaProviderSettings } from './provider-settings.ts';

/**
 * Encryption only reverses the text: enough to show that what is written was encrypted and read
 * back through decrypt, without a real keyring. The folder goes away after the test, even a failed
 * one.
 */
function open(context: TestContext, isAvailable = true) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-providers-'));
  context.after(() => rmSync(folder, { recursive: true, force: true }));
  const turned = (text: string) => [...text].reverse().join('');
  return createMediaProviderSettings(folder, {
    available: () => isAvailable,
    encrypt: (text) => Buffer.from(turned(text)),
    decrypt: (bytes) => turned(Buffer.from(bytes).toString()),
  });
}

test('a key is kept under lock, with the fields that came before it', (context) => {
  const settings = open(context);
  // Values are trimmed, and the 0 is dropped because an empty value counts as not given. With no
  // apiKey in the bundle, provider() answers with the accessKey.
  settings.save({ providerId: 'kling', credentialFields: { accessKey: ' a ', secretKey: 'b', other: 0 } });
  assert.deepEqual(settings.provider('kling'), {
    providerId: 'kling',
    baseUrl: '',
    apiKey: 'a',
    credentialFields: { accessKey: 'a', secretKey: 'b' },
  });
  // The new address has another origin, so the new key begins a fresh bundle there. The slash at
  // the end is not kept.
  const state = settings.save({ providerId: 'kling', apiKey: 'k', baseUrl: 'https://api.test/v1/' });
  assert.deepEqual(
    [state.configuredProviderIds, state.providerBaseUrls],
    [['kling'], { kling: 'https://api.test/v1' }],
  );
  assert.equal(settings.credential('kling'), 'k');
  // The mask covers all rights of group and others.
  assert.equal(statSync(settings.credentialPath).mode & 0o077, 0, 'others can not even see its names');
  // A valid id that is also a name every plain object inherits. Looked up without Object.hasOwn,
  // it would find a function instead of nothing.
  settings.save({ providerId: 'constructor', apiKey: 'k' });
  assert.equal(settings.provider('constructor').baseUrl, '');
  for (const providerId of ['kling', 'constructor']) settings.save({ providerId, clearCredential: true });
  assert.deepEqual(settings.publicState().configuredProviderIds, []);
});

test('a key stays where it was entered for: another address takes one of its own', (context) => {
  const settings = open(context);
  settings.save({ providerId: 'runway', apiKey: 'k' });
  const { defaultBaseUrl: usual } = mediaProviderIn('runway')!;
  const relay = 'https://relay.test/v1';
  const move = { providerId: 'runway', apiKey: '', baseUrl: relay };
  // An empty apiKey is no new key, so the old one would have to move along; the save is refused
  // and the address stays unwritten.
  assert.throws(() => settings.save(move), { message: 'MEDIA_PROVIDER_KEY_ELSEWHERE' });
  assert.equal(settings.provider('runway').baseUrl, '');
  // Naming the usual address changes no place, so no key is needed.
  settings.save({ providerId: 'runway', baseUrl: usual });
  // A field alone counts as something new and allows the move. The old 'k' stays behind: the
  // bundle holds the token only.
  settings.save({ ...move, credentialFields: { token: 't' } });
  assert.deepEqual(settings.provider('runway').credentialFields, { token: 't' });
  // Same origin with another path is still the same place, so the token stays.
  settings.save({ providerId: 'runway', baseUrl: `${relay}/beta` });
  assert.equal(settings.provider('runway').credentialFields?.token, 't');
});

test('one key opens all that its account offers, until a part has another one', (context) => {
  const settings = open(context);
  const keys = () => ['openai-image', 'openai-audio'].map((id) => settings.credential(id));
  const relay = 'https://relay.test/v1';
  settings.save({ providerId: 'openai-image', apiKey: 'k', baseUrl: relay });
  const { configuredProviderIds, providerBaseUrls } = settings.publicState();
  assert.deepEqual(configuredProviderIds, ['openai-audio', 'openai-image']);
  assert.deepEqual(providerBaseUrls, { 'openai-audio': relay, 'openai-image': relay });
  const { apiKey, baseUrl } = settings.provider('openai-audio');
  assert.deepEqual([apiKey, baseUrl], ['k', relay]);
  // Saved under the other id but for the same place, so it replaces the shared key for both.
  settings.save({ providerId: 'openai-audio', apiKey: 'newer', baseUrl: relay });
  assert.deepEqual(keys(), ['newer', 'newer']);

  const elsewhere = { providerId: 'openai-audio', baseUrl: 'https://voices.test' };
  assert.throws(() => settings.save(elsewhere), { message: 'MEDIA_PROVIDER_KEY_ELSEWHERE' });
  // With a key for another place, openai-audio gets an entry of its own and the shared one isn't
  // touched.
  settings.save({ ...elsewhere, apiKey: 'v' });
  assert.deepEqual(keys(), ['newer', 'v']);
  assert.equal(settings.provider('openai-image').baseUrl, relay);
  // Clears only what stands at the place of the voices; after that openai-audio falls back to the
  // shared key and its address. The second clearing below then meets the shared key itself.
  settings.save({ providerId: 'openai-audio', clearCredential: true });
  assert.deepEqual(keys(), ['newer', 'newer']);
  assert.equal(
    settings.publicState().providerBaseUrls['openai-audio'],
    relay,
    'not where its own key was for',
  );
  settings.save({ providerId: 'openai-audio', clearCredential: true });
  assert.deepEqual(settings.publicState().configuredProviderIds, []);
});

test('a key is found again for another use at its place, and for no other place', (context) => {
  const settings = open(context);
  settings.save({ providerId: 'openai-image', apiKey: 'k' });
  settings.save({ providerId: 'runway', apiKey: 'r', baseUrl: 'https://relay.test/v1' });
  settings.save({ providerId: 'kling', credentialFields: { accessKey: 'a', secretKey: 's' } });
  // In order: the usual address of openai-image; the relay without its path, since origins are
  // compared; the place that runway's key has left; kling, whose key needs further fields; another
  // scheme; and no address.
  const addresses = [
    'https://api.openai.com/v1',
    'https://relay.test',
    mediaProviderIn('runway')!.defaultBaseUrl,
    mediaProviderIn('kling')!.defaultBaseUrl,
    'http://api.openai.com',
    '',
  ];
  assert.deepEqual(addresses.map(settings.keyFor), ['k', 'r', '', '', '', '']);
});

test('nothing is written when it can not be kept as it should', (context) => {
  const settings = open(context, false);
  // The long key is one character over the limit. The last two show that an address is checked
  // even when a key is only cleared, and that a bare '?' is refused although its query is empty.
  const cases: [object, string][] = [
    [{ providerId: 'a', apiKey: 'k' }, 'MEDIA_PROVIDER_SECURE_STORAGE_UNAVAILABLE'],
    [{ providerId: 'a' }, 'MEDIA_PROVIDER_CREDENTIAL_REQUIRED'],
    [{ providerId: '../a', apiKey: 'k' }, 'MEDIA_PROVIDER_ID_INVALID'],
    [{ providerId: 'a', apiKey: 'k'.repeat(16385) }, 'MEDIA_PROVIDER_CREDENTIAL_INVALID'],
    [{ providerId: 'a', clearCredential: true, baseUrl: 'http://a.test' }, 'MEDIA_PROVIDER_BASE_URL_INVALID'],
    [
      { providerId: 'a', clearCredential: true, baseUrl: 'https://a.test/?' },
      'MEDIA_PROVIDER_BASE_URL_INVALID',
    ],
  ];
  for (const [payload, message] of cases) assert.throws(() => settings.save(payload as never), { message });
  assert.equal(existsSync(settings.credentialPath), false);
});

test('a file that was cut off is put aside by the next key', (context) => {
  const settings = open(context);
  // An empty file and one that ends in the middle of its JSON: both read as having no keys, and
  // both are kept with their exact content.
  for (const rest of ['', '{"version":3,"cred']) {
    settings.save({ providerId: 'a', apiKey: 'k' });
    writeFileSync(settings.credentialPath, rest);
    assert.deepEqual(settings.publicState().configuredProviderIds, []);
    settings.save({ providerId: 'b', apiKey: 'k' });
    assert.equal(settings.credential('b'), 'k');
    const folder = dirname(settings.credentialPath);
    const kept = readdirSync(folder).filter((name) => name.includes('.damaged-'));
    assert.deepEqual(
      kept.map((name) => readFileSync(join(folder, name), 'utf8')),
      [rest],
    );
    // Without this, the second round would find the damaged file of the first as well.
    rmSync(folder, { recursive: true });
  }
});

test('a file of a later version is kept beside the one that takes its place', (context) => {
  const settings = open(context);
  settings.save({ providerId: 'a', apiKey: 'k' });
  // Valid JSON, but of a version that read() doesn't know, so its bytes must survive the next
  // save.
  writeFileSync(settings.credentialPath, '{"version":9}');
  settings.save({ providerId: 'b', apiKey: 'k' });
  const folder = dirname(settings.credentialPath);
  const texts = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  assert.ok(texts.includes('{"version":9}'));
});
