/*
 * Sets three versions of a canvas against each other, the stored one, this window's and one from
 * elsewhere, and checks which strategy comes out and what the merged document holds. Small
 * builders make the documents, and resolve takes them in the order stored, local, incoming. Some
 * tests go past it to threeWayMergeCanvasDocument, where null stands for a contradiction, or to
 * mergeKeepingLocal, which settles one in favour of the local side. Others check that a patch
 * leads from the stored document to the local one, and that keepIdentities hands back objects that
 * are already known.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ProjectChangeInput,
  resolveProjectChange,
} from '../../../renderer/model/project/project-change-policy.ts';
import { canvasConflict } from '../../../renderer/model/saving/canvas-conflict.ts';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { defaultDrawingScene } from '../../contracts/drawingAnimation.ts';
import { messageFor } from '../../contracts/messages/message-for.ts';
import { applyCanonicalPatch } from '../document/canonical-patch.ts';
import { canvasValuesEqual } from '../document/canvas-values.ts';
import { nodesById } from '../document/document-index.ts';
import { moveCanvasNodes } from '../edits/change-lists.ts';
import { fitGroupsToChildren, resizeCanvasNode } from '../geometry/node-geometry.ts';
import { ungroupCanvas } from '../groups/groups.ts';
import { canvasPatch } from './canvas-patch.ts';
import { mergeKeepingLocal, threeWayMergeCanvasDocument } from './document-merge.ts';
import { keepIdentities } from './kept-identities.ts';

/**
 * The title defaults to the id, so a message can name a card by it; what the caller passes as data
 * overrides both defaults.
 */
const node = (id: string, x = 0, data: Record<string, unknown> = {}): CanvasNode => ({
  id,
  type: 'text',
  position: { x, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: id, text: '', ...data },
});
const document = (nodes: CanvasNode[], more: Partial<CanvasDocument> = {}): CanvasDocument => ({
  nodes,
  edges: [],
  lastModified: 1,
  ...more,
});
const link = (from: string, to: string) => ({
  id: `${from}-${to}`,
  sourceNodeId: from,
  targetNodeId: to,
  sourcePortId: 'canvas-source',
  targetPortId: 'canvas-target',
});

/**
 * Revision 2 over revision 1 makes the incoming document the newer one. more is spread last, so a
 * case can replace the kind or the acknowledgement.
 */
const resolve = (
  persistedDocument: CanvasDocument,
  currentDocument: CanvasDocument,
  incomingDocument: CanvasDocument,
  more: Partial<ProjectChangeInput> = {},
) =>
  resolveProjectChange({
    kind: 'document',
    incomingRevision: 2,
    currentRevision: 1,
    localWriteAcknowledgement: false,
    persistedDocument,
    currentDocument,
    incomingDocument,
    ...more,
  });

test('what a window does with a document from elsewhere', () => {
  const stored = document([node('a'), node('b')]);
  const own = document([node('a', 5), node('b')]);
  const theirs = document([node('a'), node('b', 7)]);
  // Expected strategy, local, incoming, acknowledgement. One side moves a to 5 and the other b to
  // 7, so the two merge; the last row moves a to 6 instead and contradicts. The row with true has
  // the same documents as the merging one, so the flag alone makes the difference. A lastModified
  // that differs by itself brings just the revision forward.
  const cases: [string, CanvasDocument, CanvasDocument, boolean?][] = [
    ['replace-local', stored, theirs],
    ['advance-revision', stored, document([node('a'), node('b')], { lastModified: 9 })],
    ['preserve-local-pending', own, stored],
    ['acknowledge-local', own, document([node('a', 5), node('b')])],
    ['preserve-local-pending', own, theirs, true],
    ['merge-external', own, theirs],
    ['canonical-conflict', own, document([node('a', 6), node('b')])],
  ];
  for (const [strategy, local, incoming, localWriteAcknowledgement = false] of cases) {
    assert.equal(resolve(stored, local, incoming, { localWriteAcknowledgement }).strategy, strategy);
  }
  const merged = resolve(stored, own, theirs).document;
  assert.deepEqual(
    merged.nodes.map(({ position }) => position.x),
    [5, 7],
  );
  // This compares by identity: a copy with equal content would fail.
  assert.equal(merged.nodes[0], own.nodes[0], 'what only this window changed stays the same object');
});

