/*
 * Checks how the edges of a canvas are read: which nodes feed a target, whether an edge means
 * input or descent, and what text a source puts before a prompt. The cases build small documents
 * with the helpers node and edge and call the functions directly. Source lists are compared in
 * order, so their sequence is held fixed too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import {
  canvasEdgePurpose,
  composeCanvasReferencePrompt,
  expandCanvasSourceNodes,
  isLegacyComfyOutputSourceEdge,
  REFERENCE_PROMPT_PREAMBLE,
  readCanvasNodeText,
  resolveConnectedInputSources,
} from './connected-inputs.ts';

function node(id: string, type: string, more: Partial<CanvasNode> = {}): CanvasNode {
  return { id, type, position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data: {}, ...more };
}

/**
 * Both ports are the generic ones unless more replaces them, which leaves an edge open to the
 * descent rules.
 */
function edge(source: string, target: string, more: Partial<CanvasEdge> = {}): CanvasEdge {
  const ports = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
  return { id: `${source}-${target}`, sourceNodeId: source, targetNodeId: target, ...ports, ...more };
}

/** outer { a, inner { b, c }, d }, and x outside. */
const NODES = [
  node('outer', 'group'),
  node('a', 'text', { parentId: 'outer' }),
  node('inner', 'group', { parentId: 'outer' }),
  node('d', 'text', { parentId: 'outer' }),
  node('b', 'text', { parentId: 'inner' }),
  node('c', 'text', { parentId: 'inner' }),
  node('x', 'text'),
];

function sourcesOf(target: string, edges: CanvasEdge[]) {
  return resolveConnectedInputSources({ nodes: NODES, edges }, target).map((source) => source.node.id);
}

test('inputs reach a node through the groups around it, and groups stand for their members', () => {
  // x enters outer, which holds inner, which holds b, so b shares it. The sources follow the order
  // of the edges, not of the nodes.
  assert.deepEqual(sourcesOf('b', [edge('x', 'outer'), edge('d', 'b'), edge('a', 'inner')]), ['x', 'd', 'a']);
  // The walk goes depth first: inner yields b and c at its own place between a and d, although
  // NODES lists d before b.
  assert.deepEqual(sourcesOf('x', [edge('outer', 'x')]), ['a', 'b', 'c', 'd']);
  // A target inside the source group is left out of its own inputs.
  assert.deepEqual(sourcesOf('a', [edge('outer', 'a')]), ['b', 'c', 'd']);
  assert.deepEqual(sourcesOf('x', [edge('a', 'x', { purpose: 'association' })]), []);
  assert.deepEqual(sourcesOf('gone', [edge('a', 'gone')]), []);
  assert.deepEqual(expandCanvasSourceNodes({ nodes: NODES, edges: [] }, 'gone'), []);
});

test('a loop of groups is named, not followed', () => {
  const nodes = [
    node('a', 'group', { parentId: 'b' }),
    node('b', 'group', { parentId: 'a' }),
    node('x', 'text'),
  ];
  // Expanding a leads to b and back to a while a is still open, which is where the walk throws.
  assert.throws(() => resolveConnectedInputSources({ nodes, edges: [edge('a', 'x')] }, 'x'), {
    message: 'CANVAS_GROUP_MEMBERSHIP_CYCLE',
  });
});

