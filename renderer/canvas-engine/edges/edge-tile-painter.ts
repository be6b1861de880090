// Edges as short straight lines, for the tiles of the GPU.

import type { ShapePainter } from '../raster/shape-painter.ts';
import { type EdgeGeometry, pointOnEdge } from '../scene/edge-geometry.ts';
import {
  bucketColour,
  bucketWidth,
  EDGE_BUCKETS,
  type EdgePaintItem,
  type EdgeStyle,
} from './edge-painter-2d.ts';

/**
 * Breaks edges into straight lines and hands them to a ShapePainter bucket by bucket, so that
 * hovered and selected edges come after plain ones of the same kind. Points from curvePoints are
 * joined by straight, and dashes cuts those pieces further. The result is cached by edge object,
 * for one density and dash state at a time, so an edge must be replaced, not changed in place.
 */
type Line = readonly [number, number, number, number];

const DRAWN = 5;
const SKIPPED = 4;
const MAX_DASHES = 2048;

export function createEdgeTilePainter() {
  // Held weakly, so the lines can go when their edge does.
  const cache = new WeakMap<EdgeGeometry, { density: number; dashed: boolean; lines: readonly Line[] }>();
  const linesOf = (edge: EdgeGeometry, density: number, dashed: boolean): readonly Line[] => {
    const known = cache.get(edge);
    if (known?.density === density && known.dashed === dashed) return known.lines;
    const lines = dashed ? dashes(curvePoints(edge, density)) : straight(curvePoints(edge, density));
    cache.set(edge, { density, dashed, lines });
    return lines;
  };
  return (
    painter: ShapePainter,
    items: readonly EdgePaintItem[],
    style: EdgeStyle,
    density: number,
  ): void => {
    for (let bucket = 0; bucket < EDGE_BUCKETS; bucket += 1) {
      const colour = bucketColour(style, bucket);
      const width = bucketWidth(style, bucket);
      for (const item of items) {
        if (item.bucket !== bucket) continue;
        for (const line of linesOf(item.edge, density, bucket >= 3)) painter.line(...line, width, colour);
      }
    }
  };
}

/** The larger a curve is on the screen, the more pieces it needs. */
export function curvePoints(edge: EdgeGeometry, density: number): [number, number][] {
  const length = Math.max(edge.right - edge.left, edge.bottom - edge.top);
  // A length of 200 at density 2 gives 20 * 1.25 = 25 pieces, thus 26 points. Tiny curves still
  // get 5 pieces, and huge ones stop at 64.
  const pieces = Math.min(64, Math.max(5, Math.ceil(Math.sqrt(length * density) * 1.25)));
  return Array.from({ length: pieces + 1 }, (_, index) => pointOnEdge(edge, index / pieces));
}

function straight(points: readonly [number, number][]): Line[] {
  // Dropping the first point shifts the index, so points[index] is the point before x, y.
  return points.slice(1).map(([x, y], index) => [...points[index]!, x, y]);
}

/** The pattern runs on from piece to piece. */
function dashes(points: readonly [number, number][]): Line[] {
  const lines: Line[] = [];
  let along = 0;
  for (const [x1, y1, x2, y2] of straight(points)) {
    const length = Math.hypot(x2 - x1, y2 - y1);
    const at = (distance: number) => [
      x1 + ((x2 - x1) * distance) / length,
      y1 + ((y2 - y1) * distance) / length,
    ];
    let from = 0;
    // A piece of length zero never enters the loop, so at doesn't divide by zero.
    while (from < length) {
      const phase = (along + from) % (DRAWN + SKIPPED);
      const isDrawn = phase < DRAWN;
      // At phase 3 a dash has 2 units left to draw; at phase 6 the gap has 3 left. Either ends
      // early where the piece ends.
      const to = Math.min(length, from + (isDrawn ? DRAWN : DRAWN + SKIPPED) - phase);
      if (isDrawn) lines.push([...at(from), ...at(to)] as unknown as Line);
      // A dash that crosses from one piece to the next counts twice.
      if (lines.length > MAX_DASHES) throw new Error('Dashed canvas path exceeds the geometry budget');
      // Rounding may leave a rest too small to count.
      from = Math.max(to, from + 1e-6);
    }
    along += length;
  }
  return lines;
}
