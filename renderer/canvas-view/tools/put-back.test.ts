/*
 * Deletes cards through withPuttingBack over a small editing stand made of a document variable and
 * a set of listeners. One test takes the offer after further edits, the other brings the cards
 * back without it; both read the offer from the page toasts.
 */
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

/** With what its page has, and nothing selected. */
function editingOf(first: CanvasDocument) {
  // Replaced as a whole at each update, so a document fetched earlier keeps its cards; putting
  // back relies on that.
  let document = first;
  const listeners = new Set<() => void>();
  const updateCanvas = (update: (before: CanvasDocument) => CanvasDocument) => {
    document = update(document);
    // Goes over a copy, since a listener may take itself off while it is being told.
    for (const listener of [...listeners]) listener();
    return true;
  };
  const editing = {
    canvasId: 'one',
    getDocument: () => document,
    updateCanvas,
    getSelection: () => [],
    setSelection() {},
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as CanvasEditing;
  return { editing, updateCanvas };
}

test('Deleted cards come back with their links, without the group that is gone since, and beside later edits', () => {
  const { editing } = editingOf({
    nodes: [node('g', { type: 'group' }), node('a', { parentId: 'g' }), node('b'), node('c')],
    edges: [
      { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b', ...PORTS },
      { id: 'ac', sourceNodeId: 'a', targetNodeId: 'c', ...PORTS },
    ],
  });
  // The plain edits are kept beside the wrapped ones: deletions made through them raise no offer,
  // so the first offer stays in place.
  const edits = createCanvasEdits(editing, () => false);
  withPuttingBack(editing, edits).deleteNodes(['a']);
  const offer = pageToasts.list().at(-1)!;
  edits.moveNodes(['b'], 500, 0);
  // Takes away the parent of "a" and the far end of the link "ac". What comes back is therefore
  // "a" without a parent, and "ab" alone of its two links.
  edits.deleteNodes(['g', 'c']);
  offer.action!.run();
  const document = editing.getDocument();
  assert.deepEqual(document.nodes.map(({ id, parentId }) => [id, parentId]).sort(), [
    ['a', undefined],
    ['b', undefined],
  ]);
  assert.deepEqual(
    document.edges.map(({ id }) => id),
    ['ab'],
  );
  // The move made after the deletion holds, because putting back adds what is missing and does not
  // restore the old document.
  assert.equal(document.nodes.find(({ id }) => id === 'b')!.position.x, 500);
  assert.ok(!pageToasts.list().some(({ key }) => key === offer.key));
});

test('Once a step back has brought the cards, nothing offers to put them back any more', () => {
  const first: CanvasDocument = { nodes: [node('a'), node('b')], edges: [] };
  const { editing, updateCanvas } = editingOf(first);
  const edits = createCanvasEdits(editing, () => false);
  withPuttingBack(editing, edits).deleteNodes(['a', 'b']);
  const { key } = pageToasts.list().at(-1)!;
  const isOffered = () => pageToasts.list().some((toast) => toast.key === key);
  // One of the two is back, which is not enough to withdraw the offer.
  updateCanvas((document) => ({ ...document, nodes: [node('a')] }));
  assert.ok(isOffered());
  // Stands for a step back: the earlier document returns whole, past the offer's own action.
  updateCanvas(() => first);
  assert.ok(!isOffered());
});
