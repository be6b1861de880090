// The edits of the canvas view, each named for the project's history.

import { nodesById, withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import {
  applyEdgeChanges,
  applyNodeChanges,
  moveCanvasNodes,
} from '../../../config/canvas-model/edits/change-lists.ts';
import { withoutParent } from '../../../config/canvas-model/edits/loose-ends.ts';
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import { nodeInteractionPolicy } from '../../../config/canvas-model/edits/node-interaction-policy.ts';
import { replaceNode } from '../../../config/canvas-model/edits/replace-node.ts';
import type { TidyLayoutStrategy } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { tidyNodes } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { switchCanvasMode } from '../../../config/canvas-model/geometry/canvas-mode.ts';
import {
  canvasModeOf,
  fitGroupsToChildren,
  nodePosition,
  resizeCanvasNode,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import { ungroupCanvas } from '../../../config/canvas-model/groups/groups.ts';
import { findGroupAtPoint } from '../../../config/canvas-model/groups/nodes-at-point.ts';
import { rewireGroupEdges } from '../../../config/canvas-model/groups/rewired-edges.ts';
import type {
  Box,
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
  Size,
  SizeMode,
} from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditIntent, CanvasEditing } from '../../model/canvas-editing.ts';
import { raiseCovered } from './raise-covered.ts';

/**
 * Each edit answers false on a locked canvas, and otherwise what updateCanvas answers. Callers can
 * use that to tell whether the edit was taken.
 */
export interface CanvasEdits {
  addNodes(nodes: readonly CanvasNode[], edges?: readonly CanvasEdge[], select?: readonly string[]): boolean;
  deleteNodes(ids: readonly string[]): boolean;
  /** The other node, which is on the canvas already, takes its place. */
  replaceNode(id: string, byId: string): boolean;
  /** With the point where the pointer let go of them, nodes join or leave the group there. */
  moveNodes(ids: readonly string[], dx: number, dy: number, droppedAt?: Point): boolean;
  resizeNode(id: string, rect: Box): boolean;
  sizeNode(id: string, size: Size, sizeMode?: SizeMode): boolean;
  updateNodeData(id: string, patch: Record<string, unknown>): boolean;
  addEdge(edge: CanvasEdge): boolean;
  deleteEdge(id: string): boolean;
  ungroup(id: string): boolean;
  tidy(ids: readonly string[], strategy: TidyLayoutStrategy): boolean;
  toggleMode(): boolean;
  /** One write and one undo step for all edits inside; brackets may lie in each other. */
  begin(): void;
  end(): void;
}

export function createCanvasEdits(editing: CanvasEditing, isLocked: () => boolean): CanvasEdits {
  // How many begin calls are still open. Both bracket methods share it, so only the outermost pair
  // reaches the gesture of `editing`.
  let depth = 0;
  /** The automatic size last given for each version of a node's data: an undone one is not applied again. */
  const sized = new WeakMap<object, string>();

  // The lock is asked anew at each edit and before the updater runs, so a locked canvas is neither
  // read nor written here. Updaters hand back the very document they were given when there is
  // nothing to change.
  const edit = (intent: CanvasEditIntent, updater: (document: CanvasDocument) => CanvasDocument): boolean =>
    !isLocked() && editing.updateCanvas(updater, intent);

  return Object.freeze<CanvasEdits>({
    // Without `select`, all the added nodes become the selection; an explicit empty list clears it
    // instead.
    addNodes(nodes, edges = [], select = nodes.map(({ id }) => id)) {
      const nodeIds = nodes.map(({ id }) => id);
      const done = edit(
        { action: 'canvas.node.add', summary: '添加画布节点', payload: { nodeIds } },
        (document) => {
          const added = applyNodeChanges(
            document,
            nodes.map((item) => ({ type: 'add', item })),
          );
          // When no node went in, the edges are not tried either, and the same object goes back as
          // the sign of no change.
          if (added === document) return document;
          // Edges are tried on the document that already holds the new nodes, so that they may end
          // at them. Groups are fitted last, over the final nodes.
          return fitGroupsToChildren(raiseCovered(withEdges(added, edges), nodeIds));
        },
      );
      // The selection is set after the write, so that it doesn't name nodes that the canvas has
      // not yet taken, and it stays as it was when the edit is refused.
      if (done) editing.setSelection(select);
      return done;
    },
    deleteNodes(ids) {
      // An empty list ends here, before any write, and leaves the selection alone.
      if (ids.length === 0) return false;
      const nodeIds = [...ids];
      const intent = { action: 'canvas.nodes.delete', summary: '删除画布节点', payload: { nodeIds } };
      const done = edit(intent, (document) => {
        const nodes = nodesById(document);
        // Ids that are not on the canvas drop out, and so do nodes for which the policy, asked
        // with the node and its parent, answers anything truthy. The payload still names all ids
        // that were asked for.
        const free = ids.filter((id) => {
          const node = nodes.get(id);
          return node && !nodeInteractionPolicy(node, nodes.get(node.parentId ?? ''));
        });
        const changes = free.map((id) => ({ type: 'remove' as const, id }));
        return fitGroupsToChildren(applyNodeChanges(document, changes));
      });
      if (done) editing.setSelection([]);
      return done;
    },
    replaceNode(id, byId) {
      const payload = { nodeIds: [id, byId] };
      const intent = { action: 'canvas.node.replace', summary: '替换画布节点', payload };
      const done = edit(intent, (document) => fitGroupsToChildren(replaceNode(document, id, byId)));
      // Only the replaced id is swapped; the rest of the selection keeps its order.
      if (done) editing.setSelection(editing.getSelection().map((each) => (each === id ? byId : each)));
      return done;
    },
    moveNodes(ids, dx, dy, droppedAt) {
      const intent = { action: 'canvas.nodes.move', summary: '移动画布节点', payload: { nodeIds: [...ids] } };
      return edit(intent, (document) => {
        const moved = moveCanvasNodes(document, ids, dx, dy);
        // A move that changes nothing ends before the regrouping, so a drop without a real move
        // leaves each node in its group.
        if (moved === document) return document;
        // Without a drop point the nodes keep their parents. With one, parents are settled first,
        // then covered nodes are raised, and the fit comes last because it has to see the new
        // members.
        return fitGroupsToChildren(droppedAt ? raiseCovered(regroup(moved, ids, droppedAt), ids) : moved);
      });
    },
    resizeNode(id, rect) {
      const intent = { action: 'canvas.node.resize', summary: '调整节点大小', payload: { nodeId: id } };
      return edit(intent, (document) => fitGroupsToChildren(resizeCanvasNode(document, id, rect)));
    },
    sizeNode(id, size, sizeMode = 'manual') {
      const intent = { action: 'canvas.node.resize', summary: '调整节点大小', payload: { nodeId: id } };
      return edit(intent, (document) => {
        const node = nodesById(document).get(id);
        // The node may be gone by the time a measured size arrives; then nothing changes.
        if (!node) return document;
        if (sizeMode === 'auto') {
          // A size of 320 by 200 gives the key "320 200". The record hangs on the data object
          // itself, so a node that gets a new data object can take the same automatic size again.
          const key = `${size.width} ${size.height}`;
          if (sized.get(node.data) === key) return document;
          // Only automatic sizes are recorded. After an automatic 320 by 200 and a manual 500 by
          // 300, another automatic 320 by 200 is passed over while the data object stays the same,
          // so the manual size holds.
          sized.set(node.data, key);
        }
        // The place is the one the node has in the current mode; only width and height come from
        // the caller.
        const rect = { ...nodePosition(node, canvasModeOf(document)), ...size };
        return fitGroupsToChildren(resizeCanvasNode(document, id, rect, sizeMode));
      });
    },
    updateNodeData(id, patch) {
      const intent = { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: id } };
      // Only data is patched here, so groups are not fitted again.
      return edit(intent, (document) => withNodeData(document, id, patch));
    },
    addEdge: (edge) =>
      edit({ action: 'canvas.edge.add', summary: '连接画布节点', payload: { edgeId: edge.id } }, (document) =>
        applyEdgeChanges(document, [{ type: 'add', item: edge }]),
      ),
    deleteEdge: (id) =>
      edit(
        { action: 'canvas.edges.delete', summary: '断开画布连线', payload: { edgeIds: [id] } },
        (document) => applyEdgeChanges(document, [{ type: 'remove', id }]),
      ),
    ungroup(id) {
      // Filled while the updater runs and read after `edit` returns, so this relies on
      // updateCanvas calling the updater before it answers.
      let members: readonly string[] = [];
      const intent = { action: 'canvas.group.ungroup', summary: '解散画布分组', payload: { groupId: id } };
      const done = edit(intent, (document) => {
        const answer = ungroupCanvas(document, id);
        members = answer.updatedNodeIds;
        return fitGroupsToChildren(answer.document);
      });
      if (done) editing.setSelection(members);
      return done;
    },
    tidy: (ids, strategy) =>
      edit(
        { action: 'canvas.arrange', summary: '整理画布节点', payload: { nodeIds: [...ids], strategy } },
        (document) => fitGroupsToChildren(tidyNodes(document, ids, strategy)),
      ),
    // The next mode is worked out from the document inside the updater, not from a value kept
    // outside. Any mode other than freeform leads to freeform.
    toggleMode: () =>
      edit({ action: 'canvas.mode', summary: '切换画布模式' }, (document) =>
        // A group that was made in the one mode has no frame for the places that its members have in the other.
        fitGroupsToChildren(
          switchCanvasMode(document, canvasModeOf(document) === 'freeform' ? 'workflow' : 'freeform'),
        ),
      ),
    begin() {
      // For begin, begin, end, end the gesture opens at the first call and closes at the last.
      if (depth === 0) editing.beginGesture();
      depth += 1;
    },
    end() {
      // The count is not held at zero, so each end needs a begin before it. A begin left open
      // keeps the gesture from closing, which is why callers should end it on failing paths too.
      depth -= 1;
      if (depth === 0) editing.endGesture();
    },
  });
}

