// An agent changes the settings of a node without knowing its model, over the routes of the running server.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createNodeParameterConfiguration } from '../renderer/model-routes/node-parameters/node-parameter-configuration.ts';
import { installProduct } from './test-product-installation.ts';
import { startTestServer } from './test-server.ts';

test('an agent reads the settings of a node with their schema, and writes them while the node is the same', async (t) => {
  const product = installProduct();
  const models = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  const server = await startTestServer({ QUILLION_RESOURCE_ROOT: product.root });
  t.after(() => {
    server.remove();
    product.remove();
    rmSync(models, { recursive: true, force: true });
  });
  product.placeWeights(models);
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  // Fills in the place and size that these tests don't care about; the type is an image unless
  // another is given.
  const node = (id: string, data: object, type = 'image') => ({
    id,
    type,
    data,
    position: { x: 0, y: 0 },
    size: { width: 300, height: 200 },
  });
  // The parameters are empty on purpose: a value read later can then only be a default of the
  // model.
  const chosen = { mediaProductSelection: { productId: 'painter', modeId: 'text-to-image', parameters: {} } };
  // One node with a model, one without, and a text node that the listing must leave out.
  const nodes = [
    node('fox', { ...chosen, prompt: 'a fox', title: 'Fox', status: 'idle', slots: [], currentSlotIndex: 0 }),
    node('bell', { status: 'idle', duration: 0 }, 'audio'),
    node('words', { title: '', text: 'a fox' }, 'text'),
  ];
  const initialDocument = { nodes, edges: [] };
  const created = await server.ask('/api/projects', { projectId: 'agents', initialDocument });
  assert.equal(created.error, undefined);

  // The clock is a variable, so a quarter of an hour can pass without waiting.
  let time = Date.now();
  // The configuration hands over its body as JSON text while the test server takes an object,
  // hence the parsing in between.
  const parameters = createNodeParameterConfiguration({
    request: (_, path, { method, body } = {}) =>
      server.ask(path, body ? JSON.parse(body) : undefined, method),
    now: () => time,
  });
  // Without a project the listing names the projects; with one it names the nodes in it.
  assert.deepEqual((await parameters.list('', {})).projects, [{ id: 'agents', label: 'agents' }]);
  const { nodes: listed } = await parameters.list('', { projectId: 'agents' });
  // The bell has no title, so it is listed under a word for its kind.
  assert.deepEqual(
    listed?.map(({ id, label, kind }) => [id, label, kind]),
    [
      ['fox', 'Fox', 'image'],
      ['bell', '声音', 'audio'],
    ],
  );
  const bell = await parameters.load('', { projectId: 'agents', nodeId: 'bell' });
  assert.equal(bell.context.modelLabel, '请添加模型');

  const place = { projectId: 'agents', nodeId: 'fox' };
  // The snapshot stands for the node as it was read, and each write has to bring it along.
  const { value, schema, snapshot, context } = await parameters.load('', place);
  const { steps } = schema.properties as Record<string, { type: string; minimum: number }>;
  assert.deepEqual([context.nodeName, context.modeLabel], ['Fox', 'From a text']);
  assert.deepEqual([value.steps, steps?.type], [20, 'integer']);
  // The last argument makes this a trial: it answers the node data that would result, and the
  // stored parameters are still empty afterwards. The same snapshot then serves for the real
  // write.
  const { nodeData } = await parameters.apply('', { steps: 8 }, snapshot, true);
  const stored = async () => {
    const { document } = await server.ask('/api/canvas?projectId=agents');
    return document.nodes.find(({ id }: { id: string }) => id === 'fox').data;
  };
  assert.deepEqual((await stored()).mediaProductSelection.parameters, {});
  await parameters.apply('', { steps: 8 }, snapshot);
  // The detour through JSON drops fields that are undefined, which a strict comparison would
  // otherwise count as a difference from the stored node.
  assert.deepEqual(await stored(), JSON.parse(JSON.stringify(nodeData)));
  assert.equal((await stored()).mediaProductSelection.parameters.steps, 8);
  assert.equal((await parameters.load('', place)).value.steps, 8);

  // Read afresh, because the write above has changed the node and the earlier snapshot no longer
  // fits it.
  const loaded = await parameters.load('', place);
  await assert.rejects(parameters.apply('', { steps: 'many' }, loaded.snapshot), /parameters\.steps/);
  await assert.rejects(parameters.apply('', { unknown: 1 }, loaded.snapshot), /unknown/);
  const late = await parameters.load('', place);
  // Exactly 15 minutes are already too late. The clock is not set back, so what is loaded after
  // this counts from the new time.
  time += 15 * 60_000;
  await assert.rejects(parameters.apply('', { steps: 9 }, late.snapshot), {
    message: '节点参数已过期，请重新读取',
  });

  // Loaded at the present time, so its age cannot be the reason for the refusal below; only the
  // changed prompt can.
  const stale = await parameters.load('', place);
  const { revision } = await server.ask('/api/canvas?projectId=agents');
  const patch = { data: { ...(await stored()), prompt: 'two foxes' } };
  // The update carries the current revision and goes through, although it touches nothing but the
  // prompt.
  const request = { projectId: 'agents', nodeId: 'fox', patch, expectedRevision: revision };
  assert.equal((await server.ask('/api/canvas/update-node', request)).ok, true);
  await assert.rejects(parameters.apply('', { steps: 9 }, stale.snapshot), {
    message: '节点或模型已更改，请重新读取参数',
  });
  // Neither of the refused writes of 9 has reached the node, which keeps its 8 steps.
  assert.equal((await stored()).mediaProductSelection.parameters.steps, 8);
});
