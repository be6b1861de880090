/*
 * Checks the scene that is built from a canvas document, and what rests on it: hits, edges at
 * groups and during drags, stacking, the end of gestures and the mounting of cards. The tests
 * build small documents with the helpers `node`, `edge` and `group`, pass them through
 * `buildCanvasScene` or an edit, and compare ids and coordinates. Where a scene follows from an
 * earlier one, that one is passed in as well, and some checks ask for the very same object, not an
 * equal one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { moveCanvasNodes } from '../../../config/canvas-model/edits/change-lists.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { computeCardWindow, limitCardMounts } from '../cards/card-window.ts';
import { raiseCovered } from '../edits/raise-covered.ts';
import { finishCanvasGesture, type GestureCallbacks, resizedRect } from '../gestures/gesture-end.ts';
import { buildCanvasScene } from './canvas-scene.ts';
import { type DragFrame, splitDraggedEdges } from './drag-frame.ts';
import { hitTestEdge } from './edge-index.ts';
import { projectEdgesThroughGroups } from './group-projection.ts';

/**
 * Cards are 200 by 100 unless `more` says otherwise, and the numbers in the tests rest on that: a
 * card at 0, 0 has its right side at x 200 and its middle at y 50.
 */
const node = (id: string, x: number, y: number, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type: 'text',
  position: { x, y },
  size: { width: 200, height: 100 },
  data: {},
  ...more,
});
const edge = (
  id: string,
  sourceNodeId: string,
  targetNodeId: string,
  more: Partial<CanvasEdge> = {},
): CanvasEdge => ({
  id,
  sourceNodeId,
  targetNodeId,
  ...more,
});
/**
 * Spans 0 to 600 both ways, so cards placed near the origin lie within it. Membership comes from
 * `parentId`, not from position.
 */
const group = (id: string, more: Partial<CanvasNode> = {}) =>
  node(id, 0, 0, { type: 'group', size: { width: 600, height: 600 }, ...more });
/**
 * At this view, screen points and canvas points are the same numbers.
 */
const AT_REST = { x: 0, y: 0, zoom: 1 };
const EVERYTHING = { left: -1e6, top: -1e6, right: 1e6, bottom: 1e6 };

test('Groups stand in for their members at the ends of edges', () => {
  const nodes = [
    group('g'),
    node('a', 0, 0, { parentId: 'g' }),
    node('b', 0, 0, { parentId: 'g' }),
    node('out', 900, 0),
  ];
  const edges = [edge('inside', 'a', 'b'), edge('outward', 'a', 'out')];
  const drawn = (document: CanvasDocument) =>
    projectEdgesThroughGroups(document).map(
      ({ source, target, hidden }) => `${source}>${target}${hidden ? ' hidden' : ''}`,
    );
  // An edge between two members of an open group keeps its ends; one that leaves the group starts
  // at the group.
  assert.deepEqual(drawn({ nodes, edges }), ['a>b', 'g>out']);
  const folded = nodes.with(0, group('g', { data: { collapsed: true } }));
  // Folded, both ends of the inner edge fall on the group. It stays in the list, marked as hidden,
  // rather than being dropped.
  assert.deepEqual(drawn({ nodes: folded, edges }), ['g>g hidden', 'g>out']);
});

test('A press goes through the body of a group, not through its header', () => {
  const scene = buildCanvasScene({ nodes: [group('g'), node('a', 100, 200, { parentId: 'g' })], edges: [] });
  assert.equal(scene.hit({ x: 50, y: 20 })?.node.id, 'g');
  // At y 40 the point is below the header, and no member lies there, so the press falls through.
  // The second argument makes the body count too.
  assert.equal(scene.hit({ x: 50, y: 40 }), undefined);
  assert.equal(scene.hit({ x: 50, y: 40 }, true)?.node.id, 'g');
  assert.equal(scene.hit({ x: 150, y: 250 })?.node.id, 'a');
});

