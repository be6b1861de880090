/*
 * Checks the forms that shorten lists: found tools, a tidied canvas, remembered entries, the state
 * of many media and a custom node. Each case builds more data than fits and looks at what is left,
 * at the counts that still tell the full number, and at the length of the text. Some call a
 * projection directly with its data; the last goes through receiptResultText, as a real result
 * would, and reads its drawing from the actual registry of custom nodes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { createCustomNodeMethods } from '../methods/models/custom-node-methods.ts';
import { memorySearchProjection, toolSearchProjection } from './found-lists.ts';
import { receiptResultText } from './receipt-text.ts';
import { canvasArrangementProjection } from './tidied-canvas.ts';

test('of many tools a model reads what they are for, and of a single one what it takes', () => {
  // The length sets the size of the input schema, which decides whether a single tool can be told
  // with it.
  const tool = (method: string, length: number) => ({
    method,
    description: 'd'.repeat(600),
    inputSchema: { text: 'x'.repeat(length) },
  });
  const found = (...tools: object[]) => JSON.parse(toolSearchProjection({ query: 'cut', tools }, 6000));
  // Of 23 tools, 20 are told and none of these with its schema, which would fit if the tool stood
  // alone.
  const many = found(...Array.from({ length: 23 }, (_, at) => tool(`t${at}`, 500)));
  assert.deepEqual(
    [many.tools.length, many.tools[0].method, many.tools[0].inputSchema],
    [20, 't0', undefined],
  );
  assert.ok(found(tool('one', 50)).tools[0].inputSchema);
  // A schema of 9000 characters can't fit into the 6000 that `found` allows, so even a single tool
  // comes without it.
  assert.equal(found(tool('long', 9000)).tools[0].inputSchema, undefined);
});

test('a tidied canvas and what is remembered stay short enough to be read', () => {
  const ids = Array.from({ length: 100 }, (_, index) => `node_${index}`);
  // Each issue repeats a name of more than 60 characters twenty times. A hundred of them come to
  // over 130,000 characters, so the limit of 6000 holds only if both lists are cut.
  const issues = ids.map((id) => ({
    code: 'node_overlap',
    nodeIds: Array(20).fill(`${id}${'x'.repeat(60)}`),
  }));
  const report = { ok: true, errors: ids, warnings: ids, layout: { ok: false, issues } };
  const result = { ok: true, changedNodeIds: ids, canonicalRevision: 4 };
  const plain = canvasArrangementProjection(result);
  // The count tells of all 100 nodes, while the list stops at 20.
  assert.deepEqual([plain.changedNodeCount, (plain.changedNodeIds as string[]).length], [100, 20]);
  assert.equal('issues' in plain, false);
  // The same report stands before and after, and `issueCount` is still 100 and not 200: the two
  // aren't added up.
  const checked = canvasArrangementProjection({ ...result, diagnostics: { before: report, after: report } });
  assert.ok(JSON.stringify(checked).length <= 6000);
  assert.deepEqual([checked.issueCount, (checked.issues as object[]).length], [100, 8]);

  // Three bodies of 5000 characters exceed the 12,000 allowed. One is left out, but the short `z`
  // behind it is still told: an entry that doesn't fit is skipped and doesn't end the list.
  const entry = { id: 'a', name: 'n', body: 'b'.repeat(5000), secret: 1 };
  const memory = memorySearchProjection({ enabled: true, entries: [entry, entry, entry, { id: 'z' }] });
  assert.ok(memory.length <= 12_000);
  assert.deepEqual(
    JSON.parse(memory).entries.map(({ id }: { id: string }) => id),
    ['a', 'a', 'z'],
  );
  assert.equal(memory.includes('secret'), false);
  // While memory is turned off, entries that were handed in anyway don't reach the model.
  assert.deepEqual(JSON.parse(memorySearchProjection({ enabled: false, entries: [entry] })), {
    enabled: false,
    entries: [],
    truncated: false,
  });
});

test('of forty pictures a model is told of each, and of a drawing its whole form', async () => {
  // The model is told as provider and model id joined by a slash, `maker/one`; the long label
  // isn't needed for it.
  const route = { source: 'cloud', providerId: 'maker', modelId: 'one', label: 'A long label of a model' };
  const nodes = Array.from({ length: 40 }, (_, at) => ({
    id: `picture_${at}`,
    type: 'image',
    status: 'ready',
    assetId: `asset:agent-picture:${at}`.padEnd(60, '0'),
    effectiveRoute: route,
    provenance: { source: 'x'.repeat(200) },
  }));
  const registeredAssets = nodes.map(({ id, assetId }) => ({ assetId, kind: 'image', linkedNodeIds: [id] }));
  // The sixty actions and the long provenance are ballast: they must not push any of the forty
  // cards out.
  const data = {
    nodes,
    registeredAssets,
    actions: Array(60).fill({ id: 'image.crop', label: 'x'.repeat(40) }),
  };
  const told = JSON.parse(receiptResultText({ method: 'media.status', status: 'succeeded', data }));
  assert.deepEqual([told.cards.length, told.cards[39].model], [40, 'maker/one']);

  const read = createCustomNodeMethods(customNodeRegistry).find(
    ({ declaration }) => declaration.method === 'custom_node.read',
  )!;
  const drawing = await read.execute({ id: 'builtin-drawing-animation' }, {} as never);
  const text = receiptResultText({
    method: 'custom_node.read',
    status: 'succeeded',
    data: drawing.data as object,
  });
  // The word would stand in the text if any part had been cut, so its absence shows that the
  // drawing came through whole.
  assert.doesNotMatch(text, /truncated/);
  assert.match(text, /drawingLayerEdits/);
});
