/*
 * Exercises grouping and ungrouping on small documents built in memory. Helpers build the nodes
 * and boil a result down to coordinates or parent links, so that tests can compare plain values.
 * Several results also go through requireDocument, to see that the changed canvas still passes as
 * a document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { requireDocument } from '../document/document-validator.ts';
import { groupCanvas, groupSelection, ungroupCanvas } from './groups.ts';

/**
 * The overrides are spread last, so they can replace the type and data too; group relies on that.
 */
function card(id: string, x = 0, y = 0, more: Partial<CanvasNode> = {}): CanvasNode {
  return { id, type: 'clip', position: { x, y }, size: { width: 320, height: 120 }, data: {}, ...more };
}

function group(id: string, parentId?: string): CanvasNode {
  // The key is left out when there is no parent, because the strict deepEqual tells a missing key
  // from an undefined one.
  return card(id, 0, 0, { type: 'group', data: { title: id, color: '' }, ...(parentId && { parentId }) });
}

function canvas(nodes: CanvasNode[], more: Partial<CanvasDocument> = {}): CanvasDocument {
  return { nodes, edges: [], ...more };
}

function positions(document: CanvasDocument, type = 'clip') {
  return document.nodes.filter((node) => node.type === type).map(({ position }) => [position.x, position.y]);
}

/**
 * A dissolved group shows as a missing key, a node at the top level as a key with undefined.
 */
function parents(document: CanvasDocument) {
  return Object.fromEntries(document.nodes.map(({ id, parentId }) => [id, parentId]));
}

test('a new group frames its members where they are', () => {
  const before = canvas([card('a'), card('b', 400)]);
  // The selection names a twice and a node that does not exist: the first counts once, the second
  // is reported.
  const { document, groupId, skippedNodes } = groupCanvas(before, { nodeIds: ['a', 'gone', 'b', 'a'] });
  const [frame] = document.nodes;
  assert.match(groupId!, /^group_[0-9a-f]{32}$/);
  assert.deepEqual(skippedNodes, ['gone']);
  // The cards span 720 x 120 from the origin. The frame adds 24 left, right and below and 48
  // above, hence 768 x 192 at (-24, -48).
  assert.deepEqual(frame, {
    id: groupId,
    type: 'group',
    position: { x: -24, y: -48 },
    size: { width: 768, height: 192 },
    positionsByMode: { freeform: { x: -24, y: -48 } },
    sizesByMode: { freeform: { width: 768, height: 192 } },
    data: { title: '分组 2 个节点', color: 'purple', collapsed: false, coordinateSpace: 'absolute' },
    zIndex: -100,
  });
  requireDocument(document);
  // The input must come through unaltered, nested objects included.
  assert.deepEqual(before, canvas([card('a'), card('b', 400)]));
});

test('who groups by hand also gets what lies between the selected cards', () => {
  // Going by the sizes given here, the frame around a and b runs from -24 to 1144, so the card at
  // 400 lies within it and the one at 1200 does not.
  const before = canvas([card('a'), card('between', 400), card('b', 800), card('beside', 1200)]);
  const grouped = parents(groupSelection(before, ['a', 'b'], 'g'));
  assert.deepEqual(grouped, { g: undefined, a: 'g', between: 'g', b: 'g', beside: undefined });
});

test('five nodes as a grid or a column, and apart again', () => {
  const nodeIds = ['a', 'b', 'c', 'd', 'e'];
  const before = canvas(nodeIds.map((id, index) => card(id, 10 + index, 20)));
  const grid = groupCanvas(before, { nodeIds, layout: 'grid', groupId: 'g' }).document;
  // Five members make three columns, as the root of 5 is rounded up. A cell is 320 + 24 = 344 wide
  // and 120 + 24 = 144 high, counted from the smallest x and y, here (10, 20).
  const places = [10, 354, 698].map((x) => [x, 20]);
  assert.deepEqual(positions(grid), [...places, [10, 164], [354, 164]]);
  const column = groupCanvas(before, { nodeIds, layout: 'vertical' }).document;
  assert.deepEqual(
    positions(column),
    [20, 164, 308, 452, 596].map((y) => [10, y]),
  );

  const apart = ungroupCanvas(grid, 'g');
  assert.deepEqual(apart.updatedNodeIds, nodeIds);
  assert.deepEqual(positions(apart.document), positions(grid));
  assert.ok(apart.document.nodes.every((node) => !('parentId' in node)));
  // The id of a clip is refused, since only groups can be taken apart.
  assert.equal(ungroupCanvas(grid, 'a').changed, false);
});

