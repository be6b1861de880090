// biome-ignore-all lint/suspicious/noTemplateCurlyInString: references to the environment look like this
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyConfigurationChanges, configurationChangesMatch } from './configuration-changes.ts';
import { redactConfigurationValue } from './credentials.ts';
import { readConfigurationPointer } from './json-pointer.ts';

const PROVIDERS = {
  providers: [
    {
      id: 'own',
      'x/y': 1,
      apiKey: 'k-123',
      headers: { Authorization: '${ENV:OWN_KEY}', Note: 'Bearer abcdefg' },
      credentials: { stored: true, region: 'eu', key: 7 },
    },
  ],
  proxy: 'http://me:word@proxy.example/',
  roots: ['a', 'b', 'c'],
};

test('secrets are taken out wherever they stand, and their places told', () => {
  const { value, protectedPaths } = redactConfigurationValue(PROVIDERS);
  assert.deepEqual(protectedPaths, [
    '/providers/0/apiKey',
    '/providers/0/headers/Note',
    '/providers/0/credentials/region',
    '/providers/0/credentials/key',
    '/proxy',
  ]);
  assert.equal(value.providers[0]?.headers.Authorization, '${ENV:OWN_KEY}');
  assert.equal(value.providers[0]?.credentials.stored, true);
  assert.equal(JSON.stringify(value).includes('k-123'), false);
  const inQuery = redactConfigurationValue({ url: 'https://api.example/v1?access_token=x&q=1' });
  assert.deepEqual(inQuery.protectedPaths, ['/url']);
  const keys = ['sk-abcdef12', 'key=sk-abcdef12', 'a/sk-abcdef12'];
  const names = ['/mnt/disk-archive/models', 'mask-layer1.png', 'task-classifier.pt'];
  assert.deepEqual(redactConfigurationValue([...keys, ...names]).value, [null, null, null, ...names]);
});

test('what a program is given as a key is one, too', () => {
  const database = 'postgres://anna:word@db.example/films';
  const args = ['server.js', '--api-key=k-1', '--hf-token', 'k-2', database, 'API_KEY=k-3', '--port', '80'];
  assert.deepEqual(redactConfigurationValue({ args }).value.args, [
    ...['server.js', null, '--hf-token', null, null, null, '--port', '80'],
  ]);
  const plain = [
    '--max-tokens',
    '900',
    'ssh://git@host.example/films',
    '--token=${ENV:OWN_KEY}',
    '--tokenizer',
    'x',
  ];
  assert.deepEqual(redactConfigurationValue(plain).value, plain);
});

test('changes set, append and remove; the base stays', () => {
  const changed = applyConfigurationChanges(PROVIDERS, [
    { op: 'set', path: '/roots/3', value: 'd' },
    { op: 'set', path: '/roots/-', value: 'e' },
    { op: 'remove', path: '/roots/0' },
    { op: 'set', path: '/providers/0/x~1y', value: { z: 2 } },
    { op: 'set', path: '/providers/0/name', value: 'Own' },
  ]);
  assert.deepEqual(changed.roots, ['b', 'c', 'd', 'e']);
  assert.deepEqual(readConfigurationPointer(changed, '/providers/0/x~1y/z'), 2);
  assert.deepEqual(PROVIDERS.roots, ['a', 'b', 'c']);
  const changes = [{ op: 'remove', path: '/roots/0' } as const];
  assert.ok(configurationChangesMatch(changed, changed, changes));
  assert.equal(configurationChangesMatch(PROVIDERS, changed, changes), false);
});

const set = (path: unknown, ...value: unknown[]) => ({
  op: 'set',
  path,
  ...(value.length && { value: value[0] }),
});

for (const [code, change] of [
  ['CREDENTIAL_FIELD_PROTECTED', set('/providers/0/apiKey', 'mine')],
  ['CREDENTIAL_FIELD_PROTECTED', set('/providers/0/apiKey', '${ENV:OWN_KEY}')],
  ['CREDENTIAL_FIELD_PROTECTED', set('/providers/-', { id: 'b', token: 'mine' })],
  ['CREDENTIAL_FIELD_PROTECTED', set('/providers/0/credentials/new', 'mine')],
  ['CREDENTIAL_FIELD_PROTECTED', { op: 'remove', path: '/providers/0' }],
  ['CREDENTIAL_FIELD_PROTECTED', set('/providers', [])],
  ['POINTER_NOT_FOUND', set('/roots/4', 'x')],
  ['POINTER_NOT_FOUND', { op: 'remove', path: '/roots/3' }],
  ['POINTER_NOT_FOUND', { op: 'remove', path: '/none' }],
  ['POINTER_NOT_FOUND', set('/none/deeper', 1)],
  ['POINTER_INDEX_INVALID', set('/roots/01', 'x')],
  ['POINTER_INVALID', set('/a~2', 1)],
  ['POINTER_INVALID', set('', {})],
  ['POINTER_PROTECTED', set('/constructor/x', 1)],
  ['POINTER_PROTECTED', set('/new', JSON.parse('{"a":{"__proto__":1}}'))],
  ['CHANGE_VALUE_REQUIRED', set('/new')],
  ['CHANGE_INVALID', { op: 'remove', path: '/proxy', value: 1 }],
  ['CHANGE_INVALID', { op: 'move', path: '/proxy' }],
] as const) {
  test(`${JSON.stringify(change)} is refused`, () => {
    assert.throws(() => applyConfigurationChanges(PROVIDERS, [change]), { code: `CONFIGURATION_${code}` });
  });
}

test('where no secret is stored, a reference to the environment may stand', () => {
  const change = { op: 'set', path: '/apiKey', value: 'Bearer ${ENV:KEY}' };
  assert.deepEqual(applyConfigurationChanges({}, [change]), { apiKey: 'Bearer ${ENV:KEY}' });
});
