// Where a node stands and how large it is, in each of the two canvas modes. Everything here answers a new
// document, or the very same one when nothing changed.

import type {
  Box,
  CanvasDocument,
  CanvasMode,
  CanvasNode,
  Point,
  Size,
} from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject, objectOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodeInteractionPolicy } from '../edits/node-interaction-policy.ts';
import { sameSize, sizeModeOf } from '../kinds/auto-node-size.ts';
import { COLLAPSED_GROUP_HEIGHT, DEFAULT_GROUP_SIZE, EMPTY_GROUP_SIZE } from '../kinds/group.ts';
import { defaultNodeSize, nodeKind } from '../kinds/kinds.ts';
import { frameAround } from './group-frame.ts';
import { placedNode, samePoint } from './node-place.ts';

/**
 * Checked on each side by resizeCanvasNode, which refuses a smaller rect instead of enlarging it.
 */
export const MIN_NODE_SIDE = 24;

export const canvasModeOf = (document: Pick<CanvasDocument, 'canvasMode'>): CanvasMode =>
  document.canvasMode ?? 'freeform';

/**
 * The position of the mode wins; the plain one serves nodes that have none stored for it.
 */
export const nodePosition = (node: CanvasNode, mode: CanvasMode): Point =>
  node.positionsByMode?.[mode] ?? node.position;

export const isCollapsedGroup = (node: CanvasNode): boolean =>
  node.type === 'group' && dataOf(node).collapsed === true;

/**
 * A manual size is answered as stored. Otherwise the kind may derive one from the data, and the
 * stored size serves only where it doesn't. The fallback counts only if the node has neither a
 * size for the mode nor a plain one.
 */
export function nodeSizeForMode(node: CanvasNode, mode: CanvasMode, fallback?: Size): Size {
  const stored = node.sizesByMode?.[mode] ?? node.size ?? fallback ?? defaultNodeSize(node.type);
  if (sizeModeOf(node, mode) === 'manual') return stored;
  return nodeKind(node.type)?.sizeByData?.(dataOf(node)) ?? stored;
}

/** The box that the canvas draws. */
export function nodeBoxSize(node: CanvasNode, mode: CanvasMode = 'freeform'): Size {
  return isCollapsedGroup(node) ? collapsedGroupSize(node, mode) : nodeSizeForMode(node, mode);
}

export function groupBoundsForChildren(
  children: readonly { type?: string; position: Point; size?: Size }[],
): { position: Point; size: Size } {
  // Without this answer the frame around no boxes would be infinite. The size is copied, so that
  // no caller holds the shared constant.
  if (children.length === 0) return { position: { x: 0, y: 0 }, size: { ...DEFAULT_GROUP_SIZE } };
  return frameAround(
    children.map(({ type = '', position, size = defaultNodeSize(type) }) => ({ ...position, ...size })),
  );
}

/** Refits every open group with an automatic size around its members, inner groups first. */
export function fitGroupsToChildren(document: CanvasDocument): CanvasDocument {
  const groups = document.nodes.filter((node) => node.type === 'group');
  if (groups.length === 0) return document;
  const mode = canvasModeOf(document);
  // Holds the current state of each node: a refitted group replaces its entry here, and the groups
  // around it then measure the new frame.
  const nodes = new Map(document.nodes.map((node) => [node.id, node]));
  const members = new Map<string, string[]>();
  for (const { id, parentId } of document.nodes) {
    if (parentId === undefined) continue;
    const known = members.get(parentId);
    if (known) known.push(id);
    else members.set(parentId, [id]);
  }

  // Deepest first, since an outer frame depends on the final frames of the groups within it.
  const byDepth = groups
    .map((group) => ({ id: group.id, depth: ancestorCount(group, nodes) }))
    .sort((one, other) => other.depth - one.depth);
  let changed = false;
  for (const { id } of byDepth) {
    const group = nodes.get(id)!;
    // A skipped group keeps its own box, yet still counts as a member when its parent is fitted.
    if (sizeModeOf(group, mode) === 'manual' || isCollapsedGroup(group)) continue;
    const position = nodePosition(group, mode);
    const children = (members.get(id) ?? []).map((child) => memberBox(nodes.get(child)!, mode));
    const target = children.length
      ? groupBoundsForChildren(children)
      : { position, size: { ...EMPTY_GROUP_SIZE } };
    const size = group.sizesByMode?.[mode] ?? group.size;
    // Leaving settled groups alone is what lets a second pass return the same document.
    if (samePoint(position, target.position) && sameSize(size, target.size)) continue;
    changed = true;
    nodes.set(id, {
      ...placedNode(group, mode, target),
      sizeMode: 'auto',
      sizeModesByMode: { ...group.sizeModesByMode, [mode]: 'auto' },
    });
  }
  // Going through the original list keeps the order of the nodes, and untouched nodes stay the
  // same objects.
  return changed ? { ...document, nodes: document.nodes.map((node) => nodes.get(node.id)!) } : document;
}