test('contradictions are named', () => {
  const stored = document([node('a', 0, { title: '开场' }), node('b')], { canvasLocked: false });
  // Local, incoming, message. Two positions for one card get a message that names the position. A
  // text changed here on a card deleted there, and one new id added with two different contents,
  // get the general one.
  const cases: [CanvasDocument, CanvasDocument, string][] = [
    [
      document([node('a', 1, { title: '开场' }), node('b')]),
      document([node('a', 2, { title: '开场' }), node('b')]),
      '节点「开场」的位置有两份不同修改。当前修改仍保留。',
    ],
    [
      document([node('a', 0, { title: '开场', text: '甲' }), node('b')]),
      document([node('b')]),
      '节点「开场」的变更有冲突。当前修改仍保留。',
    ],
    [
      document([...stored.nodes, node('c', 1)], { canvasLocked: false }),
      document([...stored.nodes, node('c', 2)], { canvasLocked: false }),
      '节点「c」的变更有冲突。当前修改仍保留。',
    ],
  ];
  for (const [local, incoming, message] of cases) {
    const resolution = resolve(stored, local, incoming);
    assert.equal(resolution.strategy, 'canonical-conflict');
    assert.equal(
      resolution.strategy === 'canonical-conflict' &&
        messageFor(canvasConflict(resolution.conflict, local), 'zh'),
      message,
    );
    const settled = mergeKeepingLocal(stored, local, incoming);
    // Sorted by id, so the order in which the merge lists the nodes is left open and their content
    // alone is compared.
    const byId = ({ nodes }: CanvasDocument) => nodes.toSorted((one, other) => (one.id < other.id ? -1 : 1));
    assert.ok(canvasValuesEqual(byId(settled), byId(local)), 'saving again keeps the local side');
  }
});

test('a card that only fits its content anew can be deleted elsewhere', () => {
  const stored = document([node('a'), node('b')]);
  // The height goes from 100 to 140 in both modes; the mode decides whether that counts as
  // somebody's edit.
  const sized = (sizeMode: 'auto' | 'manual') =>
    resizeCanvasNode(stored, 'a', { x: 0, y: 0, width: 200, height: 140 }, sizeMode);
  const others = document([node('b')]);
  // Run in both directions, since the deletion has to win whichever side it comes from.
  for (const [local, incoming] of [
    [sized('auto'), others],
    [others, sized('auto')],
  ] as const) {
    const { strategy, document: merged } = resolve(stored, local, incoming);
    assert.deepEqual([strategy, merged.nodes.map(({ id }) => id)], ['merge-external', ['b']]);
  }
  // The same height set by hand is an edit, and the deletion contradicts it.
  assert.equal(resolve(stored, sized('manual'), others).strategy, 'canonical-conflict');
});

