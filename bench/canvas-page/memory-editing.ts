// A canvas that lives in the page's memory, with its history: what the view needs, without a store behind it.

import { groupBoundsForChildren } from '../../config/canvas-model/geometry/node-geometry.ts';
import { planGroupMerge } from '../../config/canvas-model/groups/group-selection.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { newNodeGeometry } from '../../renderer/canvas-engine/edits/node-factory.ts';
import type { CanvasEditIntent, CanvasEditing } from '../../renderer/model/canvas-editing.ts';

export interface MemoryEditing extends CanvasEditing {
  /** The named edits so far. */
  readonly intents: readonly CanvasEditIntent[];
  steps(): number;
}

export function createMemoryEditing(first: CanvasDocument, projectId = 'bench'): MemoryEditing {
  let document = first;
  let selection: readonly string[] = [];
  let gesture: CanvasDocument | null = null;
  const past: CanvasDocument[] = [];
  const future: CanvasDocument[] = [];
  const intents: CanvasEditIntent[] = [];
  const listeners = new Set<() => void>();
  const publish = () => {
    for (const listener of [...listeners]) listener();
  };
  const travel = (from: CanvasDocument[], to: CanvasDocument[]) => async () => {
    const next = from.pop();
    if (!next) return false;
    to.push(document);
    document = { ...next, viewport: document.viewport };
    selection = selection.filter((id) => document.nodes.some((node) => node.id === id));
    publish();
    return true;
  };

  const editing: MemoryEditing = {
    projectId,
    canvasId: first.canonicalCanvasId ?? 'canvas',
    intents,
    steps: () => past.length,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    getDocument: () => document,
    updateCanvas(updater, intent) {
      const next = updater(document);
      if (next === document) return false;
      if (!gesture) past.push(document);
      future.length = 0;
      document = next;
      intents.push(intent);
      publish();
      return true;
    },
    beginGesture() {
      gesture = document;
    },
    endGesture() {
      if (gesture && gesture !== document) past.push(gesture);
      gesture = null;
    },
    undo: travel(past, future),
    redo: travel(future, past),
    getSelection: () => selection,
    setSelection(ids) {
      if (ids.length === selection.length && ids.every((id, index) => id === selection[index])) return;
      selection = [...ids];
      publish();
    },
    groupSelectedNodes() {
      const { incoming } = planGroupMerge(document.nodes, selection);
      if (incoming.length < 2) return;
      const group = { ...newNodeGeometry('group'), ...groupBoundsForChildren(incoming) };
      const members = new Set(incoming.map(({ id }) => id));
      const nodes = document.nodes.map((node) =>
        members.has(node.id) ? { ...node, parentId: group.id } : node,
      );
      editing.updateCanvas((before) => ({ ...before, nodes: [group, ...nodes] }), {
        action: 'canvas.nodes.group',
        summary: '画布节点分组',
      });
      editing.setSelection([group.id]);
    },
    setViewport(viewport) {
      document = { ...document, viewport };
      publish();
    },
  };
  return editing;
}
