// What lies around others: their box, and the frame that a group draws around its members.
import type { Box, Point, Size } from '../../contracts/canvas-document.ts';

export const PADDING = { x: 24, top: 48, bottom: 24 } as const;

/**
 * The padding goes outside the members, twice as deep above them as below. One member of 350x200
 * at (100, 100) gives a frame at (76, 52) of 398x272.
 */
export function frameAround(boxes: readonly Box[]): { position: Point; size: Size } {
  const { x, y, width, height } = boxAround(boxes);
  return {
    position: { x: x - PADDING.x, y: y - PADDING.top },
    size: { width: width + 2 * PADDING.x, height: height + PADDING.top + PADDING.bottom },
  };
}

export function boxAround(boxes: readonly Box[]): Box {
  // The first box replaces all four values. An empty list leaves them infinite, so callers need at
  // least one box.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of boxes) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}
