/*
 * Checks where copies and derived nodes go on a canvas that is already occupied. Copies share one
 * shift, searched from a spot beside their common box; a derived node joins its source's group
 * only where the grown frame covers no outsider. The expected places follow from the gaps: 40
 * beside the source and 32 to neighbours.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { copyShift, placeInGroupOf } from './node-placement.ts';

const node = (id: string, x: number, y: number, parentId?: string): CanvasNode => ({
  id,
  type: 'text',
  position: { x, y },
  size: { width: 100, height: 50 },
  ...(parentId && { parentId }),
  data: {},
});

test('Copies go beside their sources as one, past what stands there', () => {
  const [a, b] = [node('a', 0, 0), node('b', 300, 0)];
  const shiftIn = (nodes: CanvasNode[], copied: CanvasNode[]) =>
    copyShift({ version: 1, title: '', nodes, edges: [] }, copied);

  // The shift across is the width of 100 plus 40. In the next case a neighbour ends at y 50, and
  // the gap of 32 moves the copy down to 82.
  assert.deepEqual(shiftIn([a], [a]), { x: 140, y: 40 });
  // The second of two neighbours is never under the copy of the first.
  assert.deepEqual(shiftIn([a, { ...b, position: { x: 140, y: 0 } }], [a]), { x: 140, y: 82 });
  // Both nodes count as one box, 400 wide, so they move by 440 together.
  assert.deepEqual(shiftIn([a, b], [a, b]), { x: 440, y: 40 });
  // In a group, its other members are in the way, and what lies outside isn't.
  const member = node('m', 0, 0, 'g');
  const group = { ...node('g', -20, -20), type: 'group', size: { width: 400, height: 200 } };
  assert.deepEqual(shiftIn([group, member, node('out', 140, 40)], [member]), { x: 140, y: 40 });
});

test('What is made from a member joins its group, as long as the frame covers nothing else', () => {
  const at = (id: string, x: number, y: number, more: Partial<CanvasNode> = {}): CanvasNode => ({
    id,
    type: 'image',
    position: { x, y },
    size: { width: 100, height: 100 },
    data: {},
    ...more,
  });
  // This is exactly the frame around both members: 240 + 48 wide and 100 + 72 high.
  const group = at('g', -24, -48, { type: 'group', size: { width: 288, height: 172 } });
  const members = [at('a', 0, 0, { parentId: 'g' }), at('b', 140, 0, { parentId: 'g' })];
  const size = { width: 100, height: 100 };
  const made = (...others: CanvasNode[]) =>
    placeInGroupOf(
      { version: 1, title: '', nodes: [group, ...members, ...others], edges: [] },
      members[0]!,
      size,
    );
  // The wanted spot at (140, 0) is taken by b, so the result goes below it, at 100 + 32.
  assert.deepEqual(made(), { position: { x: 140, y: 132 }, parentId: 'g' });
  // A frame reaching down would now cover the outsider, so the place right of b is used: 240 + 32.
  assert.deepEqual(made(at('below', 0, 140)), { position: { x: 272, y: 0 }, parentId: 'g' });
  assert.equal(
    made(at('below', 0, 140), at('right', 300, 0), at('left', -200, 0), at('above', 0, -200)),
    undefined,
  );
  assert.equal(
    placeInGroupOf({ version: 1, title: '', nodes: [members[0]!], edges: [] }, members[0]!, size),
    undefined,
  );
});