test('sizes and frames that nobody chose contradict nothing', () => {
  const card = (id: string, x: number) => ({ ...node(id, x), parentId: 'g' });
  // The 10 by 10 box doesn't last, as fitGroupsToChildren draws the frame anew. The members span 0
  // to 500, which gives x -24, width 548 and height 172: 24 more on the left and right, and 72
  // more than the cards' height of 100.
  const group = { ...node('g'), type: 'group', size: { width: 10, height: 10 }, data: { title: 'g' } };
  const stored = fitGroupsToChildren(document([group, card('a', 0), card('b', 300), node('c', 900)]));
  // The groups are fitted again after the edit, here and in size, so a side brings its redrawn
  // frame along and the merge meets two different frames.
  const move = (id: string, dx: number) => fitGroupsToChildren(moveCanvasNodes(stored, [id], dx, 0));
  const size = (id: string, height: number, sizeMode: 'auto' | 'manual', width = 200) => {
    const { position } = nodesById(stored).get(id)!;
    return fitGroupsToChildren(resizeCanvasNode(stored, id, { ...position, width, height }, sizeMode));
  };
  // One string for each node in document order, g, a, b, c: x, width, height. The assertion inside
  // checks that a box noted for the freeform mode, where there is one, agrees with the plain
  // members.
  const boxes = (merged: CanvasDocument) =>
    merged.nodes.map((each) => {
      const shown = [
        each.positionsByMode?.freeform ?? each.position,
        each.sizesByMode?.freeform ?? each.size,
      ];
      assert.deepEqual(shown, [each.position, each.size]);
      return [each.position.x, each.size.width, each.size.height].join(' ');
    });
  // Local, incoming, boxes. In the first case the members span -100 to 600, so the frame is 700 +
  // 48 = 748 wide. A group sized by hand keeps its 900 by 500 although the other side redrew the
  // frame. Of two automatic heights the local 140 stays, but a manual 260 beats it. Where the
  // group moved by 50 and b by 100, b ends at 300 + 150 = 450. A local automatic height of 100
  // equals the stored one, so it is no change and the incoming 260 wins.
  const cases: [CanvasDocument, CanvasDocument, string[]][] = [
    // Each frame grew by 100; the merged one holds both members.
    [move('a', -100), move('b', 100), ['-124 748 172', '-100 200 100', '400 200 100', '900 200 100']],
    [move('a', -100), size('b', 300, 'auto'), ['-124 648 372', '-100 200 100', '300 200 300', '900 200 100']],
    [
      size('g', 500, 'manual', 900),
      move('b', 100),
      ['-24 900 500', '0 200 100', '400 200 100', '900 200 100'],
    ],
    [
      size('c', 140, 'auto'),
      size('c', 260, 'auto'),
      ['-24 548 172', '0 200 100', '300 200 100', '900 200 140'],
    ],
    [
      size('c', 140, 'auto'),
      size('c', 260, 'manual'),
      ['-24 548 172', '0 200 100', '300 200 100', '900 200 260'],
    ],
    // The group goes 50 to the right here, and one of its members another 100 there.
    [move('g', 50), move('b', 100), ['26 648 172', '50 200 100', '450 200 100', '900 200 100']],
    [move('b', 100), move('g', 50), ['26 648 172', '50 200 100', '450 200 100', '900 200 100']],
    // Written in here, and only noted as it was there.
    [
      size('c', 100, 'auto'),
      size('c', 260, 'auto'),
      ['-24 548 172', '0 200 100', '300 200 100', '900 200 260'],
    ],
  ];
  for (const [local, incoming, expected] of cases) {
    const { strategy, document: merged } = resolve(stored, local, incoming);
    assert.deepEqual([strategy, boxes(merged)], ['merge-external', expected]);
  }
  // b ends at 350 here and at 400 there. Unlike a frame, the place of a card is somebody's choice.
  assert.equal(resolve(stored, move('b', 50), move('b', 100)).strategy, 'canonical-conflict');
  // The group is dissolved here while moving a redrew its frame there. The group stays gone, a
  // still gets its new x of -100, and the redrawn frame doesn't count as an edit against the
  // ungrouping.
  const apart = resolve(stored, ungroupCanvas(stored, 'g').document, move('a', -100));
  assert.deepEqual(boxes(apart.document), ['-100 200 100', '300 200 100', '900 200 100']);
  // This window moved the group too, and doesn't know that this was stored.
  const further = fitGroupsToChildren(moveCanvasNodes(move('g', 50), ['b'], 30, 0));
  // The local b stands at 300 + 50 + 30 = 380, and the incoming 350 is already contained in that.
  // Neither 350 nor a move counted twice, 430, may come out.
  assert.equal(nodesById(mergeKeepingLocal(stored, further, move('g', 50))).get('b')!.position.x, 380);
  const byHand = resolve(stored, size('c', 140, 'manual'), size('c', 260, 'manual'));
  assert.equal(byHand.strategy, 'canonical-conflict');
});

