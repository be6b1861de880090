/*
 * Runs whole documents through `requireDocument` and compares the answer with the stored text or
 * the code of the error. Small builders make nodes, groups and edges that are sound unless a case
 * spoils them, and `codeOf` turns the outcome into one word that tables can list. Since the first
 * broken rule decides the code, a case about a later rule must satisfy the earlier ones. The tests
 * go from the order of the rules through node data and typed links to the size limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_JSON_BYTES, requireDocument } from './document-validator.ts';

const FILE = 'file:///a';

/**
 * `more` is spread last, so it can add members or replace the defaults.
 */
function node(id: string, type: string, data?: unknown, more?: object) {
  return { id, type, position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data, ...more };
}

/**
 * Without a parent the member is there but `undefined`, which counts as lying in no group.
 */
function group(id: string, parentId?: string) {
  return node(id, 'group', { title: '', color: '' }, { parentId });
}

/**
 * Both ends are fixed, so a document needs nodes `a` and `b` before this edge is sound.
 */
function edge(more: object) {
  return { id: 'e', sourceNodeId: 'a', targetNodeId: 'b', ...more };
}

/**
 * Goes through the full gate, size included. An unexpected exception shows up as its own message
 * and fails the comparison rather than passing for a refusal.
 */
function codeOf(document: unknown): string {
  try {
    requireDocument(document);
    return 'ok';
  } catch (error) {
    return (error as Error).message;
  }
}

function codeOfNodes(...nodes: unknown[]) {
  return codeOf({ nodes, edges: [] });
}

// The text is compared as a string because a parsed comparison would miss a change in the order of
// members.
test('answers the text to store, members in their order', () => {
  const blank = { version: 10, title: '', settings: {}, nodes: [], edges: [] };
  assert.equal(requireDocument(blank), '{"version":10,"title":"","settings":{},"nodes":[],"edges":[]}');
});

test('the first failing rule decides the code', () => {
  const text = node('a', 'text', { title: '', text: '' });
  // Most cases break two rules at once to show which comes first. The ids of all nodes are checked
  // before anything else about them, so `_x` wins over the duplicate. After that each node is
  // taken in turn, duplicate before data: a bad `b` in front gives the text code, behind the pair
  // it gives the duplicate code. Missing parents come before circles. In the second circle case
  // the walk starts at `c`, which lies outside, and still finds `a` lying in itself.
  const cases: [string, unknown][] = [
    ['project_document_invalid', []],
    ['project_document_graph_invalid', { nodes: [] }],
    ['project_document_node_invalid', { nodes: [text, text, node('_x', 'text')], edges: [] }],
    ['project_document_text_invalid', { nodes: [node('b', 'text', {}), text, text], edges: [] }],
    ['project_document_node_duplicate', { nodes: [text, text, node('b', 'text', {})], edges: [] }],
    ['project_document_stickers_invalid', { nodes: [group('a', 'x')], edges: [{}], stickers: {} }],
    ['project_document_parent_invalid', { nodes: [group('a', 'a'), group('b', 'x')], edges: [{}] }],
    ['project_document_parent_cycle', { nodes: [group('a', 'b'), group('b', 'a')], edges: [{}] }],
    ['project_document_parent_cycle', { nodes: [group('c', 'a'), group('a', 'a')], edges: [] }],
    ['project_document_edge_invalid', { nodes: [text], edges: [edge({})], storyReview: {} }],
    ['project_document_story_review_invalid', { nodes: [text], edges: [], storyReview: {} }],
  ];
  for (const [code, document] of cases) assert.equal(codeOf(document), code);
});

