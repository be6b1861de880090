/*
 * Checks how canvas nodes get their size and place: the automatic size by content, stored media
 * measurements, manual and automatic resizes, groups fitted around members, and free spots for new
 * nodes. The small builders below make nodes of 350x200 at the origin and documents without edges,
 * so each case states only what differs. Several cases compare by identity, because an edit that
 * changes nothing has to hand back the very same document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeNodeInViewport } from '../../../renderer/canvas-engine/edits/add-node.ts';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { autoNodeSize } from '../kinds/auto-node-size.ts';
import { mediaDimensionsPatch } from '../kinds/media-size.ts';
import { fitGroupsToChildren, resizeCanvasNode } from './node-geometry.ts';
import { placeNodeNear } from './node-placement.ts';

const node = (id: string, type: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  size: { width: 350, height: 200 },
  data: {},
  ...more,
});
const canvas = (...nodes: CanvasNode[]): CanvasDocument => ({ nodes, edges: [] });
/**
 * Writes the size as text, so that a failing case reads at a glance. The case must have an
 * automatic size: on undefined the destructuring throws.
 */
const sized = (type: string, data: Record<string, unknown>, options = {}) => {
  const { width, height } = autoNodeSize(node('a', type, { data }), options)!;
  return `${width}x${height}`;
};

test('A node is as large as its content asks', () => {
  const cases: [string, Record<string, unknown>, object, string][] = [
    ['text', { status: 'generating' }, {}, '350x260'],
    ['text', { text: 'a' }, { contentHeight: 1000 }, '350x720'],
    ['text', { text: 'a' }, { contentHeight: 10 }, '350x140'],
    ['table', { columns: Array(10).fill('c'), rows: Array(30).fill([]) }, {}, '900x640'],
    ['table', {}, {}, '350x160'],
    ['output', { assetId: 'asset:1', mediaDimensions: { width: 1920, height: 1080 } }, {}, '350x371'],
    ['video', { status: 'ready', aspectRatio: '9:16' }, {}, '350x622'],
    ['file', { pluginId: 'comfyui' }, {}, '711x400'],
    ['file', { name: 'page.HTML' }, {}, '640x480'],
    ['lora', {}, {}, '350x120'],
  ];
  // The two text cases with a measured height show both limits: 1000 comes down to 720, and 10
  // goes up to 140. The 9:16 video keeps the width of 350 and gets 350 * 16 / 9, rounded to 622.
  for (const [type, data, options, expected] of cases) assert.equal(sized(type, data, options), expected);
  assert.equal(
    autoNodeSize(node('a', 'text', { sizeModesByMode: { workflow: 'manual' } }), { mode: 'workflow' }),
    undefined,
  );
});

test('Measurements are stored once, with the slot they belong to', () => {
  const image = node('a', 'image', {
    data: { slots: [{ id: 's1', assetId: 'asset:1' }], currentSlotIndex: 0 },
  });
  // The width of 99.6 is stored as 100, so measuring 100 afterwards finds nothing new and gives no
  // patch.
  const patch = mediaDimensionsPatch(image, 99.6, 50)!;
  assert.deepEqual(patch.mediaDimensions, { width: 100, height: 50, assetId: 'asset:1', slotId: 's1' });
  assert.equal(mediaDimensionsPatch({ ...image, data: { ...image.data, ...patch } }, 100, 50), undefined);
  assert.equal(mediaDimensionsPatch(image, 0, 50), undefined);
});

