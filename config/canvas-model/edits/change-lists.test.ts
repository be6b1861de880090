/*
 * Checks the page's edits on small canvases written out by hand, mostly by who is left, who lies
 * in whom, and whether the very same document comes back. Most cases start from one shared canvas,
 * so they also rest on edits never changing their input. The strict assert compares objects by
 * identity in equal, which is how a refused or empty edit is told from an equal copy; deepEqual
 * compares content. Besides change lists, the cases cover grouping, canvas modes and the history
 * kept in a stage's data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { switchCanvasMode } from '../geometry/canvas-mode.ts';
import { groupSelection } from '../groups/groups.ts';
import { applyEdgeChanges, applyNodeChanges, moveCanvasNodes, type NodeChange } from './change-lists.ts';
import { mergeNodeDataPatch } from './node-data-patch.ts';

/**
 * What is given in more replaces whole fields: passing data drops the default title and text.
 */
const node = (id: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: id, text: '' },
  ...more,
});
const group = (id: string, more: Partial<CanvasNode> = {}) =>
  node(id, { type: 'group', data: { title: id, color: 'ivory' }, ...more });
/**
 * The id comes from the two ends, so a second link between the same nodes needs an id of its own
 * in more.
 */
const link = (from: string, to: string, more = {}) => ({
  id: `${from}-${to}`,
  sourceNodeId: from,
  targetNodeId: to,
  sourcePortId: 'canvas-source',
  targetPortId: 'canvas-target',
  ...more,
});
/**
 * One string shows both who is left and in which order: 'gab' stands for g, a, b.
 */
const ids = (document: CanvasDocument) => document.nodes.map(({ id }) => id).join('');
const parents = ({ nodes }: CanvasDocument) =>
  Object.fromEntries(nodes.filter(({ parentId }) => parentId).map(({ id, parentId }) => [id, parentId]));

const canvas: CanvasDocument = {
  nodes: [group('g'), node('a', { parentId: 'g' }), node('b')],
  edges: [link('a', 'b')],
};

test('a list of changes is carried out whole or not at all', () => {
  // In the second case b is removed first, but a exists already, so the whole list fails and b is
  // still there. Removing g takes a along. A remove of an unknown id is passed over, while a move
  // of one refuses the list.
  const cases: [NodeChange[], string][] = [
    [[{ type: 'add', item: node('c') }], 'gabc'],
    [
      [
        { type: 'remove', id: 'b' },
        { type: 'add', item: node('a') },
      ],
      'gab',
    ],
    [[{ type: 'remove', id: 'g' }], 'b'],
    [
      [
        { type: 'remove', id: 'gone' },
        { type: 'select', id: 'a' },
      ],
      'gab',
    ],
    [
      [
        { type: 'remove', id: 'b' },
        { type: 'position', id: 'gone', position: { x: 1, y: 1 } },
      ],
      'gab',
    ],
  ];
  for (const [changes, left] of cases) assert.equal(ids(applyNodeChanges(canvas, changes)), left);
  assert.deepEqual(applyNodeChanges(canvas, [{ type: 'remove', id: 'g' }]).edges, []);
  // Each stops at another guard: b is at that place already, a width of 23 is below the smallest
  // side, and NaN is no finite number.
  const unchanged: NodeChange[] = [
    { type: 'position', id: 'b', position: { x: 0, y: 0 } },
    { type: 'dimensions', id: 'b', dimensions: { width: 23, height: 100 } },
    { type: 'position', id: 'b', position: { x: Number.NaN, y: 0 } },
  ];
  for (const change of unchanged) assert.equal(applyNodeChanges(canvas, [change]), canvas);
  // The first change alone would succeed. The second has a type that edges don't know, forced past
  // the compiler with never, and undoes it.
  assert.equal(
    applyEdgeChanges(canvas, [{ type: 'remove', id: 'a-b' }, { type: 'select' } as never]),
    canvas,
  );
  assert.equal(applyEdgeChanges(canvas, [{ type: 'add', item: link('g', 'a') }]), canvas);
});

