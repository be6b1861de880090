/*
 * Checks the rules of the canvas on small documents built in memory, without a browser or a drawn
 * surface. The helpers node, edge and canvas supply plain defaults, and each test overrides just
 * what its rule depends on. Pure functions are compared by their results; connectNodes is observed
 * through callbacks that write a log, so the order of its edits counts too. The layout tests also
 * run tidyNodes on its own result and expect the very same object back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { tidyNodes } from '../../config/canvas-model/edits/tidy-layout.ts';
import { findGroupAtPoint } from '../../config/canvas-model/groups/nodes-at-point.ts';
import { canConnectNodes } from '../../config/canvas-model/links/edge-validity.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { addMenuNodeTypes, normalizeWheelDelta } from './gestures/canvas-interaction.ts';
import { type ConnectionCallbacks, connectNodes } from './gestures/connect-nodes.ts';
import { findConnectionTargetAt, orientPluginConnection } from './gestures/point-queries.ts';
import { buildCanvasCardNodes, nodeDisplayTitle } from './scene/card-entries.ts';

/**
 * Nodes stand at the origin with 100 by 100 unless told otherwise, so they overlap. The tests of
 * what lies under a point rely on that.
 */
const node = (id: string, type: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  size: { width: 100, height: 100 },
  data: {},
  ...more,
});
/**
 * The id is made of both ends, which is why the link from a to b appears as a-b in the log further
 * down.
 */
const edge = (sourceNodeId: string, targetNodeId: string, more: Partial<CanvasEdge> = {}): CanvasEdge => ({
  id: `${sourceNodeId}-${targetNodeId}`,
  sourceNodeId,
  targetNodeId,
  sourcePortId: 'canvas-source',
  targetPortId: 'canvas-target',
  ...more,
});
const canvas = (nodes: CanvasNode[], edges: CanvasEdge[] = []): CanvasDocument => ({ nodes, edges });

test('The wheel pans by lines and pages, and zooms while a command key is held', () => {
  const event = { deltaX: 0, deltaY: 0, deltaMode: 0, ctrlKey: false, metaKey: false, shiftKey: false };
  // Three lines give 54, thus 18 pixels a line. In page mode one step is the 700 passed in as the
  // page size.
  assert.deepEqual(normalizeWheelDelta({ ...event, deltaMode: 1, deltaY: 3 }, 700), { x: 0, y: 54 });
  assert.deepEqual(normalizeWheelDelta({ ...event, deltaMode: 2, deltaY: 1 }, 700), { x: 0, y: 700 });
  // Shift turns a vertical wheel sideways as long as there is no horizontal movement. With a
  // deltaX of 5, both axes stay as they are.
  assert.deepEqual(normalizeWheelDelta({ ...event, shiftKey: true, deltaY: 100 }, 700), { x: 100, y: 0 });
  assert.deepEqual(normalizeWheelDelta({ ...event, shiftKey: true, deltaX: 5, deltaY: 100 }, 700), {
    x: 5,
    y: 100,
  });
  const zoom = normalizeWheelDelta({ ...event, ctrlKey: true, deltaMode: 1, deltaY: 3 }, 700).zoomFactor!;
  // The three lines count as 54 pixels here too, and 54 times 0.002 is 0.108. Scrolling down
  // therefore shrinks the view to about 0.9 of its scale.
  assert.ok(Math.abs(zoom - Math.exp(-0.108)) < 1e-12);
});

test('Input edges join two different nodes once', () => {
  const group = node('g', 'group');
  const nodes = [
    node('a', 'text'),
    node('b', 'image'),
    node('t', 'story_timeline'),
    group,
    node('in', 'text', { parentId: 'g' }),
  ];
  const plain = canvas(nodes);
  // Each row gives the document, source, target and expected answer. Refused are a node linked to
  // itself, the timeline as a target, a group linked to its own member, an unknown id and a second
  // input edge. An edge with the purpose provenance does not count as that first input, so the
  // last row is allowed.
  const cases: [CanvasDocument, string, string, boolean][] = [
    [plain, 'a', 'b', true],
    [plain, 'a', 'a', false],
    [plain, 'a', 't', false],
    [plain, 'g', 'in', false],
    [plain, 'a', 'gone', false],
    [canvas(nodes, [edge('a', 'b')]), 'a', 'b', false],
    [canvas(nodes, [edge('a', 'b', { purpose: 'provenance' })]), 'a', 'b', true],
  ];
  for (const [document, from, to, expected] of cases)
    assert.equal(canConnectNodes(document, from, to), expected);
  assert.deepEqual(addMenuNodeTypes('table'), []);
  assert.ok(addMenuNodeTypes('text').includes('image') && !addMenuNodeTypes('text').includes('group'));
});

