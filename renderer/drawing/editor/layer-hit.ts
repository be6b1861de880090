// Which layer lies under the pointer.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import {
  type DrawingFrameLayer,
  type DrawingScene,
  drawingFrame,
} from '../../../config/contracts/drawingAnimation.ts';

/** The topmost one at this moment. `reach` is how many pixels of the scene a thin line may be missed by. */
export function layerUnder(
  scene: DrawingScene,
  time: number,
  point: Point,
  reach: number,
): string | undefined {
  // Layers are tested in the pose they have at this time, from the last one back, as later ones
  // lie over earlier ones. One with opacity 0 is passed over, so a click reaches what can be seen
  // behind it.
  return drawingFrame(scene, time).findLast((layer) => layer.opacity > 0 && isHit(layer, point, reach))?.id;
}

function isHit(layer: DrawingFrameLayer, point: Point, reach: number): boolean {
  const { width, height, scale } = layer;
  const { x, y } = inBox(layer, point);
  if (layer.type === 'path') {
    const { points, strokeWidth, fill } = layer;
    if (fill && isInside(points, x, y)) return true;
    // Half the stroke lies on either side of the line. The reach is in scene pixels and is divided
    // by the scale to match the points: stroke 4, reach 6 and scale 2 give max(2, 3) = 3.
    const limit = Math.max(strokeWidth / 2, reach / scale);
    // A filled outline is closed by repeating its first point, so that its last edge can be hit as
    // well.
    const lines = fill ? [...points, points[0]!] : points;
    return lines.some((to, index) => index > 0 && distanceToLine(lines[index - 1]!, to, x, y) <= limit);
  }
  // Both axes are mapped to -1..1 around the centre. In a box of 100 by 50 the point (100, 25)
  // gives 1 and hits, the corner (0, 0) gives 2 and misses.
  if (layer.type === 'ellipse') return ((2 * x) / width - 1) ** 2 + ((2 * y) / height - 1) ** 2 <= 1;
  return x >= 0 && y >= 0 && x <= width && y <= height;
}

/** The point as the layer itself counts, from the top left corner of its box. */
function inBox({ x, y, rotation, scale, width, height }: DrawingFrameLayer, point: Point): Point {
  // Undoes the layer's rotation around x and y, the centre of its box. With the centre at (200,
  // 100), rotation 90, scale 2 and a box of 100 by 50, the scene point (200, 140) becomes (70,
  // 25).
  const turn = (-rotation * Math.PI) / 180;
  const [dx, dy] = [point.x - x, point.y - y];
  return {
    x: (dx * Math.cos(turn) - dy * Math.sin(turn)) / scale + width / 2,
    y: (dx * Math.sin(turn) + dy * Math.cos(turn)) / scale + height / 2,
  };
}

type Pair = readonly [x: number, y: number];

function distanceToLine([ax, ay]: Pair, [bx, by]: Pair, x: number, y: number): number {
  const [dx, dy] = [bx - ax, by - ay];
  const length = dx * dx + dy * dy;
  // How far along the line the nearest point lies, held to 0..1 so that the ends count and not the
  // endless line. From (0, 0) to (10, 0), the point (13, 4) gives 1.3, cut to 1, and a distance of
  // 5. Two equal points would divide by zero, hence the 0.
  const along = length === 0 ? 0 : Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / length));
  return Math.hypot(x - ax - along * dx, y - ay - along * dy);
}

function isInside(points: readonly Pair[], x: number, y: number): boolean {
  let inside = false;
  points.forEach(([ax, ay], index) => {
    // Index 0 reads at(-1), the last point, which closes the outline.
    const [bx, by] = points.at(index - 1)!;
    // Counts the edges to the right of the point; an odd number means inside. A level edge fails
    // the first test, so by - ay is never zero in the division.
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) inside = !inside;
  });
  return inside;
}
