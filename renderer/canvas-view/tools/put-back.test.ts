import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { createCanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import { withPuttingBack } from './put-back.ts';

const node = (id: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type: 'image',
  position: { x: 0, y: 0 },
  size: { width: 100, height: 100 },
  data: {},
  ...more,
});
const PORTS = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };

test('Deleted cards come back with their links, without the group that is gone since, and beside later edits', () => {
  let document: CanvasDocument = {
    nodes: [node('g', { type: 'group' }), node('a', { parentId: 'g' }), node('b'), node('c')],
    edges: [
      { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b', ...PORTS },
      { id: 'ac', sourceNodeId: 'a', targetNodeId: 'c', ...PORTS },
    ],
  };
  const editing = {
    canvasId: 'one',
    getDocument: () => document,
    updateCanvas(update: (before: CanvasDocument) => CanvasDocument) {
      document = update(document);
      return true;
    },
    getSelection: () => [],
    setSelection() {},
  } as unknown as CanvasEditing;
  const edits = createCanvasEdits(editing, () => false);
  withPuttingBack(editing, edits).deleteNodes(['a']);
  const offer = pageToasts.list().at(-1)!;
  edits.moveNodes(['b'], 500, 0);
  edits.deleteNodes(['g', 'c']);
  offer.action!.run();
  assert.deepEqual(document.nodes.map(({ id, parentId }) => [id, parentId]).sort(), [
    ['a', undefined],
    ['b', undefined],
  ]);
  assert.deepEqual(
    document.edges.map(({ id }) => id),
    ['ab'],
  );
  assert.equal(document.nodes.find(({ id }) => id === 'b')!.position.x, 500);
  assert.ok(!pageToasts.list().some(({ key }) => key === offer.key));
});