test('stickers that two windows place at the same moment both stay', () => {
  const sticker = (id: string, x = 0) => ({ id, x, y: 0, emoji: '⭐' });
  const stored = document([]);
  const both = resolve(
    stored,
    document([], { stickers: [sticker('a')] }),
    document([], { stickers: [sticker('b')] }),
  );
  // Additions with different ids don't contradict each other; the local one comes first.
  assert.deepEqual(both.document.stickers, [sticker('a'), sticker('b')]);
  // The same sticker moved to 1 here and to 2 there is a contradiction, as it is for a card.
  const moved = (x: number) => document([], { stickers: [sticker('a', x)] });
  assert.equal(resolve(moved(0), moved(1), moved(2)).strategy, 'canonical-conflict');
});

test('two windows that write in one table keep the cells of both', () => {
  const table = (...rows: string[][]) => document([node('t', 0, { columns: ['A', 'B'], rows })]);
  const stored = table(['a1', 'b1'], ['a2', 'b2']);
  const own = table(['mine', 'b1'], ['a2', 'mine']);
  const rowsOf = (merged: CanvasDocument | null) => merged?.nodes[0]?.data.rows;
  // The first row was changed on both sides, but in different cells, so it takes 'mine' from here
  // and 'theirs' from there.
  const both = threeWayMergeCanvasDocument(stored, own, table(['a1', 'theirs'], ['a2', 'b2']));
  assert.deepEqual(rowsOf(both), [
    ['mine', 'theirs'],
    ['a2', 'mine'],
  ]);
  // The first cell alone is contested. That is enough for the strict merge to give null for the
  // whole document, while mergeKeepingLocal puts 'mine' there and still takes the other window's
  // change of a2, a cell that wasn't touched here.
  const contradicting = table(['theirs', 'b1'], ['theirs', 'b2']);
  assert.equal(threeWayMergeCanvasDocument(stored, own, contradicting), null);
  assert.deepEqual(rowsOf(mergeKeepingLocal(stored, own, contradicting)), [
    ['mine', 'b1'],
    ['theirs', 'mine'],
  ]);
  // A row went and another one came: what stands in one place is not one row any more.
  assert.equal(threeWayMergeCanvasDocument(stored, own, table(['a2', 'b2'], ['a3', 'b3'])), null);
});

test('an imported asset joins a canvas on which its neighbours moved', () => {
  const stored = document([node('a')]);
  const incoming = document([node('a'), node('photo')], { edges: [link('a', 'photo')] });
  const moved = resolve(stored, document([node('a', 5)]), incoming, { kind: 'asset.imported' });
  assert.deepEqual([moved.strategy, moved.document.nodes.length], ['merge-external', 2]);
  // Its edge leads to a node that is gone here: the change must not come in by half.
  const deleted = resolve(stored, document([]), incoming, { kind: 'asset.imported' });
  // The photo comes in although a is gone, and the edge between them is dropped because one of its
  // ends no longer exists.
  assert.deepEqual([deleted.document.nodes.map(({ id }) => id), deleted.document.edges], [['photo'], []]);
});

test('a merged canvas is one that the store takes', () => {
  const group = (id: string, parentId?: string) => ({
    ...node(id, 0, { color: '' }),
    type: 'group',
    sizeMode: 'manual' as const,
    ...(parentId && { parentId }),
  });
  // Each window drew its group into that of the other one.
  const stored = document([group('a'), group('b')]);
  // Either change is fine alone, and they touch different nodes; together a would lie in b and b
  // in a, a loop of parents. So a merge that looks at one node at a time wouldn't notice it.
  const local = document([group('a', 'b'), group('b')]);
  const incoming = document([group('a'), group('b', 'a')]);
  const conflict = { collection: 'nodes', id: 'a', field: 'parentId' };
  // Compares just the members listed here and leaves the rest of the resolution open.
  assert.partialDeepStrictEqual(resolve(stored, local, incoming), {
    strategy: 'canonical-conflict',
    conflict,
  });
  // With the local side kept, a stays in b and b's move into a is dropped, which opens the loop.
  assert.deepEqual(mergeKeepingLocal(stored, local, incoming).nodes, local.nodes);
  // What was made in a group stays when the group was deleted meanwhile.
  const made = document([...stored.nodes, { ...node('made'), parentId: 'b' }]);
  const deleted = resolve(stored, document([group('a')]), made, { kind: 'asset.imported' });
  // The new card loses its parentId together with the deleted group and lies free on the canvas;
  // the group doesn't come back.
  assert.deepEqual(deleted.document.nodes, [group('a'), node('made')]);
});

