// Lays nodes out in a grid, a row or a column.

import type { CanvasDocument, Point, Size } from '../../contracts/canvas-document.ts';
import { ancestorsOf, nodesById, withDescendants } from '../document/document-index.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { movedNode } from '../geometry/node-place.ts';
import { nodeInteractionPolicy } from './node-interaction-policy.ts';

export type TidyLayoutStrategy = 'grid' | 'horizontal' | 'vertical';

const GAP = 40;
/** Nodes whose tops are this close were meant as one row. */
const ROW = 80;

/**
 * The nodes keep their reading order, and the corner of their common bounds stays. Members go with their group when
 * that is laid out too.
 */
export function tidyNodes(
  document: CanvasDocument,
  ids: readonly string[],
  strategy: TidyLayoutStrategy,
): CanvasDocument {
  const wanted = new Set(ids);
  const mode = canvasModeOf(document);
  const known = nodesById(document);
  const nodes = inReadingOrder(
    [...wanted]
      .flatMap((id) => known.get(id) ?? [])
      .filter((node) => !nodeInteractionPolicy(node, known.get(node.parentId ?? '')))
      .filter((node) => !ancestorsOf(node, known).some(({ id }) => wanted.has(id)))
      .map((node) => ({ node, at: nodePosition(node, mode), size: nodeBoxSize(node, mode) })),
  );
  if (nodes.length < 2) return document;

  const left = Math.min(...nodes.map(({ at }) => at.x));
  const top = Math.min(...nodes.map(({ at }) => at.y));
  const places = arrange(nodes, columnCount(strategy, nodes.length), { x: left, y: top });
  const moves = new Map<string, Point>();
  nodes.forEach(({ node, at }, index) => {
    const by = { x: places[index]!.x - at.x, y: places[index]!.y - at.y };
    if (by.x !== 0 || by.y !== 0) for (const id of withDescendants(document, [node.id])) moves.set(id, by);
  });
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

export function columnCount(strategy: TidyLayoutStrategy, count: number): number {
  if (strategy === 'vertical') return 1;
  return strategy === 'horizontal' ? count : Math.ceil(Math.sqrt(count));
}

/** Each column is as wide as its widest node, each row as high as its highest. */
export function arrange(nodes: readonly { size: Size }[], columns: number, origin: Point): Point[] {
  const widths: number[] = [];
  const heights: number[] = [];
  nodes.forEach(({ size }, index) => {
    const column = index % columns;
    const row = Math.floor(index / columns);
    widths[column] = Math.max(widths[column] ?? 0, size.width);
    heights[row] = Math.max(heights[row] ?? 0, size.height);
  });
  const before = (extents: readonly number[], end: number) =>
    extents.slice(0, end).reduce((sum, extent) => sum + extent + GAP, 0);
  return nodes.map((_, index) => ({
    x: origin.x + before(widths, index % columns),
    y: origin.y + before(heights, Math.floor(index / columns)),
  }));
}
