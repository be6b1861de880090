/*
 * Runs the custom_node methods against the one shared registry, then applies canvas operations
 * that place and link cards of a saved kind. The hook gives the registry a browser storage first,
 * because save refuses to work without one. Both tests share the registry's state: the first
 * expects it to be empty at the start, so it has to run before anything else saves a kind. The
 * second gets its id by saving the same declaration again, which hands back the kind that the
 * first one left enabled.
 */
import assert from 'node:assert/strict';
import { before, test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { customNodeRegistry } from '../../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { readSurfaceEvidence } from '../../actions/surface-evidence.ts';
import type { MethodCall } from '../agent-method.ts';
import { applyCanvasOperations } from '../canvas/apply-operations.ts';
import { createCustomNodeMethods } from './custom-node-methods.ts';

const methods = createCustomNodeMethods(customNodeRegistry);
/**
 * The fixed action id a1 ends up in the receipt that save returns, and the evidence checks below
 * depend on it. A misspelled name finds no method and fails at execute.
 */
const call = async (name: string, params: JsonObject) => {
  const method = methods.find(({ declaration }) => declaration.method === `custom_node.${name}`)!;
  return (await method.execute(params, { actionId: 'a1' } as MethodCall)) as { data: JsonObject };
};
const ACTION = { actionId: 'a1', pluginId: 'core-canvas', projectId: 'film' };
/**
 * The formats are written untidily on purpose of the check below: '*.CSV' and '.txt' have to come
 * back as csv and txt. The repeated video stands for two separate output ports.
 */
const SHOTS = {
  name: 'Shots',
  description: 'A list of shots',
  formats: ['*.CSV', '.txt'],
  inputTypes: ['script'],
  outputTypes: ['video', 'video'],
};

before(() => {
  const stored = new Map<string, string>();
  const localStorage = {
    // Web Storage answers null, not undefined, for a key that was never set.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  Object.assign(globalThis, { window: Object.assign(new EventTarget(), { localStorage }) });
});

test('a kind of card says what it is for before it is saved, and is never saved twice', async () => {
  // The first case passes the schema and fails later, since a name alone doesn't tell the
  // function. The next three fail in the schema itself, the last of them by a field that it
  // doesn't know. An id that isn't stored is an edit of nothing, never a new kind.
  const refused: [params: JsonObject, code: string][] = [
    [{ name: 'Shots', formats: ['csv'] }, 'CUSTOM_NODE_INPUT_INVALID'],
    [{ ...SHOTS, formats: ['a b'] }, 'INVALID_PARAMS'],
    [{ ...SHOTS, outputTypes: ['film'] }, 'INVALID_PARAMS'],
    [{ ...SHOTS, code: 'alert(1)' }, 'INVALID_PARAMS'],
    [{ id: 'gone', name: 'x' }, 'CUSTOM_NODE_NOT_FOUND'],
  ];
  for (const [params, code] of refused) await assert.rejects(call('save', params), { code });
  // The empty list after this call proves that validateOnly wrote nothing.
  assert.deepEqual((await call('save', { ...SHOTS, validateOnly: true })).data.persisted, false);
  assert.deepEqual(customNodeRegistry.listCustomNodeDefinitions(), []);

  const saved = await call('save', SHOTS);
  const definition = saved.data.definition as { id: string; formats: string[] };
  assert.deepEqual(definition.formats, ['csv', 'txt']);
  const action = { ...ACTION, method: 'custom_node.save' };
  assert.equal(
    readSurfaceEvidence(saved.data, action)?.historyRef,
    `custom-node-registry:${definition.id}:a1`,
  );
  // A receipt counts only for the action that made it, so the same data under a2 is no evidence.
  assert.equal(readSurfaceEvidence(saved.data, { ...action, actionId: 'a2' }), undefined);
  // The name isn't part of what makes two kinds the same, so this call finds Shots and keeps its
  // name.
  const again = await call('save', { ...SHOTS, name: 'Other' });
  assert.deepEqual([again.data.reused, (again.data.definition as JsonObject).name], [true, 'Shots']);
  // After this the same declaration is refused until it says enabled: true, which wakes the stored
  // kind and adds no second one.
  await call('save', { id: definition.id, enabled: false });
  await assert.rejects(call('save', SHOTS), { code: 'CUSTOM_NODE_DISABLED' });
  await call('save', { ...SHOTS, enabled: true });
  assert.equal(customNodeRegistry.listCustomNodeDefinitions().length, 1);
});

test('its cards have the declared ports, and are linked by them', async () => {
  const { id } = (await call('save', SHOTS)).data.definition as { id: string };
  const card = (data: JsonObject, type = 'file') => ({
    op: 'addNode',
    node: { id: 'shots', type, position: { x: 0, y: 0 }, data },
  });
  const link = (sourceNodeId: string, targetNodeId: string, members: object = {}) => ({
    op: 'addEdge',
    edge: { id: 'e', sourceNodeId, targetNodeId, ...members },
  });
  const before: CanvasDocument = canvas(textNode('script'), { ...textNode('film'), type: 'video', data: {} });
  const own = card({ customNodeTypeId: id });
  // The link names no port. The script card's type fits the first input type, so the edge is
  // expected on custom-in-0.
  const after = applyCanvasOperations(before, [own, link('script', 'shots')]);
  // The operation gave only the kind's id; title and formats were filled in from its definition.
  assert.partialDeepStrictEqual(after.nodes.at(-1)!.data, {
    title: 'Shots',
    customNodeFormats: ['csv', 'txt'],
  });
  assert.partialDeepStrictEqual(after.edges, [{ targetPortId: 'custom-in-0', dataType: 'script' }]);
  // In turn: a video led into a script port, an id that no definition has, a kind put on an image
  // card, code in the card's data, and layer edits sent to a text card.
  const refused: [operations: readonly object[], message: RegExp][] = [
    [[own, link('film', 'shots', { targetPortId: 'custom-in-0' })], /ports/],
    [[card({ customNodeTypeId: 'strange' })], /CUSTOM_NODE_DEFINITION_UNKNOWN/],
    [[card({ customNodeTypeId: id }, 'image')], /CUSTOM_NODE_REQUIRES_FILE/],
    [[card({ customNodeTypeId: id, customNodeCode: 'x' })], /CUSTOM_NODE_EXECUTABLE_UNSUPPORTED/],
    [[{ op: 'updateNode', nodeId: 'script', data: { drawingLayerEdits: [] } }], /绘图动画/],
  ];
  for (const [operations, message] of refused) {
    assert.throws(() => applyCanvasOperations(before, operations), message);
  }
});
