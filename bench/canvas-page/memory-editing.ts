// A canvas that lives in the page's memory, with its history: what the view needs, without a store behind it.

import { groupSelection } from '../../config/canvas-model/groups/groups.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import type { CanvasEditIntent, CanvasEditing } from '../../renderer/model/canvas-editing.ts';

export interface MemoryEditing extends CanvasEditing {
  /** The named edits so far. */
  readonly intents: readonly CanvasEditIntent[];
  /**
   * How many edits can be undone now: it falls with each undo and rises again with each redo.
   */
  steps(): number;
}

/**
 * All state lives in this closure and is replaced, not changed in place. The history keeps
 * references to earlier documents, so an updater that altered its argument would alter the past as
 * well.
 */
export function createMemoryEditing(first: CanvasDocument, projectId = 'bench'): MemoryEditing {
  let document = first;
  let selection: readonly string[] = [];
  let gesture: CanvasDocument | null = null;
  const past: CanvasDocument[] = [];
  const future: CanvasDocument[] = [];
  const intents: CanvasEditIntent[] = [];
  const listeners = new Set<() => void>();
  const publish = () => {
    // Goes through a copy, so a listener may subscribe or unsubscribe during the round without
    // changing who is told.
    for (const listener of [...listeners]) listener();
  };
  // Undo and redo are the same step in opposite directions. With A and B in the past and C shown,
  // undo shows B, leaves A in the past and puts C in the future. An empty stack gives false and
  // tells nobody.
  const travel = (from: CanvasDocument[], to: CanvasDocument[]) => async () => {
    const next = from.pop();
    if (!next) return false;
    to.push(document);
    // The viewport stays as it is, so undoing an edit doesn't move the view.
    document = { ...next, viewport: document.viewport };
    // Ids of nodes that this document does not have are dropped, so the selection never names a
    // missing node.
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
      // Returning the same document means that nothing changed: no step, no intent, no notice, and
      // what can be redone is kept.
      if (next === document) return false;
      // During a gesture the single changes are left out of the history; `endGesture` adds the
      // document from its start, so a whole drag is undone at once.
      if (!gesture) past.push(document);
      // A new edit ends what could be redone. The array is emptied in place because `undo` and
      // `redo` hold on to this very array.
      future.length = 0;
      document = next;
      intents.push(intent);
      publish();
      return true;
    },
    storing: (work) => work(),
    beginGesture() {
      gesture = document;
    },
    endGesture() {
      // A gesture that changed nothing leaves no step behind.
      if (gesture && gesture !== document) past.push(gesture);
      gesture = null;
    },
    undo: travel(past, future),
    redo: travel(future, past),
    getSelection: () => selection,
    setSelection(ids) {
      // The same ids in the same order count as no change, so listeners aren't called for nothing.
      // The same ids in another order are a new selection.
      if (ids.length === selection.length && ids.every((id, index) => id === selection[index])) return;
      selection = [...ids];
      publish();
    },
    groupSelectedNodes() {
      const groupId = randomUUID();
      const intent = { action: 'canvas.nodes.group', summary: '画布节点分组' };
      const isGrouped = editing.updateCanvas((before) => groupSelection(before, selection, groupId), intent);
      // The group is selected only if the document has changed; otherwise the selection stays as
      // it was.
      if (isGrouped) editing.setSelection([groupId]);
    },
    // Moving the view tells the listeners but adds no step and no intent, and what can be redone
    // remains.
    setViewport(viewport) {
      document = { ...document, viewport };
      publish();
    },
  };
  return editing;
}
