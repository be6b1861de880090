/*
 * Tests how configuration resources are read and changed over HTTP, against one server that all
 * tests share. Each change follows the same path: a read gives a snapshotRef, and an update has to
 * bring it back together with its list of changes. The tests cover spent and outdated snapshots,
 * protected keys, workflows closed to agents and resources that can't be edited. Since the server
 * keeps its data from test to test, lists are compared with what was read before and not with
 * fixed contents.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { startTestServer, type TestServer } from './test-server.ts';

let server: TestServer;
before(async () => {
  // Both values are looked at later: the first must not show up in any answer, the second belongs
  // to the provider whose address may not change.
  server = await startTestServer({ SHOP_TOKEN: 'top-secret', QUILLION_OPENCODE_GO_API_KEY: 'k-4711' });
});
after(async () => {
  await server.stop();
  server.remove();
});

/**
 * The context picks one of several resources of a kind, such as a workflow by its id; it stays
 * undefined for those that exist once.
 */
const read = (resource: string, context?: object) =>
  server.ask('/api/configuration/resources/read', { resource, context });
const update = (resource: string, snapshotRef: string, changes: object[], context?: object) =>
  server.ask('/api/configuration/resources/update', { resource, context, snapshotRef, changes });

test('settings are changed on what was read, and read back', async () => {
  const { resources } = await server.ask('/api/configuration/resources');
  // A resource that is added to or taken from the server changes this number.
  assert.equal(resources.length, 11);
  const root = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  // Two reads of the same state: the first is used for saving, the second is outdated by that.
  const first = await read('model-roots');
  const second = await read('model-roots');
  // The "-" at the end of the path appends to the list.
  const add = (path: string) => [{ op: 'set', path: '/roots/-', value: path }];
  const saved = await update('model-roots', first.snapshotRef, add(root));
  assert.deepEqual([saved.ok, saved.saved, saved.verified], [true, true, true]);
  assert.ok(saved.value.roots.includes(root));

  // The folder exists, so the refusals below are due to the snapshots and not to a missing path.
  const late = join(root, 'late');
  mkdirSync(late);
  assert.equal(
    (await update('model-roots', second.snapshotRef, add(late))).error,
    'CONFIGURATION_RESOURCE_CHANGED',
  );
  // The first snapshot was spent by the successful update, hence a different error from that of
  // the second, which was never used but is out of date.
  assert.equal(
    (await update('model-roots', first.snapshotRef, add(late))).error,
    'CONFIGURATION_SNAPSHOT_REQUIRED',
  );
  assert.equal((await read('model-roots')).value.roots.includes(late), false);

  // Writing the value that is already there succeeds without a change, and nothing is saved.
  const same = [{ op: 'set', path: '/roots/0', value: saved.value.roots[0] }];
  const unchanged = await update('model-roots', saved.snapshotRef, same);
  assert.deepEqual([unchanged.ok, unchanged.changed, unchanged.saved], [true, false, false]);
});

test('keys are neither shown nor written; a reference to the environment is taken', async () => {
  const connector = (Authorization: string) => ({
    id: 'shop',
    label: 'Shop',
    transport: 'http',
    url: 'https://shop.example/mcp',
    headers: { Authorization },
    methods: [{ name: 'shop.list', description: 'Lists', inputSchema: { type: 'object' } }],
  });
  // The two attempts differ in the Authorization header alone, so that header decides between
  // refusal and success.
  const add = (authorization: string) => [
    { op: 'set', path: '/connectors/-', value: connector(authorization) },
  ];
  const { snapshotRef } = await read('mcp');
  const refused = await update('mcp', snapshotRef, add('Bearer 1234567890'));
  assert.equal(refused.error, 'CONFIGURATION_CREDENTIAL_FIELD_PROTECTED');
  // biome-ignore lint/suspicious/noTemplateCurlyInString: that is how it looks
  const taken = await update('mcp', snapshotRef, add('Bearer ${ENV:SHOP_TOKEN}'));
  assert.equal(taken.saved, true, JSON.stringify(taken));
  // The name of the variable may be seen; its value, top-secret, may not.
  assert.match(taken.value.connectors[0].headers.Authorization, /SHOP_TOKEN/);
  assert.equal(JSON.stringify(await read('mcp')).includes('top-secret'), false);
});

