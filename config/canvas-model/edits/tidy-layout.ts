// Lays nodes out in a grid, a row or a column.

import type { CanvasDocument, CanvasNode, Point, Size } from '../../contracts/canvas-document.ts';
import { ancestorsOf, nodesById, withDescendants } from '../document/document-index.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { movedNode } from '../geometry/node-place.ts';
import { nodeInteractionPolicy } from './node-interaction-policy.ts';

export type TidyLayoutStrategy = 'grid' | 'horizontal' | 'vertical';

const GAP = 40;
/** Nodes whose tops are this close were meant as one row. */
const ROW = 80;
/** Widths that differ by less share a column. */
const ALIKE = 1.25;

/** What moves by itself of these: members go with their group, and what is locked stays. */
export function nodesToTidy(document: CanvasDocument, ids: readonly string[]): CanvasNode[] {
  const wanted = new Set(ids);
  const known = nodesById(document);
  return [...wanted]
    .flatMap((id) => known.get(id) ?? [])
    .filter((node) => !nodeInteractionPolicy(node, known.get(node.parentId ?? '')))
    .filter((node) => !ancestorsOf(node, known).some(({ id }) => wanted.has(id)));
}

/** The nodes keep their reading order, and the corner of their common bounds stays. */
export function tidyNodes(
  document: CanvasDocument,
  ids: readonly string[],
  strategy: TidyLayoutStrategy,
): CanvasDocument {
  const mode = canvasModeOf(document);
  const nodes = inReadingOrder(
    nodesToTidy(document, ids).map((node) => ({
      node,
      at: nodePosition(node, mode),
      size: nodeBoxSize(node, mode),
    })),
  );
  if (nodes.length < 2) return document;

  const origin = {
    x: Math.min(...nodes.map(({ at }) => at.x)),
    y: Math.min(...nodes.map(({ at }) => at.y)),
  };
  const movesIn = (order: typeof nodes) => {
    const places = arrange(order, strategy, origin);
    return order.flatMap(({ node, at }, index) => {
      const by = { x: places[index]!.x - at.x, y: places[index]!.y - at.y };
      return by.x === 0 && by.y === 0 ? [] : [{ node, by }];
    });
  };
  // What was tidied before has cards that are no row but lie nearly as high.
  const asTheyLie = nodes.toSorted((one, other) => one.at.y - other.at.y || one.at.x - other.at.x);
  if (movesIn(asTheyLie).length === 0) return document;
  const moves = new Map<string, Point>();
  for (const { node, by } of movesIn(nodes)) {
    for (const id of withDescendants(document, [node.id])) moves.set(id, by);
  }
  if (moves.size === 0) return document;
  const moved = document.nodes.map((node) => {
    const by = moves.get(node.id);
    return by ? movedNode(node, by.x, by.y, mode) : node;
  });
  return { ...document, nodes: moved, lastModified: Date.now() };
}

export function inReadingOrder<Placed extends { at: Point }>(nodes: readonly Placed[]): Placed[] {
  const rows: Placed[][] = [];
  for (const node of nodes.toSorted((one, other) => one.at.y - other.at.y)) {
    const row = rows.at(-1);
    if (row && node.at.y - row[0]!.at.y < ROW) row.push(node);
    else rows.push([node]);
  }
  return rows.flatMap((row) => row.sort((one, other) => one.at.x - other.at.x));
}

interface Sized {
  node: Pick<CanvasNode, 'type'>;
  size: Size;
}

/** Seen from afar, a group's name stands above its frame. Large groups are seen from further away. */
export const roomForName = ({ node: { type }, size: { width, height } }: Sized): number =>
  type === 'group' ? Math.max(72, Math.round(0.08 * Math.max(width, height))) : 0;

/** In the order in which they are given. */
export function arrange(nodes: readonly Sized[], strategy: TidyLayoutStrategy, origin: Point): Point[] {
  if (strategy === 'grid') return gridOf(nodes, origin);
  let { x, y } = origin;
  return nodes.map((sized) => {
    if (strategy === 'vertical' && y > origin.y) y += roomForName(sized);
    const place = { x, y };
    if (strategy === 'vertical') y += sized.size.height + GAP;
    else x += sized.size.width + GAP;
    return place;
  });
}

/**
 * Columns that are filled like a wall, so that cards of all heights leave no holes. What is wider than a column takes several.
 * Nothing stands before what comes earlier.
 */
export function gridOf(nodes: readonly Sized[], { x, y }: Point, columns = 1): Point[] {
  const narrowest = Math.min(...nodes.map(({ size }) => size.width));
  const alike = nodes.map(({ size }) => size.width).filter((width) => width <= narrowest * ALIKE);
  const step = Math.max(...alike) + GAP;
  const spans = nodes.map(({ size }) => Math.ceil((size.width + GAP) / step));
  const cells = spans.reduce((sum, span) => sum + span * span, 0);
  const ends: number[] = Array(Math.max(columns, ...spans, Math.ceil(Math.sqrt(cells)))).fill(0);
  let last = { column: -1, top: 0 };
  return nodes.map((sized, index) => {
    const span = spans[index]!;
    const topAt = (column: number) => {
      const end = Math.max(...ends.slice(column, column + span));
      // Left of a wide one that begins further down there may be room: just below its top, what comes later is read later.
      const first = column > last.column ? last.top : last.top + 1;
      return Math.max(first, end && end + roomForName(sized));
    };
    const [place] = Array.from({ length: ends.length - span + 1 }, (_, column) => ({
      column,
      top: topAt(column),
    })).sort((one, other) => one.top - other.top || one.column - other.column);
    last = place!;
    ends.fill(last.top + sized.size.height + GAP, last.column, last.column + span);
    return { x: x + last.column * step, y: y + last.top };
  });
}
