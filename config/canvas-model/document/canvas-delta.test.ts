/*
 * Checks the three judgements made on a canvas write from the document before it and the one
 * after: the delta of nodes and edges, whether the change is a mere switch of a tool panel, and
 * whether the save removes too much. The presentation check takes its input from a real delta, so
 * the second test depends on what the first one pins down. The last test works on node counts
 * first and then on the ids a writer declares.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import {
  assertNonDestructiveSave,
  buildCanvasDelta,
  CanvasDestructiveSaveRejectedError,
  isPresentationOnlyNodeUpdate,
  sameDocumentOutsideNodes,
} from './canvas-delta.ts';

function node(id: string, data: Record<string, unknown> = {}): CanvasNode {
  return { id, type: 'clip', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data };
}

function edge(id: string, sourcePortId: string): CanvasEdge {
  return { id, sourceNodeId: 'a', targetNodeId: 'b', sourcePortId };
}

/**
 * Ids run from `n0` upwards, so a smaller canvas holds the first nodes of a larger one: going from
 * 4 to 1 removes `n1`, `n2` and `n3`.
 */
function canvas(count: number, prefix = 'n') {
  return { nodes: Array.from({ length: count }, (_, index) => node(`${prefix}${index}`)), edges: [] };
}

test('the delta names nodes by content and edges by id', () => {
  const before = {
    nodes: [node('a'), node('b'), node('c'), node('e')],
    edges: [edge('1', 'x'), edge('2', 'x')],
  };
  // Node `b` comes back with equal values but `type` ahead of `id`, and it's expected among the
  // updated ones: the order of members counts as content here. Moving `a` to the end of the list
  // doesn't.
  const { id, type, ...rest } = node('b');
  const after = {
    // What has no value isn't stored.
    nodes: [node('d'), { ...node('e'), parentId: undefined }, { type, id, ...rest }, node('a')],
    edges: [edge('2', 'y'), edge('3', 'x')],
  };
  // Edge `2` changes its port from `x` to `y` and still appears nowhere in the delta, as edges are
  // matched by id alone.
  const delta = buildCanvasDelta(before, after);
  assert.deepEqual(delta, {
    addedNodes: [node('d')],
    updatedNodes: [node('b')],
    removedNodeIds: ['c'],
    addedEdges: [edge('3', 'x')],
    removedEdgeIds: ['1'],
  });
  // The delta is a clone, so whoever changes its nodes leaves the document untouched.
  assert.notEqual(delta.addedNodes[0], after.nodes[0]);
});

test('only a switch of the tool panel counts as presentation', () => {
  const open = { editorTool: 'erase-subtitle' };
  // A tool of `null` equals a missing one, so the third case has an updated node but no switched
  // panel. The last two do switch it, but change the prompt or the position as well.
  const cases: [boolean, CanvasNode, CanvasNode][] = [
    [true, node('a'), node('a', open)],
    [true, node('a', open), node('a')],
    [false, node('a', { editorTool: null }), node('a')],
    [false, node('a'), node('a', { ...open, prompt: 'x' })],
    [false, node('a'), { ...node('a', open), position: { x: 1, y: 0 } }],
  ];
  for (const [expected, before, after] of cases) {
    const delta = buildCanvasDelta({ nodes: [before] }, { nodes: [after] });
    assert.equal(isPresentationOnlyNodeUpdate(delta, before, after), expected, JSON.stringify(after));
  }
  const document = { nodes: [], lastModified: 1, title: 'T', settings: { a: 1, b: 2 } };
  assert.ok(sameDocumentOutsideNodes(document, { settings: { b: 2, a: 1 }, title: 'T', nodes: [1] }));
  assert.ok(!sameDocumentOutsideNodes(document, { ...document, title: 'U' }));
});

test('a save that wipes out most nodes must name them all', () => {
  // Danger needs at least 4 nodes before, at least 3 removed, and three fifths of them gone. From
  // 5 to 2 just reaches it with 3 × 5 = 2 + 13 = 15 against 5 × 3 = 15; from 10 to 5 stays below
  // with 25 against 30.
  const danger: [number, number, boolean][] = [
    [4, 1, true],
    [4, 2, false],
    [5, 2, true],
    [10, 5, false],
    [3, 0, false],
    [4, 0, true],
    [100, 97, false],
  ];
  for (const [before, after, dangerous] of danger) {
    const save = () => assertNonDestructiveSave(canvas(before), canvas(after));
    if (dangerous) assert.throws(save, CanvasDestructiveSaveRejectedError, `${before} to ${after}`);
    else assert.equal(save().dangerous, false);
  }

  const save = (removedNodeIds: string[], confirmDestructiveSave: unknown = true) =>
    assertNonDestructiveSave(canvas(4), canvas(1), { confirmDestructiveSave, removedNodeIds });
  assert.equal(save(['n1', 'n3', 'n2']).authorized, true);
  // Only the boolean `true` confirms, even with the right ids.
  assert.throws(() => save(['n1', 'n2', 'n3'], 'true'));
  // One id too few, a repeated id that makes up the right length, a surplus id, and the right
  // number with the surviving `n0` among them.
  for (const ids of [
    ['n1', 'n2'],
    ['n1', 'n2', 'n2'],
    ['n1', 'n2', 'n3', 'n0'],
    ['n0', 'n1', 'n2'],
  ]) {
    assert.throws(() => save(ids), { code: 'canvas_destructive_save_rejected' });
  }
});