test('node kinds: what is stored and what is refused', () => {
  const slot = { id: 's', status: 'ready', assetId: 'v', url: FILE };
  const image = { status: 'ready', assetId: 'i', slots: [slot] };
  const launcher = {
    status: 'ready',
    model: 'plugin',
    name: 'P',
    pluginId: 'Clip-studio',
    pluginVersion: '1',
    pluginEntry: 'index.html',
    pluginDisplayMode: 'launcher',
    viewMode: 'edit',
  };
  // Neighbouring cases differ in little, so the difference is the rule. The scheme of a file
  // address may be in capitals. A slot index of 5 passes while there are no slots, but 1 fails
  // with a single slot. A refund status of `lost` is refused on a failed video and accepted on an
  // idle one. `constructor` is no audio control, although plain objects inherit that name. The
  // limit of 1,000,000 for a text isn't measured in UTF-8 bytes, of which this sign takes three.
  const cases: [boolean, string, unknown][] = [
    [true, 'video', { status: 'completed', assetId: 'v', url: 'FILE:///A.mp4' }],
    [false, 'video', { status: 'completed', assetId: 'v', url: 'https://a/b.mp4' }],
    [true, 'video', { status: 'idle', slots: [], currentSlotIndex: 5 }],
    [false, 'video', { status: 'idle', slots: [slot], currentSlotIndex: 1 }],
    [false, 'video', { status: 'failed', refundStatus: 'lost' }],
    [true, 'video', { status: 'idle', refundStatus: 'lost' }],
    [false, 'image', { status: 'idle' }],
    [true, 'image', image],
    [false, 'image', { ...image, slots: [{ id: 's', status: 'idle' }] }],
    [true, 'audio', { status: 'idle', duration: 0, audioControls: { seed: 1 } }],
    [false, 'audio', { status: 'idle', duration: 0, audioControls: { constructor: 1 } }],
    [false, 'audio', { status: 'idle', duration: 0, speed: null }],
    [true, 'file', launcher],
    [false, 'file', { ...launcher, name: ' ' }],
    [true, 'file', { status: 'ready', comfyNativeNode: true, comfyNodeClass: 'K' }],
    [false, 'file', { status: 'ready', comfyNativeNode: true, comfyNodeClass: 'K', url: null }],
    [true, 'text', { title: '', text: '字'.repeat(1_000_000) }],
    [false, 'text', { title: '', text: '字'.repeat(1_000_001) }],
    [true, 'table', { columns: Array(100).fill('c'), rows: Array(1000).fill(Array(100).fill('')) }],
    [false, 'table', { columns: ['a', 'b'], rows: [['', '', '']] }],
    [true, 'placeholder', { status: 'ready', progress: 1, targetType: 'image', targetData: {} }],
    [false, 'placeholder', { status: 'ready', progress: 1, targetType: 'placeholder', targetData: {} }],
    [true, 'story_tension', { view: 'tension', title: 'T' }],
    [false, 'story_tension', { view: 'timeline', title: 'T' }],
  ];
  for (const [valid, type, data] of cases) {
    // Cut short because the text and table cases would flood the output of a failure.
    const message = `${type} ${JSON.stringify(data).slice(0, 100)}`;
    // The code carries the node's type, so a refusal for some other reason fails the test too.
    assert.equal(
      codeOfNodes(node('a', type, data)),
      valid ? 'ok' : `project_document_${type}_invalid`,
      message,
    );
  }
  // Types without rules of their own pass even without data. `constructor` guards the look-up of a
  // type against names inherited from `Object.prototype`; a group does need data.
  assert.equal(codeOfNodes(node('a', 'clip')), 'ok');
  assert.equal(codeOfNodes(node('a', 'constructor')), 'ok');
  assert.equal(codeOfNodes(node('a', 'group')), 'project_document_node_data_invalid');
});

test('links into typed ports', () => {
  const custom = (id: string, ports: object) =>
    node(id, 'file', { status: 'missing', customNodeTypeId: 't', ...ports });
  // Node `a` has a single output, number 0, of type `mask`; `b` is of a type without typed ports.
  const mask = [custom('a', { customNodeOutputTypes: ['mask'] }), node('b', 'clip')];
  // The same kind goes on the input and the output, so a card can stand at either end of the link.
  const card = (id: string, kind: string) =>
    node(id, 'file', {
      status: 'ready',
      comfyNativeNode: true,
      comfyNodeClass: 'K',
      comfyNativePorts: { inputs: [{ id: 'comfy-in:x', kind }], outputs: [{ id: 'comfy-out:0', kind }] },
    });
  const native = edge({ sourcePortId: 'comfy-out:0', targetPortId: 'comfy-in:x' });
  const comfyInvalid = 'project_document_comfy_edge_invalid';
  const customInvalid = 'project_document_custom_edge_invalid';
  // `pose` contradicts the type of output 0, and `custom-out-1` points past the only output. The
  // general canvas ports need no data type. Between cards one shared kind is enough: `IMAGE,MASK`
  // fits `MASK`, whereas `IMAGE` alone doesn't. The same link given twice is refused.
  const cases: [string, unknown[], unknown[]][] = [
    ['ok', mask, [edge({ sourcePortId: 'custom-out-0', dataType: 'mask' })]],
    [customInvalid, mask, [edge({ sourcePortId: 'custom-out-0', dataType: 'pose' })]],
    [customInvalid, mask, [edge({ sourcePortId: 'custom-out-1', dataType: 'mask' })]],
    ['ok', mask, [edge({ sourcePortId: 'canvas-source', targetPortId: 'canvas-target' })]],
    ['project_document_custom_ports_invalid', [custom('a', { customNodeInputTypes: ['image'] })], []],
    ['ok', [card('a', 'IMAGE,MASK'), card('b', 'MASK')], [native]],
    [comfyInvalid, [card('a', 'IMAGE'), card('b', 'MASK')], [native]],
    [comfyInvalid, [card('a', 'IMAGE'), card('b', 'IMAGE')], [native, native]],
  ];
  for (const [code, nodes, edges] of cases) assert.equal(codeOf({ nodes, edges }), code);
});

test('50 MiB of JSON pass and one byte more does not, in any script', () => {
  // The frame is plain ASCII, so its length, 34, is also its number of bytes.
  const frame = JSON.stringify({ nodes: [], edges: [], notes: '' }).length;
  const room = MAX_JSON_BYTES - frame;
  // An odd lead puts the pairs of the emoji across the borders of the pieces that are measured.
  for (const [sign, bytes] of [
    ['a', 1],
    ['画', 3],
    ['😀', 4],
  ] as const) {
    // Fills the room to the last byte. For the three-byte sign, 52,428,766 leaves a remainder of
    // 1: one `a`, then 17,476,255 signs. JSON escapes none of these, so the count holds in the
    // stored text.
    const notes = 'a'.repeat(room % bytes) + sign.repeat(Math.floor(room / bytes));
    assert.equal(codeOf({ nodes: [], edges: [], notes }), 'ok');
    assert.equal(codeOf({ nodes: [], edges: [], notes: `a${notes}` }), 'project_document_too_large');
  }
});