test('The innermost group under a point takes what is dropped there', () => {
  const inner = node('inner', 'group', { parentId: 'outer', size: { width: 50, height: 50 } });
  const nodes = [
    node('outer', 'group', { zIndex: 9 }),
    inner,
    node('twin', 'group', { size: { width: 80, height: 80 } }),
  ];
  // The point lies in all three groups. Nesting outweighs the zIndex of 9 that the outer group
  // has.
  assert.equal(findGroupAtPoint(canvas(nodes), { x: 10, y: 10 }), 'inner');
  // Now the point is outside inner, which ends at 50, but within both outer and twin. The higher
  // zIndex decides.
  assert.equal(findGroupAtPoint(canvas(nodes), { x: 70, y: 70 }), 'outer');
  // A collapsed group takes the drop itself, even where a member group lies under the point.
  const folded = { ...nodes[0]!, data: { collapsed: true } };
  assert.equal(findGroupAtPoint(canvas([folded, inner]), { x: 10, y: 10 }), 'outer');
  // Two groups that name each other as parent must not keep the search running for ever. Which of
  // them is found is left open.
  const circle = [node('x', 'group', { parentId: 'y' }), node('y', 'group', { parentId: 'x' })];
  assert.ok(findGroupAtPoint(canvas(circle), { x: 1, y: 1 }));
});

test('A link reaches the topmost node that it may still feed', () => {
  const nodes = [
    node('a', 'text', { position: { x: 500, y: 0 } }),
    node('low', 'text'),
    node('high', 'text', { zIndex: 3 }),
  ];
  assert.equal(findConnectionTargetAt(canvas(nodes), 'a', { x: 5, y: 5 }), 'high');
  // Since high is already fed by a, the search goes on to the node beneath it instead of giving
  // up.
  assert.equal(findConnectionTargetAt(canvas(nodes, [edge('a', 'high')]), 'a', { x: 5, y: 5 }), 'low');
  const plugin = node('p', 'file', { data: { model: 'plugin', pluginId: 'comfyui' } });
  const mixed = canvas([plugin, node('i', 'image')]);
  // The drag went from the plugin to the image, yet the image becomes the source, so it feeds the
  // plugin.
  assert.deepEqual(orientPluginConnection(mixed, 'p', 'i'), { sourceNodeId: 'i', targetNodeId: 'p' });
  assert.equal(nodeDisplayTitle(plugin), 'ComfyUI 工作流');
  assert.equal(
    nodeDisplayTitle({ ...plugin, data: { ...plugin.data, title: 'Harbour' } }),
    'Harbour',
    'whose user has named it',
  );
});

test('Groups are drawn below every card, whatever order they store', () => {
  const nodes = [
    node('g', 'group', { zIndex: 50 }),
    node('a', 'text', { zIndex: -3 }),
    node('b', 'text', { parentId: 'g' }),
  ];
  // By the stored values, 50 for the group and -3 for a card, the group would lie on top. The
  // first entry must come out strictly below the next.
  const [group, low] = buildCanvasCardNodes(canvas(nodes), null);
  assert.ok(group!.zIndex < low!.zIndex);
});

test('Two ComfyUI cards with one fitting pair of ports are joined there, with several the user chooses', () => {
  // Port ids carry side and position, so the first output is comfy-out:0 whatever its kind.
  const comfy = (id: string, inputs: string[], outputs: string[]) => {
    const ports = (kinds: string[], side: string) =>
      kinds.map((kind, index) => ({ id: `comfy-${side}:${index}`, name: kind, kind }));
    return node(id, 'file', {
      data: {
        comfyNativeNode: true,
        comfyNativePorts: { inputs: ports(inputs, 'in'), outputs: ports(outputs, 'out') },
      },
    });
  };
  const run = (doc: CanvasDocument) => {
    const log: string[] = [];
    const callbacks: ConnectionCallbacks = {
      doc,
      onSelectionChange: (ids) => log.push(`select ${ids}`),
      onAddEdge: (added) => log.push(`add ${added.sourcePortId} ${added.targetPortId}`),
      onDeleteEdge: (id) => log.push(`delete ${id}`),
      onConnectToEmpty: () => log.push('empty'),
      onEditBegin: () => log.push('begin'),
      onEditEnd: () => log.push('end'),
    };
    connectNodes(callbacks, 'a', 'b', { x: 0, y: 0 }, true);
    return log;
  };
  // IMAGE fits one of the two inputs, so there is a single pair. The existing link without these
  // ports is deleted before the new one is added, both within one begin and end.
  const joined = canvas([comfy('a', [], ['IMAGE']), comfy('b', ['IMAGE', 'MODEL'], [])], [edge('a', 'b')]);
  assert.deepEqual(run(joined), ['begin', 'delete a-b', 'add comfy-out:0 comfy-in:0', 'end']);
  // Two IMAGE inputs make two possible pairs: no edge is added, and b is selected instead.
  assert.deepEqual(run(canvas([comfy('a', [], ['IMAGE']), comfy('b', ['IMAGE', 'IMAGE'], [])])), [
    'select b',
  ]);
});

