// An installation with products of its own, served by the real server. No ComfyUI, no graphics card, no network.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { WebSocket } from 'ws';
import { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';
import { installProduct, placeWeight, spoilTemplate, WEIGHT_SIZE } from './test-product-installation.ts';
import { startTestServer } from './test-server.ts';

/**
 * Gives each test its own copy of the shipped configuration with the example products in it, so a
 * test may change it freely. The models folder is created but not yet saved as a root, which a
 * test that needs it has to do.
 */
async function installation(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-installation-'));
  const config = copyShippedConfiguration(join(home, 'resources-of-a-test'));
  const registry = exampleRegistry();
  // This weight is described by its exact size, the next one by what its header must contain.
  // Tests place or build files that fit, or fail to fit, these descriptions.
  registry.artifacts[0]!.files = [{ relativePath: 'painter-weight.safetensors', bytes: WEIGHT_SIZE }];
  registry.artifacts.find(({ id }) => id === 'ink')!.files = [
    { relativePath: 'ink.safetensors', inspection: { format: 'safetensors', tensorCount: 1 } },
  ];
  // Written before the server starts, so that it finds these products from the beginning.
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

  // A change has to name the state that it was based on, by revision and by digest. Every write
  // below passes the answer that it last saw.
  const baseline = ({ revision, sourceDigest }: typeof first) => ({
    expectedRevision: revision,
    expectedDigest: sourceDigest,
  });
  // Replacing the first http with ws also turns https into wss. The token travels as a subprotocol
  // of the socket.
  const events = `${server.origin.replace('http', 'ws')}/api/events?projectId=catalog-model-products`;
  const socket = new WebSocket(events, [`ql-token.${server.token}`]);
  t.after(() => socket.terminate());
  // Set up before the socket is open, so that no early message is missed. The first message is let
  // go, and the second has to be the one about the change.
  const changed = once(socket, 'message').then(() => once(socket, 'message'));
  await once(socket, 'open');
  const rename = { op: 'set', collection: 'products', recordId: 'painter', path: '/label', value: 'Mine' };
  const receipt = await server.ask(path, { ...baseline(first), recordPatches: [rename] }, 'PUT');
  assert.equal(receipt.ok, true);
  assert.equal(receipt.configuration.products[0].label, 'Mine');
  // The event carries the digest of the receipt, so a listener can tell which configuration it
  // announces.
  const { kind, configurationDigest } = JSON.parse(String((await changed)[0]));
  assert.deepEqual([kind, configurationDigest], ['model.configuration.changed', receipt.configurationDigest]);
  const stored = readFileSync(receipt.overrideFile, 'utf8');
  // Only the changed product is stored, as a whole record. Products without changes are not copied
  // into the file.
  assert.deepEqual(JSON.parse(stored).products, [{ ...registry.products[0], label: 'Mine' }]);

  // The same baseline a second time: the first rename has made it outdated. The answer brings the
  // current state along, so a client can go on from there.
  const outdated = await server.ask(path, { ...baseline(first), recordPatches: [rename] }, 'PUT');
  assert.deepEqual(
    [outdated.error, outdated.current.configurationDigest],
    ['revision_conflict', receipt.configurationDigest],
  );

  // The place in the list is written as 01. An index with a leading zero is not valid in a JSON
  // pointer, though it could be read as 1.
  const inList = {
    ...rename,
    collection: 'capabilityProfiles',
    recordId: 'pictures',
    path: '/modes/01/label',
  };
  const { componentSetId, ...product } = registry.products[0]!;
  // From 0 in steps of 3 the slider can stand at 0, 3, 6 or 9, so a default of 4 is within the
  // range but not on the grid.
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
  // Each case gives the part of the error that follows the code, then the change. The 129 patches
  // are all the rename that was accepted before, so only their number can be the reason.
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
  // The baseline is the current one, so that a refusal comes from the change itself and not from
  // an outdated revision.
  for (const [field, change] of refused) {
    const answer = await server.ask(path, { ...baseline(receipt), ...change }, 'PUT');
    assert.equal(answer.error, `MODEL_PRODUCT_CONFIGURATION_INVALID:${field}`);
  }
  // Compared as text: a refused change may not even write the same content in another form.
  assert.equal(readFileSync(receipt.overrideFile, 'utf8'), stored);

  await server.stop();
  await server.start();
  assert.equal((await server.ask(path)).configuration.products[0].label, 'Mine');

  // In one step: for a moment the file would be empty, which stands for no changes at all.
  writeFileSync(`${receipt.overrideFile}.half`, stored.slice(0, stored.length / 2));
  renameSync(`${receipt.overrideFile}.half`, receipt.overrideFile);
  const stale = await server.ask(path);
  // The broken file is reported as stale, but the last good configuration stays in use, so the
  // label of the user is still there.
  assert.deepEqual([stale.status, stale.configuration.products[0].label], ['stale', 'Mine']);
  assert.match(stale.diagnostics[0].code, /JSON/);
  // The history entry of the first change leads back to the state before it, so restoring it has
  // to bring the original products.
  const { historyRef: restoreHistoryRef } = receipt;
  const back = (more = {}) => server.ask(path, { ...baseline(stale), restoreHistoryRef, ...more }, 'PUT');
  // The baseline fits and the history entry is there, yet replacing a file that can't be read has
  // to be asked for explicitly.
  assert.equal((await back()).error, 'MODEL_PRODUCT_CONFIG_REPAIR_REQUIRED');
  const mended = await back({ repairInvalid: true });
  assert.deepEqual(
    [mended.status, mended.configuration.products],
    ['valid', first.configuration.products],
    JSON.stringify(mended).slice(0, 300),
  );
  // The history reference is itself JSON, and its path is relative to the folder of the override
  // file. The broken text is kept there word for word, so the repair loses nothing.
  const damaged = join(dirname(mended.overrideFile), JSON.parse(mended.historyRef).filePayload.path);
  assert.equal(JSON.parse(readFileSync(damaged, 'utf8')).externalText, stored.slice(0, stored.length / 2));
});

