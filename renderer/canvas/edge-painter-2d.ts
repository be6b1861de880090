// Draws edges into a 2D context, one path for each look.
import { controlAbscissas, type EdgeGeometry } from './edge-geometry.ts';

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
export const SELECTED_EDGE_WIDTH = 2;
const DASH = [5, 4];

/**
 * Selection wins over hovering. A hovered provenance edge has look 1 and so bucket 4.
 */
export function edgeBucket(edge: EdgeGeometry, selected: string | null, hovered: string | null): number {
  const look = edge.id === selected ? 2 : edge.id === hovered ? 1 : 0;
  return edge.purpose === 'provenance' || edge.purpose === 'association' ? look + 3 : look;
}

/**
 * The remainder by 3 drops the dashed half again: bucket 4 gives 1, the hover colour.
 */
export const bucketColour = (style: EdgeStyle, bucket: number): string =>
  [style.normal, style.hover, style.selected][bucket % 3]!;

export const bucketWidth = (style: EdgeStyle, bucket: number): number =>
  bucket % 3 === 2 ? SELECTED_EDGE_WIDTH : style.width;

export function paintEdges2d(
  context: CanvasRenderingContext2D,
  items: readonly EdgePaintItem[],
  style: EdgeStyle,
): void {
  context.lineCap = 'round';
  context.lineJoin = 'round';
  // A stroke has one colour, width and dash, so the edges of a bucket share a path and are stroked
  // together. Later buckets lie on top: selected over hovered over plain, and dashed ones over all
  // solid ones.
  for (let bucket = 0; bucket < EDGE_BUCKETS; bucket += 1) {
    let isEmpty = true;
    for (const item of items) {
      if (item.bucket !== bucket) continue;
      // Without a new path the curves of the bucket before would be stroked again in this one's
      // look.
      if (isEmpty) context.beginPath();
      isEmpty = false;
      const { edge } = item;
      const [cx1, cx2] = controlAbscissas(edge);
      context.moveTo(edge.sx, edge.sy);
      // Both control points keep the height of their end, so the curve leaves and arrives
      // horizontally.
      context.bezierCurveTo(cx1, edge.sy, cx2, edge.ty, edge.tx, edge.ty);
    }
    if (isEmpty) continue;
    context.setLineDash(bucket < 3 ? [] : DASH);
    context.strokeStyle = bucketColour(style, bucket);
    context.lineWidth = bucketWidth(style, bucket);
    context.stroke();
  }
  // The context is used again for the next picture, so the dash must not stay behind.
  context.setLineDash([]);
}