test('members named like those of every object are merged as data', () => {
  // JSON.parse makes __proto__ an own member. In an object literal the same name would set the
  // prototype, and there would be no such member to merge.
  const parse = (text: string): CanvasDocument => JSON.parse(text);
  const stored = parse('{"nodes":[],"edges":[],"settings":{}}');
  const local = parse('{"nodes":[],"edges":[],"settings":{"constructor":1}}');
  const incoming = parse('{"nodes":[],"edges":[],"settings":{"__proto__":{"polluted":true}}}');
  const { document: merged } = resolve(stored, local, incoming);
  assert.equal(JSON.stringify(merged.settings), '{"constructor":1,"__proto__":{"polluted":true}}');
  // A fresh object doesn't show the member, so the merge hasn't written to the prototype that
  // plain objects share.
  assert.equal(({} as Record<string, unknown>).polluted, undefined);
});

test('a patch turns the stored document into the local one, and names only what changed', () => {
  // 150 cards lie above the patch's limit of 100 operations, so a change to all of them can't be
  // sent card by card.
  const nodes = Array.from({ length: 150 }, (_, index) => node(`n${index}`));
  const stored = document(nodes, { edges: [link('n0', 'n1'), link('n1', 'n2')], title: 'a', viewport: VIEW });
  // Local document and number of operations. The second removes two cards and two edges and adds a
  // group, 5 in all; the third takes two cards out and puts them in again at the end, 4. Reversing
  // 150 cards would take 149 removals and 149 additions, so one operation on the root replaces
  // them. An edge id that occurs twice makes the list go as a whole. The last drops title and
  // lastModified and adds a member whose name needs escaping in a path, 3.
  const changes: [CanvasDocument, number][] = [
    [{ ...stored, nodes: nodes.with(3, node('n3', 9)) }, 1],
    [{ ...stored, nodes: [node('group'), ...nodes.slice(0, 4), ...nodes.slice(6)], edges: [] }, 5],
    // Two cards that come to lie over the others.
    [{ ...stored, nodes: [...nodes.slice(0, 4), ...nodes.slice(6), node('n5', 9), nodes[4]!] }, 4],
    [{ ...stored, nodes: nodes.toReversed() }, 1],
    [{ ...stored, edges: [link('n0', 'n1'), link('n0', 'n1')] }, 1],
    [{ ...stored, nodes: nodes.map(({ id }) => node(id, 1)), viewport: { x: 9, y: 9, zoom: 2 } }, 1],
    [{ nodes, edges: stored.edges, 'a/b~c': 1 }, 3],
  ];
  for (const [local, count] of changes) {
    const patch = canvasPatch(stored, local);
    assert.equal(patch.length, count);
    // The viewport isn't sent: the patched document keeps the stored one, also where the local
    // side moved it or has none.
    assert.ok(canvasValuesEqual(applyCanonicalPatch(stored, patch), { ...local, viewport: VIEW }));
  }
});
const VIEW = { x: 1, y: 2, zoom: 1 };

test('hundreds of cards that are moved at once are sent without what they hold', () => {
  // 5000 characters a card, 1.5 million together, so a patch that carried the texts couldn't stay
  // below a tenth of the document.
  const text = 'long '.repeat(1000);
  const stored = document(Array.from({ length: 300 }, (_, index) => node(`n${index}`, index, { text })));
  const moved = { ...stored, nodes: stored.nodes.map((each) => ({ ...each, position: { x: 7, y: 8 } })) };
  const patch = canvasPatch(stored, moved);
  assert.ok(JSON.stringify(patch).length < JSON.stringify(stored).length / 10);
  // Compared as text, so the order of the members has to survive too.
  assert.equal(JSON.stringify(applyCanonicalPatch(stored, patch)), JSON.stringify(moved));
  // The same change with 'whole' is one replacement of the root that includes the texts.
  assert.deepEqual(canvasPatch(stored, moved, 'whole'), [{ op: 'replace', path: '', value: moved }]);
});