/** Nodes go into the group that they are dropped on, and leave theirs when they are dropped beside it. */
function regroup(document: CanvasDocument, ids: readonly string[], point: Point): CanvasDocument {
  const moved = new Set(ids);
  // One target is found for the whole drop, from the pointer and not from each node's own place,
  // so nodes dragged together join the same group.
  const target = findGroupAtPoint(document, point, withDescendants(document, ids));
  const nodes = document.nodes.map((node) => {
    // A node stays as it is when it was not moved, is already in the target, or has a parent that
    // moves along. If a group and its child are dragged together, only the group changes its
    // parent.
    if (!moved.has(node.id) || node.parentId === target || moved.has(node.parentId ?? '')) return node;
    return target ? { ...node, parentId: target } : withoutParent(node);
  });
  // Untouched nodes are the same objects as before, so comparing by identity is enough to find
  // that nobody changed group.
  if (nodes.every((node, index) => node === document.nodes[index])) return document;
  // A link between a node and the group that it joins goes on to the group's members.
  return { ...document, nodes, edges: rewireGroupEdges(document, nodes) };
}

/** One that can't be there keeps none of the others away: it is looked for in halves. */
function withEdges(document: CanvasDocument, edges: readonly CanvasEdge[]): CanvasDocument {
  const whole = applyEdgeChanges(
    document,
    edges.map((item) => ({ type: 'add', item })),
  );
  // An unchanged document means the list was refused. A single edge ends the search, whether it
  // was taken or not.
  if (whole !== document || edges.length < 2) return whole;
  const middle = edges.length >> 1;
  // The second half builds on the result of the first. If the third of four edges is refused, one
  // and two go in together, three fails alone and four still goes in.
  return withEdges(withEdges(document, edges.slice(0, middle)), edges.slice(middle));
}