test('providers are added and removed as a list', async () => {
  const { value, snapshotRef } = await read('providers');
  const own = { id: 'own', kind: 'local-http', label: 'Own', baseUrl: 'http://127.0.0.1:9', model: 'big' };
  const added = await update('providers', snapshotRef, [{ op: 'set', path: '/providers/-', value: own }]);
  assert.equal(added.saved, true, JSON.stringify(added));
  assert.equal(added.value.providers.length, value.providers.length + 1);
  // The place is looked up in the answer, because a removal goes by index and not by id.
  const place = added.value.providers.findIndex(({ id }: { id: string }) => id === 'own');
  const removed = await update('providers', added.snapshotRef, [
    { op: 'remove', path: `/providers/${place}` },
  ]);
  // After adding and removing, the list equals the one before, order included.
  assert.deepEqual(removed.value.providers, value.providers);
});

test('no list of changes sends a key to another host', async () => {
  const { value, snapshotRef } = await read('providers');
  const place = value.providers.findIndex(({ id }: { id: string }) => id === 'opencode-go');
  // Only the address changes; the key would otherwise go along to the new host.
  const move = { op: 'set', path: `/providers/${place}/baseUrl`, value: 'https://elsewhere.example' };
  const { error } = await update('providers', snapshotRef, [move]);
  assert.equal(error, 'CONFIGURATION_AGENT_VALUE_PROTECTED');
  // Read again, because an error alone doesn't prove that nothing was written.
  assert.deepEqual((await read('providers')).value, value);
});

test('what an agent empties of a workflow can be had back, and one that is closed to agents stays closed', async () => {
  const graph = {
    3: { class_type: 'KSampler', inputs: { steps: 20 } },
    4: { class_type: 'SaveImage', inputs: { images: ['3', 0] } },
  };
  const dataBase64 = Buffer.from(JSON.stringify(graph)).toString('base64');
  const { workflow } = await server.ask('/api/comfyui/workflows/import', {
    filename: 'own.json',
    dataBase64,
  });
  const context = { id: workflow.id };
  const { snapshotRef } = await read('workflow', context);
  const emptied = await update('workflow', snapshotRef, [{ op: 'remove', path: '/3' }], context);
  assert.equal(emptied.saved, true, JSON.stringify(emptied));
  // The history file holds the whole graph from before the change, node 3 included.
  assert.deepEqual(JSON.parse(readFileSync(emptied.historyRef, 'utf8')), graph);

  // This snapshot is taken while access is still open, so the later refusal can't come from a
  // stale one.
  const again = await read('workflow', context);
  await server.ask(`/api/comfyui/workflows/${workflow.id}/agent-access`, { enabled: false }, 'PATCH');
  assert.equal((await read('workflow', context)).error, 'workflow_agent_disabled');
  const closed = await update('workflow', again.snapshotRef, [{ op: 'remove', path: '/4' }], context);
  assert.equal(closed.error, 'workflow_agent_disabled');
});

test('what can’t be edited says why', async () => {
  const { resources } = await server.ask('/api/configuration/resources?resource=workflow');
  const [shipped] = resources.filter((entry: { readOnly: boolean }) => entry.readOnly);
  const { snapshotRef, readOnly } = await read('workflow', shipped.context);
  assert.equal(readOnly, true);
  const changes = [{ op: 'set', path: '/x', value: 1 }];
  // The requests all start while this list is built; the loop only awaits their answers. Each
  // pairs an expected code with one way to ask wrongly.
  for (const [error, answer] of [
    ['CONFIGURATION_RESOURCE_READ_ONLY', update('workflow', snapshotRef, changes, shipped.context)],
    ['CONFIGURATION_RESOURCE_UNKNOWN', read('secrets')],
    ['CONFIGURATION_CONTEXT_REQUIRED', read('adapter', {})],
    ['CONFIGURATION_CONTEXT_INVALID', read('mcp', { id: 'x' })],
    ['CONFIGURATION_ADAPTER_NOT_FOUND', read('adapter', { adapterId: 'none' })],
  ] as const) {
    assert.equal((await answer).error, error);
  }
});
