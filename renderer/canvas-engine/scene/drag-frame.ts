// What is on the move at this moment, and the edges that move with it.
import type { Box, Point } from '../../../config/contracts/canvas-document.ts';
import { type CanvasScene, edgesAt } from './canvas-scene.ts';
import { type EdgeGeometry, edgeGeometry } from './edge-geometry.ts';
import type { EdgeIndex } from './edge-index.ts';
import { type Rect, rectsMeet } from './rect-index.ts';

/**
 * Either a set of cards moves by one shared offset, or a single card takes a new box. The
 * undefined fields let a test of ids tell the two apart.
 */
export type DragFrame =
  | { ids: ReadonlySet<string>; offset: Point; resizeId?: undefined }
  | { ids?: undefined; resizeId: string; resized: Box };

export interface DraggedEdges {
  /** The edges that stay, the same index for as long as the same cards move. */
  still: EdgeIndex;
  moving: EdgeIndex;
}

/** Only the edges at moving cards get new curves. */
export function splitDraggedEdges(
  scene: CanvasScene,
  frame: DragFrame,
  before?: { scene: CanvasScene; frame: DragFrame; edges: DraggedEdges },
): DraggedEdges {
  const moved = new Map<string, EdgeGeometry>();
  for (const id of frame.ids ?? [frame.resizeId]) {
    for (const edgeId of edgesAt(scene, id)) {
      // An edge with both ends on moving cards turns up twice but is computed once; one without
      // geometry is skipped.
      const edge = scene.edges.byId.get(edgeId);
      if (edge && !moved.has(edgeId)) moved.set(edgeId, movedEdge(edge, scene, frame));
    }
  }
  // The ids are compared as an object, so the caller has to pass the same unchanged set for the
  // whole drag. The offset may differ, since it does not affect which edges move.
  const isSameSet =
    before?.scene === scene && before.frame.ids === frame.ids && before.frame.resizeId === frame.resizeId;
  const still = isSameSet
    ? before.edges.still
    : {
        byId: scene.edges.byId,
        // Only the query leaves out the moving edges; byId still holds them with their curves from
        // before the move.
        query: (rect: Rect) => scene.edges.query(rect).filter(({ id }) => !moved.has(id)),
      };
  const query = (rect: Rect) => [...moved.values()].filter((edge) => rectsMeet(edge, rect));
  return { still, moving: { byId: moved, query } };
}

/**
 * The offset counts from where the scene has the card, not from the previous frame, so frames do
 * not add up.
 */
function movedEdge(edge: EdgeGeometry, scene: CanvasScene, frame: DragFrame): EdgeGeometry {
  // The order is the edge's index in drawable, whose ends may be groups standing in for nodes.
  const { source, target } = scene.drawable[edge.order]!;
  let { sx, sy, tx, ty } = edge;
  if (frame.ids) {
    const { x, y } = frame.offset;
    if (frame.ids.has(source)) [sx, sy] = [sx + x, sy + y];
    if (frame.ids.has(target)) [tx, ty] = [tx + x, ty + y];
  } else {
    const { x, y, width, height } = frame.resized;
    // The same sides as in the resting geometry: a box at 100,50 of 200 by 80 sends edges out at
    // 300,90 and takes them in at 100,90.
    if (source === frame.resizeId) [sx, sy] = [x + width, y + height / 2];
    if (target === frame.resizeId) [tx, ty] = [x, y + height / 2];
  }
  return edgeGeometry(edge.id, edge.order, edge.purpose, { sx, sy, tx, ty });
}