test('A scene changed step by step is the scene built anew', () => {
  // Thirty cards to a row, 300 by 200 apart, so cards of 200 by 100 begin without touching.
  const nodes = Array.from({ length: 900 }, (_, index) =>
    node(`n${index}`, (index % 30) * 300, Math.floor(index / 30) * 200),
  );
  // `slice(1)` shifts the index by one, so `nodes[index]` is the card before `each`: e0 runs from
  // n0 to n1.
  const edges = nodes.slice(1).map((each, index) => edge(`e${index}`, nodes[index]!.id, each.id));
  let document: CanvasDocument = { nodes, edges };
  let scene = buildCanvasScene(document);
  // Cards keep the order in which the query gives them, so a difference in order fails the test.
  // Edges are sorted, so theirs does not matter.
  const described = (of: typeof scene) => [
    of.query(EVERYTHING).map((card) => [card.node.id, card.left, card.top]),
    of.edges
      .query(EVERYTHING)
      .map((each) => [each.id, each.sx, each.ty].join())
      .sort(),
  ];
  for (let step = 0; step < 40; step += 1) {
    // Twelve different cards, spread over the grid and changing with each step: step 0 takes n0,
    // n71, n142 and so on up to n781.
    const moving = Array.from({ length: 12 }, (_, index) => `n${(step * 37 + index * 71) % 900}`);
    document = raiseCovered(moveCanvasNodes(document, moving, 13 * step - 200, 7), moving);
    // Each scene is built from the last one, so a mistake in any step is carried on to the
    // comparison at the end.
    scene = buildCanvasScene(document, scene);
  }
  assert.deepEqual(described(scene), described(buildCanvasScene(document)));
  const untouched = scene.edges.byId.get('e899') ?? scene.edges.byId.get('e5');
  const next = buildCanvasScene(moveCanvasNodes(document, ['n400'], 5, 5), scene);
  // Compared by identity: the edge has no end at n400, so the new scene must hand on the same
  // object.
  assert.equal(next.edges.byId.get(untouched!.id), untouched, 'painters see no change in edges that stayed');
});

test('The members of a group are free to move as soon as its lock is taken off', () => {
  const member = node('a', 100, 200, { parentId: 'g' });
  const locked = buildCanvasScene({ nodes: [group('g', { data: { locked: true } }), member], edges: [] });
  // The member is the same object in both documents and just the group differs. A card reused
  // because its own node is unchanged would keep the old lock.
  const free = buildCanvasScene({ ...locked.document, nodes: [group('g'), member] }, locked);
  assert.deepEqual(
    [locked, free].map(({ byId }) => byId.get('a')!.positionLocked),
    [true, false],
  );
});

test('A card put on others lies on top of them, its members in their order', () => {
  const nodes = [
    group('g', { position: { x: 900, y: 0 } }),
    node('a', 900, 0, { parentId: 'g' }),
    node('b', 950, 0, { parentId: 'g' }),
    node('high', 0, 0, { zIndex: 3 }),
    node('far', 0, 900, { zIndex: 9 }),
  ];
  const document: CanvasDocument = { nodes, edges: [] };
  // At x 900 the group is clear of both loose cards, which end at x 200. The same document comes
  // back, so a caller can tell that nothing changed.
  assert.equal(raiseCovered(document, ['g']), document, 'nothing covers it');
  const dropped = raiseCovered(moveCanvasNodes(document, ['g'], -850, 0), ['g']);
  const drawn = buildCanvasScene(dropped).cards.map((card) => card.node.id);
  // Dropped at x 50, the group and its members overlap `high`. The members rise above it in their
  // order while the group itself stays beneath. `far` starts at y 900, below the group's foot at
  // 600, and keeps its place on top.
  assert.deepEqual(drawn, ['g', 'high', 'a', 'b', 'far']);
});

