// Draws edges into a 2D context, one path for each look.
import { controlAbscissas, type EdgeGeometry } from '../scene/edge-geometry.ts';

export interface EdgeStyle {
  normal: string;
  hover: string;
  selected: string;
  /** In canvas units. */
  width: number;
}

/** The look: 0 plain, 1 hovered, 2 selected; 3 more for edges that only tell the origin, which are dashed. */
export interface EdgePaintItem {
  edge: EdgeGeometry;
  bucket: number;
}

export const EDGE_BUCKETS = 6;
const SELECTED_EDGE_WIDTH = 2;
const DASH = [5, 4];
/** In screen pixels: shorter dashes run together, shorter curves look straight. */
const LEAST_WIDTH = 0.5;
const LEAST_DASH = 1.2;
const SHORT = 14;
const LONG = 120;
const MAX_IN_PATH = 300;

export function edgeBucket(edge: EdgeGeometry, selected: string | null, hovered: string | null): number {
  const look = edge.id === selected ? 2 : edge.id === hovered ? 1 : 0;
  return edge.purpose === 'provenance' || edge.purpose === 'association' ? look + 3 : look;
}

export const bucketColour = (style: EdgeStyle, bucket: number): string =>
  [style.normal, style.hover, style.selected][bucket % 3]!;

export const bucketWidth = (style: EdgeStyle, bucket: number): number =>
  bucket % 3 === 2 ? SELECTED_EDGE_WIDTH : style.width;

/** One path for each look. Long curves are stroked one by one: a path costs by the area it spans. */
export function paintEdges2d(
  context: CanvasRenderingContext2D,
  items: readonly EdgePaintItem[],
  style: EdgeStyle,
  zoom: number,
): void {
  context.lineCap = 'round';
  context.lineJoin = 'round';
  for (let bucket = 0; bucket < EDGE_BUCKETS; bucket += 1) {
    const ofBucket = items.filter((item) => item.bucket === bucket);
    if (ofBucket.length === 0) continue;
    const isDashed = bucket >= 3 && DASH[0]! * zoom >= LEAST_DASH;
    context.setLineDash(isDashed ? DASH : []);
    context.strokeStyle = bucketColour(style, bucket);
    context.lineWidth = Math.max(bucketWidth(style, bucket), LEAST_WIDTH / zoom);
    context.beginPath();
    let inPath = 0;
    for (const { edge } of ofBucket) {
      const length = Math.max(edge.right - edge.left, edge.bottom - edge.top) * zoom;
      if (length > LONG || inPath >= MAX_IN_PATH) {
        context.stroke();
        context.beginPath();
        inPath = 0;
      }
      addCurve(context, edge, length);
      inPath += length > LONG ? MAX_IN_PATH : 1;
    }
    context.stroke();
  }
  context.setLineDash([]);
}

function addCurve(context: CanvasRenderingContext2D, edge: EdgeGeometry, length: number): void {
  context.moveTo(edge.sx, edge.sy);
  if (length < SHORT) {
    context.lineTo(edge.tx, edge.ty);
    return;
  }
  const [cx1, cx2] = controlAbscissas(edge);
  context.bezierCurveTo(cx1, edge.sy, cx2, edge.ty, edge.tx, edge.ty);
}
