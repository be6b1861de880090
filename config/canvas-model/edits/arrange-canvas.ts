// Lays out a whole canvas, or chosen cards of it, so that nothing lies over anything else: what is linked from left to
// right, what lies in a group within it, what is locked where it is.
import type { Box, CanvasDocument, CanvasMode, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { ancestorsOf, childrenOf, nodesById, withDescendants } from '../document/document-index.ts';
import { boxAround, frameAround } from '../geometry/group-frame.ts';
import { canvasModeOf, fitGroupsToChildren, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { movedNode, placedNode } from '../geometry/node-place.ts';
import { nodeInteractionPolicy } from './node-interaction-policy.ts';
import { arrange, inReadingOrder, roomForName } from './tidy-layout.ts';

export const ARRANGEMENTS = ['connections', 'grid', 'horizontal', 'vertical'] as const;
export type Arrangement = (typeof ARRANGEMENTS)[number];

interface Placed {
  node: CanvasNode;
  at: Point;
  size: { width: number; height: number };
}
type Links = ReadonlyMap<string, ReadonlySet<string>>;

const GAP = 40;
/** Room for the links between two columns. */
const COLUMN_GAP = 96;

/** The whole canvas without ids. */
export function arrangeCanvas(
  document: CanvasDocument,
  ids: readonly string[],
  arrangement: Arrangement,
): CanvasDocument {
  const mode = canvasModeOf(document);
  const known = nodesById(document);
  const nodes = new Map(known);
  const depthOf = (id: string | undefined) => (id ? ancestorsOf(known.get(id)!, known).length + 1 : 0);
  const chosen = ids.length === 0 ? document.nodes : outermost(ids, known);
  // Inner groups come first: how large they are is settled before they are placed themselves.
  const scopes = [
    ...Map.groupBy(chosen, ({ parentId }) => (known.has(parentId ?? '') ? parentId : undefined)),
  ];
  for (const [parentId, members] of scopes.sort(([one], [other]) => depthOf(other) - depthOf(one))) {
    const moves = movesWithin(
      members.map(({ id }) => nodes.get(id)!),
      known.get(parentId ?? ''),
    );
    for (const [id, by] of moves) {
      for (const each of withDescendants(document, [id])) {
        nodes.set(each, movedNode(nodes.get(each)!, by.x, by.y, mode));
      }
    }
    const group = nodes.get(parentId ?? '');
    if (!group || ids.length > 0) continue;
    const boxes = childrenOf(document, group.id).map(({ id }) => boxOf(nodes.get(id)!, mode));
    nodes.set(group.id, placedNode(group, mode, frameAround(boxes)));
  }
  const arranged = { ...document, nodes: document.nodes.map(({ id }) => nodes.get(id)!) };
  return { ...(ids.length > 0 ? fitGroupsToChildren(arranged) : arranged), lastModified: Date.now() };

  function movesWithin(members: readonly CanvasNode[], parent: CanvasNode | undefined): Map<string, Point> {
    const isHeld = (node: CanvasNode) => nodeInteractionPolicy(node, parent);
    const free = inReadingOrder(members.filter((node) => !isHeld(node)).map((node) => placedAt(node, mode)));
    if (free.length === 0) return new Map();
    const places =
      arrangement === 'connections'
        ? byConnections(free, linksBetween(document, free, parent?.id))
        : arrange(free, arrangement, { x: 0, y: 0 });
    const held = members.filter(isHeld).map((node) => boxOf(node, mode));
    const origin = originFor(free, places, held);
    return new Map(
      free.map(({ node, at }, index) => {
        const place = places[index]!;
        return [node.id, { x: origin.x + place.x - at.x, y: origin.y + place.y - at.y }];
      }),
    );
  }
}

function outermost(ids: readonly string[], known: ReadonlyMap<string, CanvasNode>): CanvasNode[] {
  const wanted = new Set(ids);
  return [...wanted]
    .flatMap((id) => known.get(id) ?? [])
    .filter((node) => !ancestorsOf(node, known).some(({ id }) => wanted.has(id)));
}

const placedAt = (node: CanvasNode, mode: CanvasMode): Placed => {
  const { x, y, ...size } = boxOf(node, mode);
  return { node, at: { x, y }, size };
};

/** A folded group needs the room that it takes when it is opened. */
function boxOf(node: CanvasNode, mode: CanvasMode): Box {
  const shown = nodeBoxSize(node, mode);
  const { width, height } = node.size ?? shown;
  return {
    ...nodePosition(node, mode),
    width: Math.max(width, shown.width),
    height: Math.max(height, shown.height),
  };
}

/** The corner of what was there stays, unless something that can't move is in the way. */
function originFor(free: readonly Placed[], places: readonly Point[], held: readonly Box[]): Point {
  const { x, y } = boxAround(free.map(({ at, size }) => ({ ...at, ...size })));
  const taken = boxAround(places.map((place, index) => ({ ...place, ...free[index]!.size })));
  const isInWay = held.some(
    (box) =>
      box.x < x + taken.width + GAP &&
      x < box.x + box.width + GAP &&
      box.y < y + taken.height + GAP &&
      y < box.y + box.height + GAP,
  );
  return isInWay ? { x, y: Math.max(...held.map((box) => box.y + box.height)) + GAP } : { x, y };
}

/** From a card to those that it feeds. A link into a group leads to the group. */
function linksBetween(
  document: CanvasDocument,
  free: readonly Placed[],
  parentId: string | undefined,
): Links {
  const known = nodesById(document);
  const own = new Set(free.map(({ node }) => node.id));
  const standsFor = (id: string) => {
    const node = known.get(id);
    if (!node) return undefined;
    return [node, ...ancestorsOf(node, known)].find(
      (each) => own.has(each.id) && (each.parentId || undefined) === parentId,
    )?.id;
  };
  const links = new Map<string, Set<string>>();
  for (const { sourceNodeId, targetNodeId } of document.edges) {
    const [source, target] = [standsFor(sourceNodeId), standsFor(targetNodeId)];
    if (!source || !target || source === target) continue;
    links.set(source, (links.get(source) ?? new Set()).add(target));
  }
  return links;
}

/** Each web of linked cards in columns of its own, one below the other; what is linked with nothing in a grid below them. */
function byConnections(free: readonly Placed[], links: Links): Point[] {
  const places = new Map<string, Point>();
  let y = 0;
  const webs = websOf(free, links);
  for (const web of webs.filter(({ length }) => length > 1)) {
    const columns = [...Map.groupBy(web, columnsOf(web, links))].sort(([one], [other]) => one - other);
    let x = 0;
    let bottom = y;
    for (const [, column] of columns) {
      let top = y;
      for (const placed of column) {
        if (top > 0) top += roomForName(placed);
        places.set(placed.node.id, { x, y: top });
        top += placed.size.height + GAP;
      }
      bottom = Math.max(bottom, top);
      x += Math.max(...column.map(({ size }) => size.width)) + COLUMN_GAP;
    }
    y = bottom + GAP;
  }
  const single = webs.filter(({ length }) => length === 1).flat();
  const grid = arrange(single, 'grid', { x: 0, y });
  for (const [index, { node }] of single.entries()) places.set(node.id, grid[index]!);
  return free.map(({ node }) => places.get(node.id)!);
}

function websOf(free: readonly Placed[], links: Links): Placed[][] {
  const neighbours = new Map<string, Set<string>>(free.map(({ node }) => [node.id, new Set()]));
  for (const [source, targets] of links) {
    for (const target of targets) {
      neighbours.get(source)!.add(target);
      neighbours.get(target)!.add(source);
    }
  }
  const webOf = new Map<string, number>();
  for (const [index, { node }] of free.entries()) {
    if (webOf.has(node.id)) continue;
    const web = new Set([node.id]);
    for (const id of web) for (const next of neighbours.get(id)!) web.add(next);
    for (const id of web) webOf.set(id, index);
  }
  return [...Map.groupBy(free, ({ node }) => webOf.get(node.id)!).values()];
}

/** A card stands right of all that feed it. Where links run in a circle, it is cut at the card that is read first. */
function columnsOf(web: readonly Placed[], links: Links): (placed: Placed) => number {
  const left = new Map(web.map(({ node }) => [node.id, 0]));
  for (const { node } of web) {
    for (const target of links.get(node.id) ?? []) left.set(target, left.get(target)! + 1);
  }
  const columns = new Map(web.map(({ node }) => [node.id, 0]));
  while (left.size > 0) {
    const ready = [...left].filter(([, count]) => count === 0).map(([id]) => id);
    for (const id of ready.length > 0 ? ready : [left.keys().next().value!]) {
      left.delete(id);
      for (const target of links.get(id) ?? []) {
        if (!left.has(target)) continue;
        left.set(target, left.get(target)! - 1);
        columns.set(target, Math.max(columns.get(target)!, columns.get(id)! + 1));
      }
    }
  }
  return ({ node }) => columns.get(node.id)!;
}
