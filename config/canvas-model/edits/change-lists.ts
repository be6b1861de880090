// The edits that the page makes to a canvas. Each answers a new document, or the very one it was given when it
// can't be carried out whole.
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasMode,
  CanvasNode,
  Point,
  Size,
} from '../../contracts/canvas-document.ts';
import { isFiniteNumber, objectOf } from '../../contracts/json-values.ts';
import { nodesById, withDescendants } from '../document/document-index.ts';
import { canvasModeOf, MIN_NODE_SIDE } from '../geometry/node-geometry.ts';
import { movedNode, placedNode } from '../geometry/node-place.ts';
import {
  canvasEdgeKey,
  isSoundGraphChange,
  isValidCanvasEdge,
  isValidCanvasNode,
} from '../links/edge-validity.ts';
import { withoutLooseEnds } from './loose-ends.ts';
import { nodeInteractionPolicy } from './node-interaction-policy.ts';

export type NodeChange =
  | { type: 'select'; id: string }
  | { type: 'reset'; nodes: CanvasNode[] }
  | { type: 'add'; item: CanvasNode }
  | { type: 'remove'; id: string }
  | { type: 'replace'; id: string; item: CanvasNode }
  | { type: 'position'; id: string; position: Point }
  | { type: 'dimensions'; id: string; dimensions: Size };

export type EdgeChange =
  | { type: 'reset'; edges: CanvasEdge[] }
  | { type: 'add'; item: CanvasEdge }
  | { type: 'remove'; id: string }
  | { type: 'replace'; id: string; item: CanvasEdge };

/**
 * Each change works on the nodes that the one before it left. An unchanged array means that
 * nothing happened, and the given document comes back with its old lastModified.
 */
export function applyNodeChanges(
  document: CanvasDocument,
  changes: readonly NodeChange[],
  isReadOnly = false,
): CanvasDocument {
  if (isReadOnly) return document;
  const mode = canvasModeOf(document);
  let nodes: CanvasNode[] = document.nodes;
  /** Their ids, while nodes are added. */
  let known: Set<string> | undefined;
  const removed = changes.flatMap((change) => (change.type === 'remove' ? [change.id] : []));
  // A list of nothing but removes is done in one pass. An empty list counts as such too: it
  // removes nothing and answers the given document.
  const onlyRemoves = removed.length === changes.length;
  if (onlyRemoves) nodes = withoutNodes(document, removed);
  for (const change of onlyRemoves ? [] : changes) {
    if (change.type === 'add') {
      // Built once for a run of adds instead of anew for each. Any other change may alter the ids,
      // so the set is dropped after it.
      known ??= new Set(nodes.map(({ id }) => id));
      if (!isValidCanvasNode(change.item) || known.has(change.item.id)) return document;
      known.add(change.item.id);
      nodes = [...nodes, change.item];
      continue;
    }
    // Two answers must be kept apart here: undefined refuses the whole list, while the same array
    // only means that this change had nothing to do.
    const next = applyNodeChange({ ...document, nodes }, change, mode);
    if (!next) return document;
    nodes = next;
    known = undefined;
  }
  if (nodes === document.nodes) return document;
  // Only now are the edges brought in line with the nodes. In between, some may still point to a
  // node that was removed.
  return changedGraph(document, withoutLooseEnds({ ...document, nodes }));
}

export function applyEdgeChanges(
  document: CanvasDocument,
  changes: readonly EdgeChange[],
  isReadOnly = false,
): CanvasDocument {
  if (isReadOnly) return document;
  const nodes = nodesById(document);
  const isValid = (edge: CanvasEdge) => isValidCanvasEdge(edge, document.nodes, nodes);
  let edges: CanvasEdge[] = document.edges;
  // An edge is a duplicate if either its id or its key is taken. The prefixes keep an id from
  // being mistaken for a key that reads the same.
  const marksOf = (edge: CanvasEdge) => [`id ${edge.id}`, `key ${canvasEdgeKey(edge, nodes)}`];
  /** Those of all edges, while some are added. */
  let known: Set<string> | undefined;
  for (const change of changes) {
    if (change.type === 'add') {
      known ??= new Set(edges.flatMap(marksOf));
      const marks = marksOf(change.item);
      if (marks.some((mark) => known!.has(mark)) || !isValid(change.item)) return document;
      for (const mark of marks) known.add(mark);
      edges = [...edges, change.item];
      continue;
    }
    known = undefined;
    if (change.type === 'reset') {
      if (!Array.isArray(change.edges) || !change.edges.every(isValid)) return document;
      edges = change.edges;
      continue;
    }
    // The types rule this out, but a list made at run time may hold something else, and it must
    // not be taken for a replace.
    if (change.type !== 'remove' && change.type !== 'replace') return document;
    const index = edges.findIndex(({ id }) => id === change.id);
    // Stricter than for nodes: removing an edge that isn't there refuses the whole list.
    if (index < 0) return document;
    if (change.type === 'remove') edges = edges.toSpliced(index, 1);
    else if (change.item.id === change.id && isValid(change.item)) edges = edges.with(index, change.item);
    else return document;
  }
  return edges === document.edges ? document : changedGraph(document, { ...document, edges });
}