test('what sits in a nested group moves with it', () => {
  const before = canvas([
    card('a', 100, 0),
    group('inner'),
    card('in', 7, 8, { parentId: 'inner' }),
    group('top'),
  ]);
  const merged = groupCanvas(before, { nodeIds: ['top', 'a'] }).document;
  // The nesting is written in directly, because selecting inner together with top would dissolve
  // it.
  const nested = merged.nodes.map((node) => (node.id === 'inner' ? { ...node, parentId: 'top' } : node));
  const { document } = groupCanvas(canvas([...nested, card('b', 0, 0)]), {
    nodeIds: ['top', 'b'],
    layout: 'grid',
  });
  const [inner, content] = ['inner', 'in'].map(
    (id) => document.nodes.find((node) => node.id === id)!.position,
  );
  // The members of top are a, inner and b in document order, so the grid has two columns and inner
  // gets the second cell. It moves by 344, and its content goes from 7 to 351.
  assert.deepEqual(inner, { x: 344, y: 0 });
  assert.deepEqual(content, { x: 351, y: 8 });
});

test('selected groups merge into the first, also when one holds the other', () => {
  // outer holds middle, which holds inner; a is loose and c sits in outer.
  const nodes = [group('outer'), group('middle', 'outer'), group('inner', 'middle'), card('a')];
  const child = card('c', 0, 0, { parentId: 'outer' });
  const cases: [string[], Record<string, string | undefined>][] = [
    [['inner', 'outer'], { middle: undefined, inner: 'middle', a: undefined, c: 'inner' }],
    [['inner', 'middle', 'outer'], { inner: undefined, a: undefined, c: 'inner' }],
    [['inner', 'middle'], { outer: undefined, inner: 'outer', a: undefined, c: 'outer' }],
    [['outer', 'middle', 'a'], { outer: undefined, inner: 'outer', a: 'outer', c: 'outer' }],
  ];
  for (const [nodeIds, expected] of cases) {
    const { document, groupId } = groupCanvas(canvas([...nodes, child]), { nodeIds });
    requireDocument(document);
    // The first group in the request survives, whatever its place in the document.
    assert.equal(groupId, nodeIds[0]);
    assert.deepEqual(parents(document), expected, nodeIds.join());
  }
  // Without members there is nothing to frame, so x keeps the box it had.
  const empty = groupCanvas(canvas([group('x'), group('y')]), { nodeIds: ['x', 'y'] }).document;
  assert.deepEqual(empty.nodes, [group('x')]);
});

test('a link between a group and what joins it goes on to its members', () => {
  const before = canvas([group('g'), card('a', 0, 0, { parentId: 'g' }), card('b')], {
    edges: [{ id: 'e', sourceNodeId: 'b', targetNodeId: 'g' }],
  });
  const { document } = groupCanvas(before, { nodeIds: ['g', 'b'] });
  // Once b is in g, a link from b to g would join a member to its own group, so it ends at the
  // other member, a.
  assert.deepEqual(
    document.edges.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]),
    [['b', 'a']],
  );
});

test('edges to a removed group go, and a sticker on it stays on the canvas', () => {
  const sticker = { id: 's', x: 5, y: 6, emoji: '✨' };
  const before = canvas([group('g'), card('a', 0, 0, { parentId: 'g' })], {
    edges: [{ id: 'e', sourceNodeId: 'g', targetNodeId: 'a' }],
    stickers: [{ ...sticker, targetId: 'g', targetOffset: { x: 1, y: 1 }, targetAnchor: 'top' }],
  });
  const { document } = ungroupCanvas(before, 'g');
  requireDocument(document);
  // The sticker loses its three target fields and keeps its own x and y.
  assert.deepEqual([document.edges, document.stickers], [[], [sticker]]);
});

test('selections that cannot form a group change nothing', () => {
  const inside = card('b', 0, 0, { parentId: 'g' });
  const document = canvas([group('g'), card('a'), inside]);
  // A single loose card, a group alone, a loose card with one that has a parent, a group with its
  // own member, and nothing at all.
  for (const nodeIds of [['a'], ['g'], ['a', 'b'], ['g', 'b'], []]) {
    const answer = groupCanvas(document, { nodeIds });
    assert.equal(answer.document, document);
    assert.deepEqual(answer.skippedNodes, nodeIds.includes('b') ? ['b'] : []);
  }
  // Two loose cards are needed to get as far as the id check; with fewer the call returns before
  // it.
  const taken = { nodeIds: ['a', 'c'], groupId: 'g' };
  assert.throws(() => groupCanvas(canvas([...document.nodes, card('c')]), taken), {
    message: 'canvas_group_id_exists',
  });
});
