import assert from 'node:assert/strict';
import { test } from 'node:test';
import { groupSelection } from '../../../config/canvas-model/groups/groups.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { createCanvasEdits } from './canvas-edits.ts';

test('a group stands around its members in either mode of the canvas', () => {
  const node = (id: string, x: number): CanvasNode => ({
    ...{ id, type: 'clip', position: { x, y: 0 }, size: { width: 100, height: 100 }, data: {} },
    positionsByMode: { freeform: { x, y: 0 }, workflow: { x: x + 3000, y: 900 } },
  });
  let document: CanvasDocument = { nodes: [node('a', 0), node('b', 200)], edges: [] };
  document = groupSelection(document, ['a', 'b'], 'group');
  const editing = {
    updateCanvas(update: (before: CanvasDocument) => CanvasDocument) {
      document = update(document);
      return true;
    },
  } as unknown as CanvasEditing;
  const edits = createCanvasEdits(editing, () => false);
  const placeOfGroup = () => document.nodes.find(({ id }) => id === 'group')!.position;
  edits.toggleMode();
  assert.deepEqual(placeOfGroup(), { x: 2976, y: 852 });
  edits.toggleMode();
  assert.deepEqual(placeOfGroup(), { x: -24, y: -48 });
});
