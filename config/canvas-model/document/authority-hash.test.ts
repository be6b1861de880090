/*
 * Starts four digests without waiting in between, because `storedCanvasHash` joins its bytes in
 * one buffer that the next call reuses. Each must still equal what `computeCanvasAuthorityHash`
 * gives for that canvas alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { computeCanvasAuthorityHash, storedCanvasHash } from './authority-hash.ts';

const canvasOf = (count: number, letter: string): CanvasDocument => ({
  version: 10,
  title: letter,
  nodes: Array.from({ length: count }, (_, index) => ({
    id: `${letter}-${index}`,
    type: 'text',
    position: { x: index, y: 0 },
    size: { width: 320, height: 240 },
    data: { text: letter.repeat(500) },
  })),
  edges: [],
});

test('canvases whose digests are made at once keep to their own content, the long ones and the short', async () => {
  // 2000 nodes make 31 full rows of 64 and one of 16, 65 make a second row of one, and 0 an empty
  // list.
  const documents = [canvasOf(2000, 'a'), canvasOf(0, 'b'), canvasOf(2000, 'é'), canvasOf(65, 'd')];
  const made = await Promise.all(documents.map((document) => storedCanvasHash('p', document)));
  const expected = await Promise.all(documents.map((document) => computeCanvasAuthorityHash(document, 'p')));
  assert.deepEqual(made, expected);
});