test('The nearest edge is hit; of two equals the one that feeds its target', () => {
  const nodes = [node('a', 0, 0), node('b', 600, 0)];
  // Both edges run between the same ends, from x 200 to 600 at y 50. The losing one is listed
  // first, so a plain first match would fail.
  const edges = [edge('origin', 'a', 'b', { purpose: 'provenance' }), edge('input', 'a', 'b')];
  const { edges: index } = buildCanvasScene({ nodes, edges });
  const hit = (y: number, radius?: number) =>
    hitTestEdge(index, AT_REST, { left: 0, top: 0 }, { x: 400, y }, radius);
  assert.equal(hit(50), 'input');
  // 17 off the line is too far for the radius used by default, but within the 18 asked for next.
  assert.equal(hit(67), undefined);
  assert.equal(hit(67, 18), 'input');
});

test('Edges follow what is dragged, and only those', () => {
  const scene = buildCanvasScene({
    nodes: [node('a', 0, 0), node('b', 600, 0), node('c', 600, 300)],
    edges: [edge('ab', 'a', 'b'), edge('bc', 'b', 'c')],
  });
  const drawn = (frame: DragFrame) => {
    const { still, moving } = splitDraggedEdges(scene, frame);
    return [...still.query(EVERYTHING), ...moving.query(EVERYTHING)];
  };
  const moved = drawn({ ids: new Set(['a']), offset: { x: 10, y: 20 } });
  const byId = new Map(moved.map((each) => [each.id, each]));
  // The end at `a` moves from (200, 50) by (10, 20), while the end at `b` stays at 600.
  assert.deepEqual([byId.get('ab')!.sx, byId.get('ab')!.sy, byId.get('ab')!.tx], [210, 70, 600]);
  assert.equal(byId.get('bc'), scene.edges.byId.get('bc'));
  const rect = { x: 0, y: 0, width: 300, height: 300 };
  const resized = drawn({ resizeId: 'a', resized: rect });
  // Filtering the list, not looking up by id, also shows that the edge is not in both the still
  // and the moving part. Its start is the middle of the new right side: 300, 150.
  assert.deepEqual(
    resized.filter(({ id }) => id === 'ab').map(({ sx, sy }) => [sx, sy]),
    [[300, 150]],
  );
});

