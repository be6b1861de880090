/*
 * Finds the shift that brings a floating rectangle to a free place near where it was. The clamped
 * position is tried first, then places beside, above and below the obstacles. If none of them
 * fits, the rectangle goes under the lowest obstacle.
 */
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';

export interface FloatingRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** How far a floating panel must move to lie inside the bounds and beside the obstacles. */
export function placeFloatingRect(
  rect: FloatingRect,
  bounds: FloatingRect,
  obstacles: readonly FloatingRect[],
  margin = 8,
  clampVertical = false,
): Point {
  const leastLeft = bounds.left + margin;
  // A rectangle wider than the bounds would put the greatest left below the least; it then stands
  // at the left margin.
  const mostLeft = Math.max(leastLeft, bounds.left + bounds.width - margin - rect.width);
  const leastTop = bounds.top + margin;
  const mostTop = Math.max(leastTop, bounds.top + bounds.height - margin - rect.height);
  const left = within(rect.left, leastLeft, mostLeft);
  const top = clampVertical ? within(rect.top, leastTop, mostTop) : rect.top;
  const moveTo = (x: number, y: number): Point => ({ x: x - rect.left, y: y - rect.top });
  const isFree = (x: number, y: number) =>
    !obstacles.some((obstacle) => overlaps({ ...rect, left: x, top: y }, obstacle));
  if (isFree(left, top)) return moveTo(left, top);

  // With a margin of 8, an obstacle from 100 to 150 offers a 40 wide rectangle the lefts 158 and
  // 52.
  const lefts = [
    left,
    ...obstacles.flatMap((o) => [o.left + o.width + margin, o.left - rect.width - margin]),
  ];
  const tops = [top, ...obstacles.flatMap((o) => [o.top - rect.height - margin, o.top + o.height + margin])];
  const distance = (x: number, y: number) => Math.hypot(x - left, y - rect.top);
  // Places on the same row win over nearer ones on another row; distance decides among the rest.
  const [nearest] = lefts
    .flatMap((x) => tops.map((y) => ({ x, y })))
    .filter(
      ({ x, y }) =>
        x >= leastLeft &&
        x <= mostLeft &&
        y >= leastTop &&
        y + rect.height <= bounds.top + bounds.height - margin &&
        isFree(x, y),
    )
    .sort(
      (one, other) =>
        Number(one.y !== top) - Number(other.y !== top) ||
        distance(one.x, one.y) - distance(other.x, other.y),
    );
  if (nearest) return moveTo(nearest.x, nearest.y);
  // Obstacles can't be empty here, as the first place would have been free. The bounds aren't
  // checked again.
  return moveTo(left, Math.max(...obstacles.map((o) => o.top + o.height)) + margin);
}

/**
 * Rectangles that just touch don't overlap.
 */
export function overlaps(one: FloatingRect, other: FloatingRect): boolean {
  return (
    one.left < other.left + other.width &&
    one.left + one.width > other.left &&
    one.top < other.top + other.height &&
    one.top + one.height > other.top
  );
}