test('a generic edge is descent only when the maker of its target says so', () => {
  const source = node('s', 'video', { data: { slots: [{ assetId: 'one' }, { assetId: 'two' }] } });
  const made = (producer: string, by: object, assetId?: string) =>
    node('t', 'image', { data: { assetId, provenance: { source: producer, ...by } } });
  // A frame needs an asset of its own and a sourceAssetId found on s, here 'two' in a slot; naming
  // the node is not enough. A recording needs the node id instead. A port that is not generic
  // rules descent by maker out, in_source_frame proves descent alone, and a stored purpose
  // outranks both. The unknown purpose 'other' is passed over.
  const cases: [string, CanvasNode, Partial<CanvasEdge>][] = [
    ['provenance', made('canvas-video-frame', { sourceAssetId: 'two' }, 'frame'), {}],
    ['input', made('canvas-video-frame', { sourceAssetId: 'two' }), {}],
    ['input', made('canvas-video-frame', { sourceNodeId: 's' }, 'frame'), {}],
    ['provenance', made('web-page-recording', { sourceNodeId: 's' }), {}],
    ['input', made('web-page-recording', { sourceNodeId: 'other' }), {}],
    ['input', made('web-page-recording', { sourceNodeId: 's' }), { sourcePortId: 'output' }],
    ['provenance', node('t', 'image'), { targetPortId: 'in_source_frame' }],
    ['input', node('t', 'image'), { targetPortId: 'in_source_frame', purpose: 'input' }],
    ['input', node('t', 'image'), { purpose: 'other' as 'input' }],
  ];
  for (const [purpose, target, more] of cases) {
    const nodes = new Map([source, target].map((entry) => [entry.id, entry]));
    assert.equal(
      canvasEdgePurpose(edge('s', 't', more), nodes),
      purpose,
      JSON.stringify([target.data, more]),
    );
  }
});

test('an old ComfyUI output edge is told by its whole record', () => {
  const lineage = {
    stage: 'materialized',
    nodeId: 't',
    requestId: 'r',
    assetId: 'out',
    bytesMatch: true,
    outputHashStatus: 'full',
    outputSha256: 'AB'.repeat(32),
  };
  const provenance = { source: 'comfyui', runId: 'r', promptId: 'p' };
  const target = node('t', 'image', { data: { assetId: 'out', provenance, lineage } });
  // Twelve times '0a' gives the 24 lower-case hex digits the id must end in. The same digits in
  // upper case fail below, though the digest may be in upper case.
  const old = edge('s', 't', { id: `edge_comfy_${'0a'.repeat(12)}`, semanticType: 'derivation' });
  assert.ok(isLegacyComfyOutputSourceEdge(old, target));
  assert.ok(!isLegacyComfyOutputSourceEdge({ ...old, id: `edge_comfy_${'0A'.repeat(12)}` }, target));
  assert.ok(!isLegacyComfyOutputSourceEdge({ ...old, purpose: 'input' }, target));
  assert.ok(!isLegacyComfyOutputSourceEdge(old, { ...target, data: { ...target.data, assetId: 'else' } }));
  assert.ok(!isLegacyComfyOutputSourceEdge(old, undefined));
});

test('what a node says, and how it is put before the prompt', () => {
  // Texts are trimmed before repeats are dropped, so ' A ' and 'A' leave one line. The summary
  // counts only once the card is a script.
  const cases: [string, CanvasNode][] = [
    ['A\nB', node('n', 'text', { data: { text: ' A ', prompt: 'A', description: 'B', sceneSummary: 'S' } })],
    ['A\nS', node('n', 'text', { data: { text: 'A', sceneSummary: 'S', generationMode: 'script' } })],
    ['{"camPaths":[1]}', node('n', 'director_stage', { data: { camPaths: [1] } })],
    ['', node('n', 'director_stage')],
    ['', node('n', 'clip', { data: undefined })],
  ];
  for (const [text, source] of cases) assert.equal(readCanvasNodeText(source), text);
  // A blank reference hands the prompt back untouched, spaces included, while a blank prompt
  // merely loses its block.
  assert.equal(composeCanvasReferencePrompt(' \n', ' keep '), ' keep ');
  const reference = `${REFERENCE_PROMPT_PREAMBLE}\n\n<reference_text>\nR\n</reference_text>`;
  assert.equal(composeCanvasReferencePrompt(' R ', ' '), reference);
  assert.equal(composeCanvasReferencePrompt('R', ' P '), `${reference}\n\n<user_prompt>\nP\n</user_prompt>`);
});