test('A resize keeps to the least side, to locks and to what the user chose', () => {
  // Each rect starts as 100x100 at the origin, and a case overrides only the sides it is about.
  const resize = (from: CanvasNode, rect: object, mode?: 'auto', document = canvas(from)) =>
    resizeCanvasNode(document, from.id, { x: 0, y: 0, width: 100, height: 100, ...rect }, mode);
  const plain = node('a', 'text');
  const refused: [CanvasNode, object, ('auto' | undefined)?, Partial<CanvasDocument>?][] = [
    [plain, { width: 23 }],
    [plain, { x: Number.NaN }],
    [plain, {}, undefined, { canvasLocked: true }],
    [node('a', 'text', { data: { locked: true } }), {}],
    [node('a', 'text', { sizeModesByMode: { freeform: 'manual' } }), {}, 'auto'],
  ];
  for (const [from, rect, mode, more] of refused) {
    const document = { ...canvas(from), ...more };
    // The strict assert compares by reference here, so an equal copy of the document would fail.
    assert.equal(resize(from, rect, mode, document), document);
  }
  // Exactly 24 is still allowed; the refused case above is one below it.
  assert.deepEqual(resize(plain, { width: 24, height: 24 }).nodes[0]!.size, { width: 24, height: 24 });

  // The canvas is in freeform mode, where this node is automatic. The automatic size would spread
  // to workflow as well, but the manual choice there protects its 9x9.
  const elsewhere = node('a', 'text', {
    sizeModesByMode: { workflow: 'manual' },
    sizesByMode: { workflow: { width: 9, height: 9 } },
  });
  assert.deepEqual(resize(elsewhere, {}, 'auto').nodes[0]!.sizesByMode?.workflow, { width: 9, height: 9 });

  // Resizing a collapsed group changes only its folded box; the open size has to survive for when
  // it unfolds.
  const folded = node('g', 'group', { data: { collapsed: true } });
  const [group] = resize(folded, {}).nodes;
  assert.deepEqual(group!.meta?.collapsedSize, { width: 100, height: 100 });
  assert.deepEqual(group!.size, folded.size);
});

// The outer group stands before the inner one in the list, so fitting in document order would
// measure the inner group too early. The inner frame lands at (76, 52) with 398x272, and padding
// that once more gives (52, 4) with 446x344. The group without members keeps its position and
// takes the size for empty groups.
test('Groups fit their members, the inner ones first, and stay the same document when nothing moved', () => {
  const document = canvas(
    node('outer', 'group'),
    node('inner', 'group', { parentId: 'outer' }),
    node('a', 'text', { parentId: 'inner', position: { x: 100, y: 100 } }),
    node('empty', 'group', { position: { x: 5, y: 5 }, size: { width: 10, height: 10 } }),
  );
  const fitted = fitGroupsToChildren(document);
  const [outer, inner, , empty] = fitted.nodes;
  assert.deepEqual(
    [inner!.position, inner!.size],
    [
      { x: 76, y: 52 },
      { width: 398, height: 272 },
    ],
  );
  assert.deepEqual(
    [outer!.position, outer!.size],
    [
      { x: 52, y: 4 },
      { width: 446, height: 344 },
    ],
  );
  assert.deepEqual(
    [empty!.position, empty!.size],
    [
      { x: 5, y: 5 },
      { width: 350, height: 200 },
    ],
  );
  assert.equal(fitGroupsToChildren(fitted), fitted);
});

test('A new node finds a free place in view, and one beside all nodes when there is none', () => {
  const size = { width: 350, height: 200 };
  // The view is smaller than the node, which leaves no room to shift, so both coordinates are held
  // at the start of the bounds.
  assert.deepEqual(
    placeNodeNear(canvas(), { x: -50, y: 10 }, size, { x: 0, y: 0, width: 100, height: 100 }),
    { x: 0, y: 0 },
  );
  // At zoom 2 the middle of the screen, (500, 400), is the canvas point (350, 250). Taking off
  // half the node gives (175, 150).
  assert.deepEqual(
    placeNodeInViewport(canvas(), size, { x: -200, y: -100, zoom: 2 }, { width: 1000, height: 800 }),
    {
      x: 175,
      y: 150,
    },
  );
  // One node covers the whole view, so every candidate in it is taken and the search ends beside
  // all nodes.
  const full = canvas(node('a', 'text', { size: { width: 2000, height: 2000 } }));
  const beside = placeNodeNear(full, { x: 0, y: 0 }, size, { x: 0, y: 0, width: 800, height: 600 });
  assert.ok(beside.x >= 2000 || beside.y >= 2000);
});