export function resizeCanvasNode(
  document: CanvasDocument,
  nodeId: string,
  rect: Box,
  sizeMode: 'manual' | 'auto' = 'manual',
): CanvasDocument {
  const { x, y, width, height } = rect;
  // The check for finite numbers is needed before the one for the least side: NaN < 24 is false,
  // so NaN would pass that one.
  if (document.canvasLocked || ![x, y, width, height].every(Number.isFinite)) return document;
  if (width < MIN_NODE_SIDE || height < MIN_NODE_SIDE) return document;
  // For an unknown id the index is -1, which reads as undefined and ends at the check below.
  const index = document.nodes.findIndex(({ id }) => id === nodeId);
  const node = document.nodes[index];
  if (!node) return document;
  const parent = document.nodes.find(({ id }) => id === node.parentId);
  const mode = canvasModeOf(document);
  if (nodeInteractionPolicy(node, parent)) return document;
  // An automatic resize, such as one after content was measured, never overrides a size set by
  // hand.
  if (sizeMode === 'auto' && sizeModeOf(node, mode) === 'manual') return document;

  const resized = withRect(node, rect, sizeMode, mode);
  // withRect returns the same node when nothing differs, so lastModified moves only with a real
  // change.
  if (resized === node) return document;
  const nodes = document.nodes.with(index, resized);
  return { ...document, nodes, lastModified: Date.now() };
}

/**
 * Applies position and size to one node. The position changes for the current mode only, while an
 * automatic size may reach both modes.
 */
function withRect(node: CanvasNode, rect: Box, sizeMode: 'manual' | 'auto', mode: CanvasMode): CanvasNode {
  const position = { x: rect.x, y: rect.y };
  const size = { width: rect.width, height: rect.height };
  const otherMode: CanvasMode = mode === 'freeform' ? 'workflow' : 'freeform';
  // An automatic size is shared with the other mode unless that one is manual; a manual size stays
  // in its own mode.
  const modes = sizeMode === 'auto' && sizeModeOf(node, otherMode) !== 'manual' ? [mode, otherMode] : [mode];
  // A manual resize of a collapsed group is compared with, and stored as, its folded size.
  const foldsOnly = sizeMode === 'manual' && isCollapsedGroup(node);
  const current = foldsOnly ? collapsedGroupSize(node, mode) : node.size;
  // For an automatic size, each mode it would be written to must already hold it; otherwise the
  // node is rewritten even if the plain size agrees.
  const isSettled =
    samePoint(nodePosition(node, mode), position) &&
    sameSize(current, size) &&
    node.sizeMode === sizeMode &&
    node.sizeModesByMode?.[mode] === sizeMode &&
    (sizeMode === 'manual' || modes.every((each) => sameSize(node.sizesByMode?.[each], size)));
  if (isSettled) return node;

  const moved: CanvasNode = {
    ...placedNode(node, mode, { position }),
    sizeMode,
    sizeModesByMode: {
      ...node.sizeModesByMode,
      ...Object.fromEntries(modes.map((each) => [each, sizeMode])),
    },
  };
  // Returns before the sizes are written, so the group's open size is kept.
  if (foldsOnly) return { ...moved, meta: { ...node.meta, collapsedSize: size } };
  const sizes = Object.fromEntries(modes.map((each) => [each, size]));
  return { ...moved, size, sizesByMode: { ...node.sizesByMode, ...sizes } };
}

/**
 * Uses the folded size from meta only if both sides are finite and above zero. Otherwise the group
 * keeps its open width and takes the fixed collapsed height.
 */
function collapsedGroupSize(group: CanvasNode, mode: CanvasMode): Size {
  const stored = objectOf(group.meta).collapsedSize;
  if (isObject(stored) && isFiniteNumber(stored.width) && isFiniteNumber(stored.height)) {
    if (stored.width > 0 && stored.height > 0) return { width: stored.width, height: stored.height };
  }
  return { width: nodeSizeForMode(group, mode).width, height: COLLAPSED_GROUP_HEIGHT };
}

/**
 * Reads the stored size and doesn't derive one from the data as nodeSizeForMode does. A member
 * without a size passes undefined on, and groupBoundsForChildren fills in the default for its
 * type.
 */
function memberBox(node: CanvasNode, mode: CanvasMode) {
  const size = isCollapsedGroup(node)
    ? collapsedGroupSize(node, mode)
    : (node.sizesByMode?.[mode] ?? node.size);
  return { type: node.type, position: nodePosition(node, mode), size };
}

/**
 * Counts the groups around a node: 0 at the top, 1 for a member of a top-level group. The set of
 * seen ids ends the walk if parents form a loop; two groups that name each other both get 1.
 */
function ancestorCount(node: CanvasNode, nodes: ReadonlyMap<string, CanvasNode>): number {
  const seen = new Set([node.id]);
  let parent = nodes.get(node.parentId ?? '');
  while (parent && !seen.has(parent.id)) {
    seen.add(parent.id);
    parent = nodes.get(parent.parentId ?? '');
  }
  return seen.size - 1;
}
