// The curves of a canvas, found by place.
import type { CanvasViewport, Point } from '../../../config/contracts/canvas-document.ts';
import { type Corner, clientToCanvasPoint } from '../../model/viewport/viewport-math.ts';
import { type EdgeEnds, type EdgeGeometry, edgeGeometry, pointOnEdge } from './edge-geometry.ts';
import type { DrawableEdge } from './group-projection.ts';
import { changedRectIndex, createRectIndex, type Rect, type RectIndex } from './rect-index.ts';

export interface EdgeIndex extends RectIndex<EdgeGeometry> {
  byId: ReadonlyMap<string, EdgeGeometry>;
}

/**
 * Hit tests measure against this many straight pieces in place of the true curve; more pieces
 * follow it closer and cost more per edge.
 */
const PIECES = 24;

/** An edge whose ends did not move keeps its geometry from the index before, so that painters see no change. */
export function buildEdgeIndex(
  edges: readonly DrawableEdge[],
  boxOf: (nodeId: string) => Rect | undefined,
  before?: EdgeIndex,
): EdgeIndex {
  const byId = new Map<string, EdgeGeometry>();
  // The order counts hidden edges and those without a card too, although they get no geometry, so
  // that it stays a valid index into the edge list.
  edges.forEach((edge, order) => {
    const geometry = geometryOf(edge, order, boxOf, before?.byId.get(edge.id));
    if (geometry) byId.set(edge.id, geometry);
  });
  const places = createRectIndex([...byId.values()]);
  return { byId, query: places.query };
}

/** The index after a few nodes moved. */
export function changedEdgeIndex(
  before: EdgeIndex,
  places: RectIndex<EdgeGeometry>,
  edgeIds: Iterable<string>,
  edges: readonly DrawableEdge[],
  boxOf: (nodeId: string) => Rect | undefined,
): { index: EdgeIndex; places: RectIndex<EdgeGeometry> } {
  // A copy, because the scene before still uses its own map. The edges passed in must be the list
  // that index was built from, as old.order points into it.
  const byId = new Map(before.byId);
  const removed = new Set<EdgeGeometry>();
  const added: EdgeGeometry[] = [];
  for (const id of edgeIds) {
    const old = before.byId.get(id);
    const geometry = old && geometryOf(edges[old.order]!, old.order, boxOf, old);
    // An edge that had no geometry before is not added here, and one that kept its curve needs no
    // change of place.
    if (!old || !geometry || geometry === old) continue;
    byId.set(id, geometry);
    removed.add(old);
    added.push(geometry);
  }
  // With no curve changed the place index is handed on as it is.
  const next = removed.size > 0 ? changedRectIndex(places, removed, added, () => [...byId.values()]) : places;
  return { index: { byId, query: next.query }, places: next };
}

function geometryOf(
  edge: DrawableEdge,
  order: number,
  boxOf: (nodeId: string) => Rect | undefined,
  known: EdgeGeometry | undefined,
): EdgeGeometry | undefined {
  const source = edge.hidden ? undefined : boxOf(edge.source);
  const target = edge.hidden ? undefined : boxOf(edge.target);
  if (!source || !target) return undefined;
  const ends = {
    sx: source.right,
    sy: (source.top + source.bottom) / 2,
    tx: target.left,
    ty: (target.top + target.bottom) / 2,
  };
  const { purpose } = edge.data;
  // Painters can compare by reference only if everything in the geometry is checked here: order,
  // purpose and the four ends.
  const isSame = known?.order === order && known.purpose === purpose && sameEnds(known, ends);
  return isSame ? known : edgeGeometry(edge.id, order, purpose, ends);
}

/** Between two equally near edges, one that feeds its target wins over one that only tells where it came from. */
export function hitTestEdge(
  index: EdgeIndex,
  viewport: CanvasViewport,
  host: Corner,
  client: Point,
  radius = 10,
): string | undefined {
  // The radius is in screen units: 10 at zoom 2 reaches 5 on the canvas.
  const reach = radius / viewport.zoom;
  // Distances are compared squared, hence the squared zoom.
  const tolerance = 0.001 / viewport.zoom ** 2;
  const { x, y } = clientToCanvasPoint(client.x, client.y, host, viewport);
  // This finds edges whose bounding box is near; the curve itself may run far off, so each is
  // measured below.
  const near = index.query({ left: x - reach, top: y - reach, right: x + reach, bottom: y + reach });

  let best: { edge: EdgeGeometry; distance: number } | undefined;
  // Sorted by document order, so that among equal edges of the same purpose the earlier one wins.
  for (const edge of near.sort((one, other) => one.order - other.order)) {
    const distance = squaredDistance(edge, x, y);
    if (distance > reach * reach) continue;
    // At zoom 1, with the best at 4, another edge must come below 3.999 to count as nearer, while
    // an input edge at 4.0005 still replaces one that is no input.
    const isNearer = !best || distance < best.distance - tolerance;
    const isPreferred =
      best &&
      Math.abs(distance - best.distance) <= tolerance &&
      edge.purpose === 'input' &&
      best.edge.purpose !== 'input';
    if (isNearer || isPreferred) best = { edge, distance };
  }
  return best?.edge.id;
}

/**
 * The smallest squared distance from the point to any of the pieces.
 */
function squaredDistance(edge: EdgeGeometry, x: number, y: number): number {
  let nearest = Infinity;
  let [fromX, fromY] = pointOnEdge(edge, 0);
  for (let piece = 1; piece <= PIECES; piece += 1) {
    const [toX, toY] = pointOnEdge(edge, piece / PIECES);
    const [dx, dy] = [toX - fromX, toY - fromY];
    const length = dx * dx + dy * dy;
    // A piece of no length would give NaN, which passes the reach test in hitTestEdge as a hit.
    const along = length === 0 ? 0 : ((x - fromX) * dx + (y - fromY) * dy) / length;
    // Held to the piece's own ends: from 0,0 to 10,0 the point 13,4 lies 1.3 along, is held at 1
    // and gives 9 + 16 = 25.
    const t = Math.min(1, Math.max(0, along));
    const [offX, offY] = [x - fromX - t * dx, y - fromY - t * dy];
    nearest = Math.min(nearest, offX * offX + offY * offY);
    [fromX, fromY] = [toX, toY];
  }
  return nearest;
}

const sameEnds = (one: EdgeEnds, other: EdgeEnds): boolean =>
  one.sx === other.sx && one.sy === other.sy && one.tx === other.tx && one.ty === other.ty;
