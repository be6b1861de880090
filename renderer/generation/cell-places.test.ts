/*
 * Arranges four cells that all lie at x 900 beside a source 350 wide, checks the grid they form,
 * and then that a lone cell gets no place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { cellPlaces } from './cell-places.ts';

test('the cells of a cut picture lie beside it as they lay in it', () => {
  const node = (id: string, x: number, gridSplit?: object) => ({
    id,
    type: 'image',
    position: { x, y: 0 },
    size: { width: 350, height: 350 },
    data: gridSplit ? { provenance: { gridSplit } } : {},
  });
  const nodes = [node('source', 0)];
  for (const [index, id] of ['a', 'b', 'c', 'd'].entries()) {
    // Indexes 0 to 3 become row and column 1/1, 1/2, 2/1 and 2/2.
    nodes.push(node(id, 900, { row: 1 + Math.floor(index / 2), column: 1 + (index % 2) }));
  }
  const document = { version: 1, title: '', nodes, edges: [] } as unknown as CanvasDocument;
  const places = cellPlaces(document, 'source', ['a', 'b', 'c', 'd']);
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => places.get(id)!);
  // 374 is the cell width of 350 plus the gap of 24.
  assert.deepEqual([a!.y, b!.x - a!.x, c!.x], [0, 374, a!.x]);
  assert.deepEqual([d!.x, d!.y], [b!.x, c!.y]);
  assert.ok(a!.x >= 350 && c!.y >= 350);
  assert.equal(cellPlaces(document, 'source', ['a']).size, 0);
});