test('the content of a weight is proven once, for as long as the file stays as it is', async (t) => {
  const { server, models } = await installation(t);
  const size = 32 * 1024 ** 2;
  // One tensor of single bytes, so its shape and its offsets both come to 32 MiB and agree with
  // the data that follows.
  const header = Buffer.from(JSON.stringify({ up: { dtype: 'U8', shape: [size], data_offsets: [0, size] } }));
  const length = Buffer.alloc(8);
  // A safetensors file begins with the length of its header, as eight bytes with the lowest first.
  // The header and then the data follow.
  length.writeBigUInt64LE(BigInt(header.length));
  const weight = join(models, 'ink.safetensors');
  writeFileSync(weight, Buffer.concat([length, header, Buffer.alloc(size)]));
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const inspect = async () => {
    // The bytes read by the server process are counted around the request. More than the size of
    // the tensor means that the content was really gone through.
    const before = bytesRead(server.pid);
    const request = { artifactId: 'ink', verifyContent: true };
    const { status, files } = await server.ask('/api/models/products/inspect', request);
    return [status, files[0].issues[0], bytesRead(server.pid) - before > size];
  };
  assert.deepEqual(await inspect(), ['matched', undefined, true]);
  // The file is unchanged, so the earlier proof is used again and the content is not read a second
  // time.
  assert.deepEqual(await inspect(), ['matched', undefined, false]);
  // The full length is 8 + header + data, so this takes off just the last byte. The header now
  // promises more than the file holds, which is found without reading the content.
  truncateSync(weight, size + header.length + length.length - 1);
  assert.deepEqual(await inspect(), ['invalid', 'MODEL_WEIGHT_DATA_INCOMPLETE', false]);
});

/**
 * Linux keeps this count for each process, and it includes reads that are served from memory, so a
 * cached file does not distort it.
 */
const bytesRead = (pid: number) => Number(/rchar: (\d+)/.exec(readFileSync(`/proc/${pid}/io`, 'utf8'))?.[1]);

