// The cells of a picture that was cut up lie on the canvas as they lay in the picture.
import { placeDerived } from '../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument, CanvasNode, Point } from '../../config/contracts/canvas-document.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { CanvasEditIntent } from '../model/canvas-editing.ts';

const GAP = 24;

interface Cell {
  readonly node: CanvasNode;
  readonly section: number;
  readonly row: number;
  readonly column: number;
}

/** By the node's id; empty where the nodes are no cells. */
export function cellPlaces(
  document: CanvasDocument,
  sourceId: string,
  nodeIds: readonly string[],
): ReadonlyMap<string, Point> {
  const cells = document.nodes.flatMap((node): Cell | [] => {
    // Without a section a cell counts as one of section 1. Row and column have no default: a node
    // that lacks either as a number is no cell.
    const { section = 1, row, column } = objectOf(objectOf(dataOf(node).provenance).gridSplit);
    if (!nodeIds.includes(node.id) || typeof row !== 'number' || typeof column !== 'number') return [];
    return { node, section: Number(section), row, column };
  });
  const source = document.nodes.find(({ id }) => id === sourceId);
  // One cell has no neighbour to be arranged with, and without the source there is nothing to lie
  // beside. Given the empty map, withNodesAt moves no node.
  if (cells.length < 2 || !source) return new Map();
  // Sections stand one below the other.
  const columns = offsets(
    cells,
    ({ column }) => column,
    ({ size }) => size.width,
  );
  // Rows sort by section first: section 2, row 1 gives 2001 and comes after section 1, row 3 with
  // 1003. This needs row numbers below 1000.
  const rows = offsets(
    cells,
    ({ section, row }) => section * 1000 + row,
    ({ size }) => size.height,
  );
  const own = new Set(cells.map(({ node }) => node.id));
  // The cells are left out, so where they lie now has no influence on the place that is sought for
  // them.
  const others = { ...document, nodes: document.nodes.filter(({ id }) => !own.has(id)) };
  // The grid is placed as one block: two by two cells of 350 ask for 724 by 724.
  const { x, y } = placeDerived(others, source, { width: columns.total, height: rows.total });
  return new Map(cells.map((cell) => [cell.node.id, { x: x + columns.of(cell), y: y + rows.of(cell) }]));
}

export function withNodesAt(document: CanvasDocument, places: ReadonlyMap<string, Point>): CanvasDocument {
  const nodes = document.nodes.map((node) => {
    const position = places.get(node.id);
    return position ? { ...node, position } : node;
  });
  return { ...document, nodes };
}

export const arranged = (nodeIds: readonly string[]): CanvasEditIntent => ({
  action: 'media.node.result',
  summary: '媒体生成结果已排列',
  payload: { nodeIds },
});

/** Where each line begins, as wide as its widest cell. */
function offsets(
  cells: readonly Cell[],
  lineOf: (cell: Cell) => number,
  extent: (node: CanvasNode) => number,
) {
  const widths = new Map<number, number>();
  for (const cell of cells) {
    const line = lineOf(cell);
    widths.set(line, Math.max(widths.get(line) ?? 0, extent(cell.node)));
  }
  const starts = new Map<number, number>();
  let total = 0;
  // Only lines that have cells take up room: columns 1 and 3, each 350 wide, begin at 0 and 374.
  for (const line of [...widths.keys()].toSorted((one, other) => one - other)) {
    starts.set(line, total);
    total += widths.get(line)! + GAP;
  }
  // The last line has no gap behind it, so one is taken off. That is right only with at least one
  // cell, which the caller ensures.
  return { of: (cell: Cell) => starts.get(lineOf(cell))!, total: total - GAP };
}