test('A layout keeps the reading order, and takes members along with their group', () => {
  const at = (id: string, x: number, y: number, more: Partial<CanvasNode> = {}) =>
    node(id, 'text', { position: { x, y }, size: { width: 100, height: 50 }, ...more });
  const nodes = [
    at('third', 0, 300),
    at('second', 500, 0),
    at('first', 10, 30),
    at('group', 900, 310, { type: 'group' }),
    at('member', 910, 320, { parentId: 'group' }),
  ];
  const ids = nodes.map(({ id }) => id);
  // Small differences in height do not break a row: first at y 30 and second at y 0 are read by x,
  // then third and group at 300 and 310. Each step is 140, a width of 100 plus a gap of 40. The
  // member keeps its offset of 10 by 10 from the group, hence 430 and 10.
  const tidied = tidyNodes(canvas(nodes), ids, 'horizontal');
  const places = Object.fromEntries(tidied.nodes.map(({ id, position: { x, y } }) => [id, [x, y]]));
  assert.deepEqual(places, {
    first: [0, 0],
    second: [140, 0],
    third: [280, 0],
    group: [420, 0],
    member: [430, 10],
  });
  // This compares identity, not content: a layout that changes nothing must return the document it
  // was given.
  assert.equal(tidyNodes(tidied, ids, 'horizontal'), tidied);
});

test('A grid is filled without holes or overlaps, leaves room for the names of groups, and stays when it is asked for again', () => {
  // A fixed seed gives the same sizes and places in each run, so a failure can be repeated.
  let seed = 7;
  const random = () => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return seed / 2 ** 31;
  };
  // Indexes 4, 13, 22 and 31 become groups, 700 to 1200 wide; the other 36 are images of width
  // 350.
  const nodes = Array.from({ length: 40 }, (_, index) =>
    node(`n${index}`, index % 9 === 4 ? 'group' : 'image', {
      position: { x: random() * 3000, y: random() * 3000 },
      size: {
        width: index % 9 === 4 ? 700 + random() * 500 : 350,
        height: Math.round(150 + random() * 500),
      },
    }),
  );
  const ids = nodes.map(({ id }) => id);
  const tidied = tidyNodes(canvas(nodes), ids, 'grid');
  assert.equal(tidyNodes(tidied, ids, 'grid'), tidied);
  const boxes = tidied.nodes.map(({ type, position, size }) => ({ type, ...position, ...size! }));
  for (const one of boxes) {
    const above = boxes.filter(
      (other) => other.y < one.y && other.x < one.x + one.width && other.x + other.width > one.x,
    );
    // The gap runs from the lowest edge among boxes that start higher and share some width. An
    // overlap makes it negative. With nothing above, Math.max of no values is -Infinity, so the
    // gap is infinite and passes.
    const gap = one.y - Math.max(...above.map(({ y, height }) => y + height));
    assert.ok(gap >= (one.type === 'group' ? 112 : 40), `${gap}`);
    // Boxes with the same top must start at least 40 beyond the right edge. A box at the same
    // place would fail as well, since equal x is included.
    const beside = boxes.filter((other) => other !== one && other.y === one.y && other.x >= one.x);
    assert.ok(beside.every(({ x }) => x >= one.x + one.width + 40));
  }
  const pictures = nodes.filter(({ type }) => type === 'image');
  // The ids still name the four groups, which this document does not contain; they must not
  // disturb the layout.
  const wall = tidyNodes(canvas(pictures), ids, 'grid').nodes;
  const columns = [...Map.groupBy(wall, ({ position }) => position.x).values()];
  assert.equal(columns.length, 6);
  for (const column of columns) {
    const down = column.toSorted((one, other) => one.position.y - other.position.y);
    for (const [index, { position }] of down.entries()) {
      // Equality, not a minimum: each image starts exactly 40 below the one before, so a column
      // has no holes.
      if (index > 0)
        assert.equal(position.y, down[index - 1]!.position.y + down[index - 1]!.size!.height + 40);
    }
  }
});

test('A group that begins further down leaves no column beside it empty', () => {
  // The height 0 marks the place of the group, n3, which gets a size of its own below.
  const sizes = [219, 467, 197, 0, 225, 197, 117, 350, 142, 197].map((height) => ({ width: 350, height }));
  // Steps of 1000 down a single column make the reading order the same as the index.
  const nodes = sizes.map((size, index) =>
    size.height > 0
      ? node(`n${index}`, 'image', { position: { x: 0, y: index * 1000 }, size })
      : node(`n${index}`, 'group', {
          position: { x: 0, y: index * 1000 },
          size: { width: 766, height: 700 },
        }),
  );
  const ids = nodes.map(({ id }) => id);
  const tidied = tidyNodes(canvas(nodes), ids, 'grid');
  const left = tidied.nodes.filter(({ position }) => position.x === 0);
  // Images that come after the group, from n4 on, still fill the first column. The ids are listed
  // in the order of the document, not by height.
  assert.deepEqual(
    left.map(({ id }) => id),
    ['n0', 'n4', 'n6', 'n7'],
  );
  assert.equal(tidyNodes(tidied, ids, 'grid'), tidied);
});