/** Moves the nodes and all that lies in them. */
export function moveCanvasNodes(
  document: CanvasDocument,
  nodeIds: Iterable<string>,
  dx: number,
  dy: number,
  isReadOnly = false,
): CanvasDocument {
  if (isReadOnly || !Number.isFinite(dx) || !Number.isFinite(dy) || (dx === 0 && dy === 0)) return document;
  const nodes = nodesById(document);
  // Unknown and held nodes are left out, and the others still move. Only the named nodes are
  // asked; what lies in them moves along without being asked.
  const free = [...nodeIds].filter((id) => {
    const node = nodes.get(id);
    return node && !nodeInteractionPolicy(node, nodes.get(node.parentId ?? ''));
  });
  if (free.length === 0) return document;
  // A set, so a card that is chosen together with its group moves once, not twice.
  const moving = withDescendants(document, free);
  const mode = canvasModeOf(document);
  return {
    ...document,
    nodes: document.nodes.map((node) => (moving.has(node.id) ? movedNode(node, dx, dy, mode) : node)),
    lastModified: Date.now(),
  };
}

function applyNodeChange(
  document: CanvasDocument,
  change: Exclude<NodeChange, { type: 'add' }>,
  mode: CanvasMode,
): CanvasNode[] | undefined {
  const { nodes } = document;
  if (change.type === 'select') return nodes;
  if (change.type === 'reset') {
    const isValid =
      Array.isArray(change.nodes) &&
      isSoundGraphChange(document, { nodes: change.nodes, edges: document.edges });
    return isValid ? change.nodes : undefined;
  }
  const node = nodesById(document).get(change.id);
  if (change.type === 'remove') {
    return node ? withoutNodes(document, [node.id]) : nodes;
  }
  if (!node) return undefined;
  // The node is found by identity, which needs nodesById to hold the very objects of this array.
  // With an index of -1, with would replace the last node.
  const replaceWith = (item: CanvasNode) => nodes.with(nodes.indexOf(node), item);
  if (change.type === 'replace') {
    const fits = isValidCanvasNode(change.item) && change.item.id === node.id;
    return fits ? replaceWith(change.item) : undefined;
  }
  // A held node ignores a move or a new size without spoiling the rest of the list. Removing or
  // replacing it is decided above and doesn't ask.
  const isHeld = nodeInteractionPolicy(node, nodesById(document).get(node.parentId ?? ''));
  if (change.type === 'position') {
    const { x, y } = objectOf(change.position);
    if (isHeld || !isFiniteNumber(x) || !isFiniteNumber(y)) return nodes;
    // The target is turned into a distance from the place in the current mode, so that a group
    // takes its content along: from x 10 to x 35, everything in it moves by 25.
    const from = node.positionsByMode?.[mode] ?? node.position;
    return moveCanvasNodes(document, [node.id], x - from.x, y - from.y).nodes;
  }
  if (change.type !== 'dimensions') return undefined;
  const { width, height } = objectOf(change.dimensions);
  if (isHeld || !isFiniteNumber(width) || !isFiniteNumber(height)) return nodes;
  const isSame = node.size?.width === width && node.size.height === height;
  // A side that is too small is ignored, not raised to the minimum.
  if (width < MIN_NODE_SIDE || height < MIN_NODE_SIDE || isSame) return nodes;
  return replaceWith(placedNode(node, mode, { size: { width, height } }));
}

/**
 * Takes all that lies in the nodes along, unlike the deletion for agents, which leaves the
 * children.
 */
function withoutNodes(document: CanvasDocument, ids: readonly string[]): CanvasNode[] {
  const removed = withDescendants(document, ids);
  return keepAll(document.nodes, ({ id }) => !removed.has(id));
}

/**
 * Judges the outcome against the document before it, so faults that were there already need not
 * block an edit. Only an accepted change gets a new time.
 */
function changedGraph(document: CanvasDocument, changed: CanvasDocument): CanvasDocument {
  return isSoundGraphChange(document, changed) ? { ...changed, lastModified: Date.now() } : document;
}

/**
 * Answers the same array when nothing is dropped, because the callers tell by identity whether
 * anything changed; a plain filter would always look like an edit.
 */
function keepAll<Item>(items: Item[], isKept: (item: Item) => boolean): Item[] {
  const kept = items.filter(isKept);
  return kept.length === items.length ? items : kept;
}
