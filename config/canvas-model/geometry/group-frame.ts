// The frame that a group draws around its members.
import type { Box, Point, Size } from '../../contracts/canvas-document.ts';

export const PADDING = { x: 24, top: 48, bottom: 24 } as const;

export function frameAround(boxes: readonly Box[]): { position: Point; size: Size } {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of boxes) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return {
    position: { x: left - PADDING.x, y: top - PADDING.top },
    size: { width: right - left + 2 * PADDING.x, height: bottom - top + PADDING.top + PADDING.bottom },
  };
}
