/*
 * Splits a node with several results and checks the outcome as a whole: which results leave, where
 * they land, what the source keeps, and that the document still validates. The choice of places is
 * also tested by itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateCanvasDocument } from '../../../config/canvas-model/validity/canvas-validation.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { slotsToSplit, splitSlots } from './split-slots.ts';

const slot = (id: string, status = 'ready') => ({
  id,
  status,
  round: 1,
  assetId: `asset:${id}`,
  url: `file:///media/${id}`,
});
/**
 * The second slot is the shown one, so the first test passes 'b' there to agree with the node's
 * asset.
 */
const image = (...slots: object[]) => ({
  id: 'i',
  type: 'image',
  position: { x: 0, y: 0 },
  size: { width: 300, height: 200 },
  assetId: 'asset:b',
  data: {
    title: 'Harbour',
    status: 'ready',
    assetId: 'asset:b',
    slots,
    currentSlotIndex: 1,
    editorTool: 'crop',
  },
});

test('the other results become nodes beside theirs, and the shown one stays', () => {
  // The workflow place is there to prove that copies don't inherit it.
  const positionsByMode = { freeform: { x: 0, y: 0 }, workflow: { x: 9, y: 9 } };
  const nodes = [{ ...image(slot('a'), slot('b'), slot('c', 'error'), slot('d')), positionsByMode }];
  const before = { version: 1, title: '', nodes, edges: [] } as unknown as CanvasDocument;
  const after = splitSlots(before, 'i', 'all');
  const [source, ...split] = after.nodes;
  // Taking 'a' from place 0 moves the shown 'b' from 1 to 0. The failed 'c' isn't split off.
  assert.deepEqual([source!.data.assetId, source!.data.currentSlotIndex], ['asset:b', 0]);
  assert.deepEqual(
    split.map(({ assetId, data, meta }) => [assetId, data.title, data.editorTool, meta?.cloneOf]),
    [
      ['asset:a', 'Harbour · 第 1 轮', undefined, 'i'],
      ['asset:d', 'Harbour · 第 1 轮', undefined, 'i'],
    ],
  );
  // The source is 300 wide and 200 high: the first copy clears its right edge, and the second
  // starts at least one height below the first.
  assert.ok(split[0]!.position.x >= 300 && split[1]!.position.y >= split[0]!.position.y + 200);
  assert.ok(!split[0]!.positionsByMode?.workflow, 'they would lie over each other');
  assert.deepEqual(validateCanvasDocument(after).errors, []);
});

test('a single result, an unfinished one and the shown one are not split off', () => {
  assert.deepEqual(slotsToSplit(image(slot('a')), 'all'), []);
  const two = image(slot('a', 'error'), slot('b'));
  // Place 0 failed and place 1 is the shown one, which can't be taken by its number, only as
  // 'primary'.
  assert.deepEqual([slotsToSplit(two, 0), slotsToSplit(two, 1), slotsToSplit(two, 'primary')], [[], [], [1]]);
});
