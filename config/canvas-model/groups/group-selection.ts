/*
 * Turns a selection of canvas nodes into one group, giving back the same document object when
 * there is nothing to do. A plan first sorts the selection into groups and loose nodes. If it
 * holds a group, the merge takes over; if not, a new group is put in front of the nodes. Both ways
 * draw the frame around the members in the current canvas mode and make new node objects instead
 * of altering the old ones.
 */
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { ancestorsOf, nodesById } from '../document/document-index.ts';
import { rewireGroupEdges } from '../edits/graph-operations.ts';
import {
  canvasModeOf,
  groupBoundsForChildren,
  nodeBoxSize,
  nodePosition,
} from '../geometry/node-geometry.ts';

export interface GroupMergePlan {
  groups: CanvasNode[];
  incoming: CanvasNode[];
  mergeTarget: CanvasNode | null;
  dissolvingGroupIds: string[];
}

/** Puts the selected nodes into one group: a new one, or the first selected one, in which the others dissolve. */
export function groupSelection(
  document: CanvasDocument,
  selectedIds: readonly string[],
  newGroupId: string,
): CanvasDocument {
  const { incoming, mergeTarget, dissolvingGroupIds } = planGroupMerge(document.nodes, selectedIds);
  if (mergeTarget) return mergedInto(document, mergeTarget, incoming, dissolvingGroupIds);
  if (incoming.length < 2) return document;
  const group: CanvasNode = {
    id: newGroupId,
    type: 'group',
    ...frameAround(document, incoming),
    data: { title: '分组', color: 'ivory', collapsed: false },
    zIndex: 0,
  };
  // Holds the node objects themselves, which works because the plan filters document.nodes without
  // copying them.
  const members = new Set(incoming);
  const nodes = document.nodes.map((node) => (members.has(node) ? { ...node, parentId: newGroupId } : node));
  return { ...document, nodes: [group, ...nodes], lastModified: Date.now() };
}

/** Selected nodes that sit in a group already stay out: whoever dissolves their group moves them. */
export function planGroupMerge(nodes: readonly CanvasNode[], selectedIds: readonly string[]): GroupMergePlan {
  const wanted = new Set(selectedIds);
  // Follows the order of the document, not of the selection, so the merge target is the selected
  // group that stands first in the document.
  const selected = nodes.filter(({ id }) => wanted.has(id));
  const groups = selected.filter(({ type }) => type === 'group');
  return {
    groups,
    incoming: selected.filter(({ type, parentId }) => type !== 'group' && !parentId),
    mergeTarget: groups[0] ?? null,
    dissolvingGroupIds: groups.slice(1).map(({ id }) => id),
  };
}

function mergedInto(
  document: CanvasDocument,
  target: CanvasNode,
  incoming: readonly CanvasNode[],
  dissolvingGroupIds: readonly string[],
): CanvasDocument {
  const dissolving = new Set(dissolvingGroupIds);
  // The group that stays, and those around it, can't become its own content.
  const byId = nodesById(document);
  const around = new Set([target, ...ancestorsOf(target, byId)]);
  const joins = new Set(
    document.nodes.filter(
      (node) => !around.has(node) && !dissolving.has(node.id) && dissolving.has(node.parentId ?? ''),
    ),
  );
  for (const node of incoming) joins.add(node);
  // Without anything to take in, the selected groups all stay as they are.
  if (joins.size === 0) return document;

  const members = document.nodes.filter((node) => joins.has(node) || node.parentId === target.id);
  const frame = frameAround(document, members);
  const nodes = document.nodes
    .filter(({ id }) => !dissolving.has(id))
    .map((node): CanvasNode => {
      if (joins.has(node)) return { ...node, parentId: target.id };
      // A node around the target may have its own parent among the dissolving groups. It does not
      // join, so it needs a new parent here.
      const placed = around.has(node) ? outOfDissolved(node, dissolving, byId) : node;
      // The outer spread replaces the whole per-mode maps, so they are merged again by hand;
      // otherwise the frame stored for the other mode would be lost.
      return node === target
        ? {
            ...placed,
            ...frame,
            positionsByMode: { ...node.positionsByMode, ...frame.positionsByMode },
            sizesByMode: { ...node.sizesByMode, ...frame.sizesByMode },
          }
        : placed;
    });
  const targets = new Map(dissolvingGroupIds.map((id) => [id, target.id]));
  return {
    ...document,
    nodes,
    edges: rewireGroupEdges(document, nodes, targets),
    lastModified: Date.now(),
  };
}

function outOfDissolved(
  node: CanvasNode,
  dissolving: ReadonlySet<string>,
  nodes: ReadonlyMap<string, CanvasNode>,
): CanvasNode {
  if (!dissolving.has(node.parentId ?? '')) return node;
  // Takes the key out altogether instead of leaving a parentId that is undefined.
  const { parentId: _, ...free } = node;
  // With inner in middle in outer, dissolving middle hangs inner into outer. For the nearest
  // survivor to be found, ancestorsOf has to list from the inside out.
  const outer = ancestorsOf(node, nodes).find(({ id }) => !dissolving.has(id));
  return outer ? { ...free, parentId: outer.id } : free;
}

function frameAround(document: CanvasDocument, members: readonly CanvasNode[]) {
  const mode = canvasModeOf(document);
  const { position, size } = groupBoundsForChildren(
    members.map((node) => ({
      type: node.type,
      position: nodePosition(node, mode),
      size: nodeBoxSize(node, mode),
    })),
  );
  // The same box is stored twice, as the node's plain place and under the current mode.
  return { position, size, positionsByMode: { [mode]: position }, sizesByMode: { [mode]: size } };
}