test('a product says whether its weights are there, and whether the machine suits it', async (t) => {
  const { server, models } = await installation(t);
  // Saves the same root again each time, because files are placed and removed behind the back of
  // the server. It gives the state of the product and the encoder that was picked.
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
  // The small encoder is enough when it is the only one. As soon as the other one is there too,
  // that one is picked instead.
  assert.deepEqual(await status(), ['indexed', 'encoder-small']);
  placeWeight(join(models, 'encoder.safetensors'));
  assert.deepEqual(await status(), ['indexed', 'encoder']);
  // The name is right but the size is 1, not the one in the registry, so the weight counts as
  // present but wrong.
  placeWeight(weight, 1);
  assert.deepEqual(await status(), ['mismatch', 'encoder']);
  placeWeight(weight);
  const copy = join(models, 'copies', 'painter-weight.safetensors');
  placeWeight(copy);
  // The copy has the same name and size as the weight in use, but another time. The server is
  // expected to report the two and not to choose between them.
  utimesSync(copy, 1, 1);
  assert.deepEqual(await status(), ['ambiguous', 'encoder']);
  rmSync(copy);
  assert.deepEqual(await status(), ['indexed', 'encoder']);

  // Kept for a comparison after the inspection, which may only look and not change the
  // configuration.
  const before = await server.ask('/api/models/products/config');
  const answer = await server.ask('/api/models/products/inspect', {
    productId: 'painter',
    runtimeCheck: true,
  });
  const { status: fitness, reasons } = answer.runtimeAssessment;
  // The test has neither a graphics card nor a ComfyUI to count on, so the answer can't be that
  // the machine suits the product.
  assert.ok(['unknown', 'unsupported'].includes(fitness));
  // The reasons are texts for the user and have to contain Chinese characters.
  assert.match(reasons.join(''), /\p{Script=Han}/u);
  assert.deepEqual(await server.ask('/api/models/products/config'), before);
  assert.equal(
    (await server.ask('/api/models/products/inspect', { productId: 'painter' })).status,
    'matched',
  );

  const picked = await server.ask('/api/models?view=node-picker&category=video');
  // The picker gets just these two parts, without the configuration, and no path of the models
  // folder within its models.
  assert.deepEqual(Object.keys(picked), ['models', 'productRegistry']);
  assert.ok(!JSON.stringify(picked.models).includes(models));
});

test('a product compiles into its workflow with just what was chosen, the same each time', async (t) => {
  const product = installProduct();
  const server = await startTestServer({ QUILLION_RESOURCE_ROOT: product.root });
  const models = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  t.after(() => {
    server.remove();
    product.remove();
    rmSync(models, { recursive: true, force: true });
  });
  // The weights are placed on disk directly, so the server has to read the folder anew after each
  // change.
  const index = () => server.ask('/api/models/config', { roots: [models] }, 'PUT');
  product.placeWeights(models);
  await index();
  const compile = (parameters: object, more = {}) =>
    server.ask('/api/models/products/compile', {
      productId: 'painter',
      modeId: 'text-to-image',
      parameters,
      ...more,
    });
  const first = await compile({ prompt: 'a fox', width: 1024 });
  assert.equal(first.error, undefined, JSON.stringify(first));
  // Node 2 must be missing from the graph, since a product is compiled with only the parts that
  // were chosen.
  const { workflowGraph: graph, executionSnapshot: snapshot } = first;
  assert.deepEqual(
    [graph[1].inputs.ckpt_name, graph[3].inputs.text, graph[5].inputs.width, graph[2]],
    ['painter-weight.safetensors', 'a fox', 1024, undefined],
  );
  assert.match(first.executionDigest, /^[0-9a-f]{64}$/);
  // The same parameters in another order must give the same digest, so it can't depend on how the
  // request was written.
  assert.equal((await compile({ width: 1024, prompt: 'a fox' })).executionDigest, first.executionDigest);
  const steps = snapshot.effectiveParameters.find((row: { controlId: string }) => row.controlId === 'steps');
  // Steps was not given, so its 20 comes from the configuration, and the snapshot keeps that apart
  // from what the user has set.
  assert.deepEqual(
    [steps.value, steps.origin, snapshot.parameterOrigins.prompt],
    [20, 'configuration', 'user'],
  );

  assert.equal((await compile({ prompt: 'a fox', stepz: 3 })).error, 'MODEL_PARAMETER_UNKNOWN');
  assert.equal((await compile({})).error, 'MODEL_PARAMETER_REQUIRED: prompt');
  // Shaped like a digest but not the current one, so the request is refused for being outdated and
  // not for its form.
  const old = { expectedConfigurationDigest: 'a'.repeat(64) };
  assert.equal((await compile({ prompt: 'x' }, old)).error, 'MODEL_EXECUTION_CONFIGURATION_CHANGED');
  rmSync(join(models, 'encoder.safetensors'));
  await index();
  assert.equal((await compile({ prompt: 'x' })).error, 'MODEL_EXECUTION_ARTIFACT_UNAVAILABLE');
  // The weights are put back first. Otherwise the missing encoder could be reported before the
  // changed template is noticed.
  product.placeWeights(models);
  await index();
  spoilTemplate(product);
  assert.equal((await compile({ prompt: 'x' })).error, 'MODEL_TEMPLATE_GRAPH_HASH_DRIFT');
});
