/*
 * Runs canvas edits on small documents in memory and checks what comes out. The editing object
 * made by editsOf applies each update at once and keeps the result in shown.document, where the
 * tests read it right after the call. Groups are prepared with groupSelection before the edits
 * start, and two tests also ask isSoundSuccessor whether the result may follow the document before
 * it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { groupSelection } from '../../../config/canvas-model/groups/groups.ts';
import { withGenericPorts } from '../../../config/canvas-model/links/node-ports.ts';
import { isSoundSuccessor } from '../../../config/canvas-model/validity/canvas-validation.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { createCanvasEdits } from './canvas-edits.ts';

/**
 * The workflow place lies far from the freeform one, so a position taken from the wrong mode shows
 * up in the numbers.
 */
const node = (id: string, x: number): CanvasNode => ({
  id,
  type: 'clip',
  position: { x, y: 0 },
  size: { width: 100, height: 100 },
  data: {},
  positionsByMode: { freeform: { x, y: 0 }, workflow: { x: x + 3000, y: 900 } },
});

function editsOf(document: CanvasDocument) {
  // Kept inside an object because each update replaces the document: a test that took the document
  // out beforehand would go on seeing the old one.
  const shown = { document };
  const editing = {
    updateCanvas(update: (before: CanvasDocument) => CanvasDocument) {
      shown.document = update(shown.document);
      return true;
    },
    getSelection: () => [],
    setSelection() {},
  } as unknown as CanvasEditing;
  return { shown, edits: createCanvasEdits(editing, () => false) };
}

test('a group stands around its members in either mode of the canvas', () => {
  const ungrouped = { nodes: [node('a', 0), node('b', 200)], edges: [] };
  const { shown, edits } = editsOf(groupSelection(ungrouped, ['a', 'b'], 'group'));
  // A function, so that the group is looked up again after each toggle.
  const placeOfGroup = () => shown.document.nodes.find(({ id }) => id === 'group')!.position;
  edits.toggleMode();
  // The members start at 3000, 900 in workflow mode, and the group begins 24 to the left and 48
  // above: 2976, 852. Back in freeform mode the same margins from 0, 0 give -24, -48.
  assert.deepEqual(placeOfGroup(), { x: 2976, y: 852 });
  edits.toggleMode();
  assert.deepEqual(placeOfGroup(), { x: -24, y: -48 });
});

test('a node may join the group that it is linked to, and goes on feeding its members', () => {
  const edges = [{ id: 'e', sourceNodeId: 'c', targetNodeId: 'group' }];
  const ungrouped = { nodes: [node('a', 0), node('b', 200), node('c', 900)], edges: [] };
  const before = { ...groupSelection(ungrouped, ['a', 'b'], 'group'), edges };
  const { shown, edits } = editsOf(before);
  // This takes c from x 900 to 120, and the point 150, 50 lies between a and b, inside the group.
  edits.moveNodes(['c'], -780, 0, { x: 150, y: 50 });
  assert.equal(shown.document.nodes.find(({ id }) => id === 'c')!.parentId, 'group');
  const links = shown.document.edges.map(({ sourceNodeId, targetNodeId }) => sourceNodeId + targetNodeId);
  // The link to the group has become one link to each earlier member, as c now belongs to the
  // group itself.
  assert.deepEqual(links, ['ca', 'cb']);
  assert.ok(isSoundSuccessor(shown.document, before));
});

test('thousands of linked nodes are added and deleted at once, without the link that can’t be there', () => {
  const named = (name: string) => Array.from({ length: 3000 }, (_, index) => node(name + index, index * 200));
  // Leaving out the first node shifts the index, so nodes[index] is the one before; 3000 nodes
  // give 2999 links.
  const chain = (nodes: readonly CanvasNode[]) =>
    nodes
      .slice(1)
      .map(({ id }, index) =>
        withGenericPorts({ id: `to-${id}`, sourceNodeId: nodes[index]!.id, targetNodeId: id }),
      );
  const [before, added] = [named('a'), named('b')];
  const { shown, edits } = editsOf({ nodes: before, edges: chain(before) });
  const begun = process.cpuUsage();
  // A link from a node to itself, put ahead of good ones to show that its refusal doesn't stop
  // them.
  const loop = withGenericPorts({ id: 'loop', sourceNodeId: 'b0', targetNodeId: 'b0' });
  edits.addNodes(added, [loop, ...chain(added)]);
  // Two chains of 2999 links make 5998, so the loop is not among them.
  assert.deepEqual([shown.document.nodes.length, shown.document.edges.length], [6000, 5998]);
  edits.deleteNodes(added.map(({ id }) => id));
  assert.deepEqual([shown.document.nodes.length, shown.document.edges.length], [3000, 2999]);
  // The figure is in microseconds, so the limit is 5 seconds of processor time, which waiting
  // doesn't add to.
  assert.ok(process.cpuUsage(begun).user < 5_000_000);
});

test('a group shrinks at once when one inside it is dissolved', () => {
  const inner = groupSelection(
    { nodes: [node('a', 0), node('b', 200), node('c', 900)], edges: [] },
    ['a', 'b'],
    'inner',
  );
  // Only nodes without a parent move into outer: the inner group and c. The members a and b stay
  // in inner.
  const outer = {
    ...inner,
    nodes: [
      { ...node('outer', 0), type: 'group' },
      ...inner.nodes.map((each) => (each.parentId ? each : { ...each, parentId: 'outer' })),
    ],
  };
  const { shown, edits } = editsOf(outer);
  edits.ungroup('inner');
  // Only c at 900 still counts for outer. If a and b had passed to it, its left side would be at
  // -24.
  assert.equal(shown.document.nodes.find(({ id }) => id === 'outer')!.position.x, 900 - 24);
});

test('a file that takes the place of its empty node keeps what was linked, grouped, marked and named there', () => {
  const file = (id: string, x: number, data: object): CanvasNode => ({
    ...node(id, x),
    type: 'file',
    data: { status: 'missing', ...data },
  });
  const grouped = groupSelection(
    { nodes: [file('empty', 0, { title: 'Hero', canvasTags: ['red'] }), node('a', 200)], edges: [] },
    ['empty', 'a'],
    'group',
  );
  const stickers = [{ id: 's', emoji: 'x', x: 0, y: 0, targetId: 'empty' }];
  const before: CanvasDocument = {
    ...grouped,
    stickers,
    nodes: [...grouped.nodes, file('full', 900, { title: 'hero.pdf', name: 'hero.pdf' })],
    edges: [
      {
        id: 'e',
        sourceNodeId: 'a',
        targetNodeId: 'empty',
        dataType: 'asset',
        sourcePortId: 'canvas-source',
        targetPortId: 'canvas-target',
      },
    ],
  };
  const { shown, edits } = editsOf(before);
  edits.replaceNode('empty', 'full');
  const { nodes, edges, stickers: [sticker] = [] } = shown.document;
  // Sorted, so the test doesn't depend on the order of the nodes.
  assert.deepEqual(nodes.map(({ id }) => id).sort(), ['a', 'full', 'group']);
  const taken = nodes.find(({ id }) => id === 'full')!;
  assert.deepEqual([taken.parentId, taken.position.x, edges[0]?.targetNodeId], ['group', 0, 'full']);
  // The title and tags come from the empty node, the file name from the full one. Other fields of
  // the data are not compared.
  assert.partialDeepStrictEqual(taken.data, { title: 'Hero', name: 'hero.pdf', canvasTags: ['red'] });
  assert.equal(sticker?.targetId, 'full');
  assert.ok(isSoundSuccessor(shown.document, before));
});