test('What a gesture does when the pointer lifts', () => {
  const nodes = [node('a', 0, 0), node('b', 600, 0)];
  const document: CanvasDocument = { nodes, edges: [edge('ab', 'a', 'b')] };
  const scene = buildCanvasScene(document);
  // Runs one gesture and returns its callbacks in the order they came. Fields of `gesture`
  // override the common ones, so a case names just what differs from a moved press on blank canvas
  // at (10, 10).
  const finish = (gesture: object, to: { x: number; y: number }, edgeAt?: string) => {
    const log: string[] = [];
    const callbacks: GestureCallbacks = {
      doc: document,
      onSelectionChange: (ids) => log.push(`select ${ids}`),
      onAddEdge: ({ id }) => log.push(`edge ${id}`),
      onDeleteEdge: () => {},
      onConnectToEmpty: (_id, _port, _x, _y, how) => log.push(how),
      onEditBegin: () => {},
      onEditEnd: () => {},
      onMoveNodes: (ids, dx, dy) => log.push(`move ${ids} ${dx} ${dy}`),
      onNodeRect: (id, { width }) => log.push(`resize ${id} ${width}`),
    };
    const common = {
      ids: [],
      additive: false,
      moved: true,
      start: { x: 10, y: 10 },
      bounds: { left: 0, top: 0 },
      view: AT_REST,
    };
    const whole = { kind: 'blank' as const, ...common, ...gesture };
    finishCanvasGesture(
      whole,
      to,
      callbacks,
      scene,
      () => edgeAt,
      (id) => log.push(`edge selected ${id}`),
    );
    return log;
  };
  // Gesture, end point, expected log and the edge under the pointer, if there is one. Linking a
  // card to itself, or a pair that is already linked, does nothing. The selection box from (700,
  // 200) to (650, 100) just touches the foot of `b` at y 100, and that is enough to select it. An
  // empty 'select ' means that the selection was cleared.
  const cases: [object, { x: number; y: number }, string[], string?][] = [
    [{ kind: 'link', node: 'a' }, { x: 50, y: 50 }, []],
    [{ kind: 'link', node: 'a' }, { x: 300, y: 400 }, ['drop']],
    [{ kind: 'link', node: 'a', moved: false }, { x: 10, y: 10 }, ['click']],
    [{ kind: 'link', node: 'b' }, { x: 50, y: 50 }, ['edge b->a']],
    [{ kind: 'link', node: 'a' }, { x: 650, y: 50 }, []],
    [{ kind: 'node', node: 'a', ids: ['a'] }, { x: 15, y: 8 }, ['move a 5 -2']],
    [{ kind: 'node', node: 'a', moved: false }, { x: 10, y: 10 }, ['select a']],
    [{ kind: 'resize', node: 'a', edge: 'se' }, { x: 60, y: 10 }, ['resize a 250']],
    [{ kind: 'blank', start: { x: 700, y: 200 } }, { x: 650, y: 100 }, ['select b']],
    [{ kind: 'blank', start: { x: 400, y: 400 } }, { x: 500, y: 500 }, []],
    [{ kind: 'blank', moved: false }, { x: 400, y: 50 }, ['edge selected ab'], 'ab'],
    [{ kind: 'blank', moved: false }, { x: 400, y: 400 }, ['edge selected null', 'select ']],
    [
      { kind: 'blank', moved: false, additive: true, ids: ['b'] },
      { x: 20, y: 20 },
      ['edge selected null', 'select b,a'],
    ],
  ];
  for (const [gesture, to, expected, edgeAt] of cases)
    assert.deepEqual(finish(gesture, to, edgeAt), expected);
  const card = scene.byId.get('a')!;
  // Dragged far past the opposite corner, the card stops at 80 by 80. That corner stays at (200,
  // 100), which gives x 120 and y 20.
  assert.deepEqual(resizedRect(card, 'nw', 500, 500), { x: 120, y: 20, width: 80, height: 80 });
  // A picture keeps its shape, whichever side is drawn.
  for (const [handle, dx, dy] of [
    ['e', 200, 0],
    ['s', 0, 100],
    ['se', 200, 20],
  ] as const) {
    // The shape is 2 to 1. For 'se' the width doubles while the height would grow to just 1.2
    // times, and the larger change decides: 400 by 200.
    assert.deepEqual(resizedRect(card, handle, dx, dy, 2), { x: 0, y: 0, width: 400, height: 200 }, handle);
  }
});

test('A card without a name is called after its kind, as its frame does', () => {
  // With empty data, the type is all that the title can come from.
  const scene = buildCanvasScene({ nodes: [node('a', 0, 0, { type: 'video', data: {} })], edges: [] });
  assert.equal(scene.byId.get('a')!.title, '视频片段');
});

test('Cards are mounted where one can work in them, a few in each frame', () => {
  const nodes = [
    node('under', 10, 10, { size: { width: 50, height: 50 } }),
    node('over', 0, 0),
    node('far', 5000, 0),
    group('g'),
  ];
  const scene = buildCanvasScene({ nodes, edges: [] });
  const inputs = {
    scene,
    viewport: AT_REST,
    surface: { width: 800, height: 600 },
    motion: { x: 0, y: 0 },
    moving: false,
    drawsCompact: true,
  };
  // `under` lies wholly beneath `over` and `far` is outside the surface, so neither is wanted.
  assert.deepEqual(computeCardWindow(inputs).wanted, ['g', 'over']);
  assert.deepEqual(computeCardWindow({ ...inputs, moving: true }).wanted, ['g'], 'a moving view mounts none');
  assert.deepEqual(computeCardWindow({ ...inputs, viewport: { x: 0, y: 0, zoom: 0.2 } }).wanted, ['g']);
  const limited = limitCardMounts({
    wanted: ['a', 'b', 'c', 'd'],
    mounted: new Set(['b']),
    visible: new Set(['d']),
    limit: 2,
    frozen: false,
  });
  // b is mounted already and does not count towards the limit of 2. Of the new ones d goes first
  // because it is visible, then a; c has to wait, hence `pending`. The ids keep the order of
  // `wanted`.
  assert.deepEqual(limited, { ids: ['a', 'b', 'd'], pending: true });
});
