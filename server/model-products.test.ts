// An installation with products of its own, served by the real server. No ComfyUI, no graphics card, no network.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { WebSocket } from 'ws';
import { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import { startTestServer } from './test-server.ts';

const HEADER = JSON.stringify({ up: { dtype: 'F16', shape: [2], data_offsets: [0, 4] } });
const SIZE = 8 + HEADER.length + 4;

/** A real weight file of a few dozen bytes, larger by what is added. */
function placeWeight(file: string, more = 0): void {
  const length = Buffer.alloc(8);
  length.writeBigUInt64LE(BigInt(HEADER.length));
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, Buffer.concat([length, Buffer.from(HEADER), Buffer.alloc(4 + more)]));
}

async function installation(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-installation-'));
  const config = join(home, 'resources-of-a-test', 'config');
  cpSync(resolve(import.meta.dirname, '../config'), config, {
    recursive: true,
    filter: (path) => !path.endsWith('contracts') && !path.endsWith('canvas-model'),
  });
  const registry = exampleRegistry();
  registry.artifacts[0]!.files = [{ relativePath: 'painter-weight.safetensors', bytes: SIZE }];
  writeFileSync(join(config, 'model-products.json'), JSON.stringify(registry));
  const server = await startTestServer({ QUILLION_RESOURCE_ROOT: dirname(config) });
  t.after(() => {
    server.remove();
    rmSync(home, { recursive: true, force: true });
  });
  const models = join(home, 'models');
  mkdirSync(models);
  return { server, registry, models };
}

test('the products of an installation, renamed by the user, and refused where a change breaks a rule', async (t) => {
  const { server, registry } = await installation(t);
  const path = '/api/models/products/config';
  const first = await server.ask(path);
  assert.equal(first.status, 'valid');
  assert.deepEqual(
    first.configuration.products.map(({ id }: { id: string }) => id),
    registry.products.map(({ id }) => id),
  );
  assert.deepEqual(first.configuration.disabledProductIds, ['retired']);

  const baseline = ({ revision, sourceDigest }: typeof first) => ({
    expectedRevision: revision,
    expectedDigest: sourceDigest,
  });
  const events = `${server.origin.replace('http', 'ws')}/api/events?projectId=catalog-model-products`;
  const socket = new WebSocket(events, [`ql-token.${server.token}`]);
  t.after(() => socket.terminate());
  const changed = once(socket, 'message').then(() => once(socket, 'message'));
  await once(socket, 'open');
  const rename = { op: 'set', collection: 'products', recordId: 'painter', path: '/label', value: 'Mine' };
  const receipt = await server.ask(path, { ...baseline(first), recordPatches: [rename] }, 'PUT');
  assert.equal(receipt.ok, true);
  assert.equal(receipt.configuration.products[0].label, 'Mine');
  const { kind, configurationDigest } = JSON.parse(String((await changed)[0]));
  assert.deepEqual([kind, configurationDigest], ['model.configuration.changed', receipt.configurationDigest]);
  const stored = readFileSync(receipt.overrideFile, 'utf8');
  assert.deepEqual(JSON.parse(stored).products, [{ ...registry.products[0], label: 'Mine' }]);

  const inList = {
    ...rename,
    collection: 'capabilityProfiles',
    recordId: 'pictures',
    path: '/modes/01/label',
  };
  const { componentSetId, ...product } = registry.products[0]!;
  const slider = {
    id: 'a',
    label: 'a',
    type: 'number',
    widget: 'slider',
    minimum: 0,
    maximum: 9,
    step: 3,
    default: 4,
  };
  const part = { schemaVersion: 2, revision: 0 };
  const refused: [field: string, change: object][] = [
    ['recordPatches.path', { recordPatches: [{ ...rename, path: '/id' }] }],
    ['recordPatches.index', { recordPatches: [inList] }],
    ['recordPatches', { recordPatches: Array(129).fill(rename) }],
    [
      'product.primaryRole',
      { configuration: { ...part, products: [{ ...product, componentSetId, primaryArtifactId: 'ink' }] } },
    ],
    [
      'control.sliderDefaultGrid',
      { configuration: { ...part, capabilityProfiles: [{ id: 'own', modes: [], controls: [slider] }] } },
    ],
  ];
  for (const [field, change] of refused) {
    const answer = await server.ask(path, { ...baseline(receipt), ...change }, 'PUT');
    assert.equal(answer.error, `MODEL_PRODUCT_CONFIGURATION_INVALID:${field}`);
  }
  assert.equal(readFileSync(receipt.overrideFile, 'utf8'), stored);

  await server.stop();
  await server.start();
  assert.equal((await server.ask(path)).configuration.products[0].label, 'Mine');

  // In one step: for a moment the file would be empty, which stands for no changes at all.
  writeFileSync(`${receipt.overrideFile}.half`, stored.slice(0, stored.length / 2));
  renameSync(`${receipt.overrideFile}.half`, receipt.overrideFile);
  const stale = await server.ask(path);
  assert.deepEqual([stale.status, stale.configuration.products[0].label], ['stale', 'Mine']);
  assert.match(stale.diagnostics[0].code, /JSON/);
});

test('a product says whether its weights are there, and whether the machine suits it', async (t) => {
  const { server, models } = await installation(t);
  const status = async () => {
    await server.ask('/api/models/config', { roots: [models] }, 'PUT');
    const { productRegistry } = await server.ask('/api/models');
    const [painter] = productRegistry.products;
    return [painter.status, painter.dependencies[0].artifactId];
  };
  const weight = join(models, 'painter-weight.safetensors');
  assert.deepEqual(await status(), ['missing', 'encoder']);
  placeWeight(weight);
  assert.deepEqual(await status(), ['missing', 'encoder']);
  placeWeight(join(models, 'encoder-small.safetensors'));
  assert.deepEqual(await status(), ['indexed', 'encoder-small']);
  placeWeight(join(models, 'encoder.safetensors'));
  assert.deepEqual(await status(), ['indexed', 'encoder']);
  placeWeight(weight, 1);
  assert.deepEqual(await status(), ['mismatch', 'encoder']);
  placeWeight(weight);
  const copy = join(models, 'copies', 'painter-weight.safetensors');
  placeWeight(copy);
  utimesSync(copy, 1, 1);
  assert.deepEqual(await status(), ['ambiguous', 'encoder']);
  rmSync(copy);
  assert.deepEqual(await status(), ['indexed', 'encoder']);

  const before = await server.ask('/api/models/products/config');
  const answer = await server.ask('/api/models/products/inspect', {
    productId: 'painter',
    runtimeCheck: true,
  });
  const { status: fitness, reasons } = answer.runtimeAssessment;
  assert.ok(['unknown', 'unsupported'].includes(fitness));
  assert.match(reasons.join(''), /\p{Script=Han}/u);
  assert.deepEqual(await server.ask('/api/models/products/config'), before);
  assert.equal(
    (await server.ask('/api/models/products/inspect', { productId: 'painter' })).status,
    'matched',
  );

  const picked = await server.ask('/api/models?view=node-picker&category=video');
  assert.deepEqual(Object.keys(picked), ['models', 'productRegistry']);
  assert.ok(!JSON.stringify(picked.models).includes(models));
});
