import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { copyShift } from './node-placement.ts';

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

  assert.deepEqual(shiftIn([a], [a]), { x: 140, y: 40 });
  // The second of two neighbours is never under the copy of the first.
  assert.deepEqual(shiftIn([a, { ...b, position: { x: 140, y: 0 } }], [a]), { x: 140, y: 82 });
  assert.deepEqual(shiftIn([a, b], [a, b]), { x: 440, y: 40 });
  // In a group, its other members are in the way, and what lies outside isn't.
  const member = node('m', 0, 0, 'g');
  const group = { ...node('g', -20, -20), type: 'group', size: { width: 400, height: 200 } };
  assert.deepEqual(shiftIn([group, member, node('out', 140, 40)], [member]), { x: 140, y: 40 });
});
