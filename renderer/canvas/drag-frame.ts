// What is on the move at this moment, and the edges that move with it.
import type { Point } from '../../config/contracts/canvas-document.ts';
import { type EdgeGeometry, edgeGeometry } from './edge-geometry.ts';
import type { EdgeIndex } from './edge-index.ts';
import { rectsMeet } from './rect-index.ts';
import type { CanvasScene } from './scene.ts';
import type { Box } from './viewport-math.ts';

/**
 * Either cards are dragged by an offset or one card is resized to a box. The undefined member on
 * each side lets a test of `ids` tell the two apart.
 */
export type DragFrame =
  | { ids: ReadonlySet<string>; offset: Point; resizeId?: undefined }
  | { ids?: undefined; resizeId: string; resized: Box };

/** Only the edges at moving cards get new curves. */
export function overlayDraggedEdges(scene: CanvasScene, frame: DragFrame | null): EdgeIndex {
  // With nothing on the move the scene's own index is handed back, so its identity stays the same
  // and the painter can go on using its picture.
  if (!frame) return scene.edges;
  const ids = frame.ids ?? new Set([frame.resizeId]);
  const moved = new Map<string, EdgeGeometry>();
  for (const id of ids) {
    for (const edgeId of scene.incident.get(id) ?? []) {
      const edge = scene.edges.byId.get(edgeId);
      // An edge between two moving cards is listed at both of them; it is worked out once.
      if (edge && !moved.has(edgeId)) moved.set(edgeId, movedEdge(edge, scene, frame));
    }
  }
  return {
    byId: scene.edges.byId,
    // The index still holds moved edges at their old place. They are taken out of its answer, and
    // their new curves are tested against the rectangle directly.
    query: (rect) => [
      ...scene.edges.query(rect).filter(({ id }) => !moved.has(id)),
      ...[...moved.values()].filter((edge) => rectsMeet(edge, rect)),
    ],
  };
}

function movedEdge(edge: EdgeGeometry, scene: CanvasScene, frame: DragFrame): EdgeGeometry {
  const { source, target } = scene.endpoints.get(edge.id)!;
  let { sx, sy, tx, ty } = edge;
  if (frame.ids) {
    const { x, y } = frame.offset;
    // When both cards move, both ends shift and the whole curve travels along; otherwise one end
    // stays and the curve stretches.
    if (frame.ids.has(source)) [sx, sy] = [sx + x, sy + y];
    if (frame.ids.has(target)) [tx, ty] = [tx + x, ty + y];
  } else {
    const { x, y, width, height } = frame.resized;
    // Edges start at the middle of the right side and end at the middle of the left. A box at
    // 100,50 of 200 by 80 has its start at 300,90 and its end at 100,90.
    if (source === frame.resizeId) [sx, sy] = [x + width, y + height / 2];
    if (target === frame.resizeId) [tx, ty] = [x, y + height / 2];
  }
  return edgeGeometry(edge.id, edge.order, edge.purpose, { sx, sy, tx, ty });
}