test('a received document gives way to the objects that the page has, text for text', () => {
  const known = document([node('a'), node('b'), node('c')]);
  const received: CanvasDocument = JSON.parse(JSON.stringify(known));
  received.nodes[1]!.position.x = 4;
  const [, , c] = received.nodes;
  // Puts id at the end: equal content, other text. Handing back the known c would restore the old
  // member order and fail the text comparison below.
  const { id, ...rest } = c!;
  received.nodes[2] = { ...rest, id };
  const text = JSON.stringify(received);
  const kept = keepIdentities(received, [known]);
  assert.equal(JSON.stringify(kept), text);
  assert.equal(kept.nodes[0], known.nodes[0]);
  assert.notEqual(kept.nodes[1], known.nodes[1]);
  // The card moved and is a new object, but its unchanged data is the known one.
  assert.equal(kept.nodes[1]!.data, known.nodes[1]!.data);
  // Nothing differs here, so the list itself is the known array and not just its entries.
  assert.equal(keepIdentities(JSON.parse(JSON.stringify(known)), [known]).nodes, known.nodes);
});

test('two windows that draw on one sheet keep all their layers, and are told when they changed the same one', () => {
  // Without a time the layer has one keyframe, at 0. layer('b', 5, 1) adds a second that brings it
  // to x 5 at time 1.
  const layer = (id: string, x = 0, time = 0) => ({
    id,
    name: '',
    type: 'rect',
    width: 10,
    height: 10,
    keyframes: [{ time: 0, x: 0, y: 0 }, ...(time ? [{ time, x, y: 0 }] : [])],
  });
  const drawn = (layers: object[], more = {}) =>
    document([node('a', 0, { drawingScene: { ...defaultDrawingScene(), layers, ...more } })]);
  // Gives the layer ids in their merged order, or null when the merge was refused.
  const merged = (base: CanvasDocument, own: CanvasDocument, theirs: CanvasDocument) => {
    const scene = threeWayMergeCanvasDocument(base, own, theirs)?.nodes[0]?.data.drawingScene;
    return scene ? (scene as { layers: { id: string }[] }).layers.map(({ id }) => id).join(' ') : null;
  };
  const stored = drawn([layer('a'), layer('b')]);
  // Expected ids, own, theirs. A new order on one side and a new layer on the other combine in
  // both directions, and deleting a goes together with a change to b. Moving a to 5 here and to 9
  // there is refused, and so is deleting a here while it gets a keyframe there.
  const cases: [string | null, CanvasDocument, CanvasDocument][] = [
    [
      'a b own theirs',
      drawn([layer('a'), layer('b'), layer('own')]),
      drawn([layer('a'), layer('b'), layer('theirs')]),
    ],
    ['b a c', drawn([layer('b'), layer('a')]), drawn([layer('a'), layer('b'), layer('c')])],
    ['b a c', drawn([layer('a'), layer('b'), layer('c')]), drawn([layer('b'), layer('a')])],
    ['b', drawn([layer('b')]), drawn([layer('a'), layer('b', 5, 1)])],
    [null, drawn([layer('a', 5, 1), layer('b')]), drawn([layer('a', 9, 1), layer('b')])],
    [null, drawn([layer('b')]), drawn([layer('a', 5, 1), layer('b')])],
    // The layer would move after the end.
    [null, drawn([layer('a', 5, 3), layer('b')]), drawn([layer('a'), layer('b')], { duration: 2 })],
  ];
  for (const [expected, own, theirs] of cases) assert.equal(merged(stored, own, theirs), expected);
});
