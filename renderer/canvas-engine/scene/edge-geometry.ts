// The one curve of an edge. Hit tests and all painters follow it.
import type { Rect } from './rect-index.ts';

export interface EdgeEnds {
  sx: number;
  sy: number;
  tx: number;
  ty: number;
}

export interface EdgeGeometry extends EdgeEnds, Rect {
  id: string;
  /** The edge's place in the document. */
  order: number;
  purpose: string;
}

const EASE = 60;
const BACKWARD_REACH = 180;

/** The control points keep the height of their own end, so that the curve leaves and enters level. */
export function controlAbscissas({ sx, sy, tx, ty }: EdgeEnds): [number, number] {
  const across = tx - sx;
  const ease = Math.min(EASE, Math.abs(ty - sy) / 2);
  const reach = across >= 0 ? Math.max(across / 2, ease) : ease + Math.min(BACKWARD_REACH, -across * 0.4);
  return [sx + reach, tx - reach];
}

export function edgeGeometry(id: string, order: number, purpose: string, ends: EdgeEnds): EdgeGeometry {
  const { sx, sy, tx, ty } = ends;
  const [cx1, cx2] = controlAbscissas(ends);
  return {
    id,
    order,
    purpose,
    sx,
    sy,
    tx,
    ty,
    left: Math.min(sx, tx, cx1, cx2),
    top: Math.min(sy, ty),
    right: Math.max(sx, tx, cx1, cx2),
    bottom: Math.max(sy, ty),
  };
}

export function pointOnEdge(edge: EdgeEnds, t: number): [number, number] {
  const [cx1, cx2] = controlAbscissas(edge);
  const u = 1 - t;
  const [a, b, c, d] = [u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t];
  return [a * edge.sx + b * cx1 + c * cx2 + d * edge.tx, (a + b) * edge.sy + (c + d) * edge.ty];
}

/** The curve as an SVG path. */
export function edgePath(ends: EdgeEnds): string {
  const [cx1, cx2] = controlAbscissas(ends);
  return `M${ends.sx},${ends.sy} C${cx1},${ends.sy} ${cx2},${ends.ty} ${ends.tx},${ends.ty}`;
}