test('a bad link that is there stops no edit elsewhere', () => {
  const bad = { id: 'loop', sourceNodeId: 'b', targetNodeId: 'b' };
  // Three links now, two of them bad: b linked to itself, and one from a port that isn't there.
  // All three touch b, so removing b below leaves none.
  const damaged: CanvasDocument = {
    ...canvas,
    edges: [...canvas.edges, bad, link('a', 'b', { id: 'x', sourcePortId: 'gone' })],
  };
  assert.equal(ids(applyNodeChanges(damaged, [{ type: 'add', item: node('c') }])), 'gabc');
  assert.deepEqual(applyNodeChanges(damaged, [{ type: 'remove', id: 'b' }]).edges, []);
  const edited = node('b', { data: { title: 'b', text: 'new' } });
  assert.equal(applyNodeChanges(damaged, [{ type: 'replace', id: 'b', item: edited }]).nodes[2], edited);
  // Three links and the new one make four: b to a is not the same link as a to b. Removing the
  // loop from the three leaves two.
  assert.equal(applyEdgeChanges(damaged, [{ type: 'add', item: link('b', 'a') }]).edges.length, 4);
  assert.equal(applyEdgeChanges(damaged, [{ type: 'remove', id: 'loop' }]).edges.length, 2);
  // Old faults are put up with, new ones are not: neither turning a good link into a loop nor
  // adding another loop is accepted.
  assert.equal(
    applyEdgeChanges(damaged, [{ type: 'replace', id: 'a-b', item: { ...bad, id: 'a-b' } }]),
    damaged,
  );
  assert.equal(applyEdgeChanges(damaged, [{ type: 'add', item: { ...bad, id: 'again' } }]), damaged);
});

test('a group moves with what lies in it', () => {
  const moved = moveCanvasNodes(canvas, ['g'], 10, 0);
  assert.deepEqual(
    moved.nodes.map(({ position }) => position.x),
    [10, 10, 0],
  );
  assert.equal(moved.nodes[2], canvas.nodes[2]);
});

test('grouping joins loose nodes, and dissolves further groups into the first', () => {
  const created = groupSelection({ nodes: [node('a'), node('b')], edges: [] }, ['a', 'b'], 'new');
  assert.deepEqual(parents(created), { a: 'new', b: 'new' });
  assert.equal(groupSelection(canvas, ['a', 'b'], 'new'), canvas, 'one of them has a group already');
  // With g itself among the chosen, b joins g and the id 'new' goes unused.
  assert.deepEqual(parents(groupSelection(canvas, ['g', 'b'], 'new')), { a: 'g', b: 'g' });

  const two: CanvasDocument = {
    nodes: [
      group('g'),
      group('h', { parentId: 'outer' }),
      node('a', { parentId: 'h' }),
      node('b'),
      group('outer'),
    ],
    edges: [link('h', 'b')],
  };
  // The group h dissolves into g: its child a moves over, and its link to b now starts at g. The
  // outer group, which wasn't chosen, stays.
  const merged = groupSelection(two, ['g', 'h'], 'new');
  assert.deepEqual([ids(merged), parents(merged)], ['gabouter', { a: 'g' }]);
  assert.deepEqual(
    merged.edges.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]),
    [['g', 'b']],
  );
  // The group that stays lies in one that dissolves: it must not become its own content.
  const nested: CanvasDocument = {
    nodes: [group('in', { parentId: 'out' }), group('out'), node('a', { parentId: 'out' })],
    edges: [],
  };
  assert.deepEqual(parents(groupSelection(nested, ['in', 'out'], 'new')), { a: 'in' });
});

test('each mode keeps its own places', () => {
  const there = switchCanvasMode(canvas, 'workflow');
  assert.equal(switchCanvasMode(there, 'workflow'), there);
  // The move by 50 is made in workflow mode, so b is at 0 again in freeform and still at 50 on
  // return.
  const back = switchCanvasMode(moveCanvasNodes(there, ['b'], 50, 0), 'freeform');
  assert.deepEqual(
    [back.nodes[2]!.position.x, switchCanvasMode(back, 'workflow').nodes[2]!.position.x],
    [0, 50],
  );
});

test('the history of a stage keeps its newest hundred edits', () => {
  let stage = node('s', { type: 'director_stage', data: {} });
  for (let index = 0; index < 120; index += 1) {
    stage = { ...stage, data: mergeNodeDataPatch(stage, { camera: index }, index) };
  }
  const history = stage.data.operationHistory as { createdAt: number; summary: string }[];
  // Edits 0 to 119 are made and the oldest twenty dropped, so the first one left is number 20.
  assert.deepEqual(
    [history.length, history[0]?.createdAt, history[0]?.summary],
    [100, 20, 'ui.update: camera'],
  );
});
