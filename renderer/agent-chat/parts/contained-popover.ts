// The room that a popover has, and how far it must move to be in it.

export interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

const MARGIN = 8;

export function containedIn(boundary: Box, page: Box) {
  const room = {
    left: Math.max(boundary.left, page.left) + MARGIN,
    top: Math.max(boundary.top, page.top) + MARGIN,
    right: Math.min(boundary.right, page.right) - MARGIN,
    bottom: Math.min(boundary.bottom, page.bottom) - MARGIN,
  };
  return {
    width: Math.max(0, Math.floor(room.right - room.left)),
    height: Math.max(0, Math.floor(room.bottom - room.top)),
    shiftFor: (popover: Box) => ({
      x: shift(popover.left, popover.right, room.left, room.right),
      y: shift(popover.top, popover.bottom, room.top, room.bottom),
    }),
  };
}

/** What is too large keeps its beginning inside. */
function shift(start: number, end: number, from: number, to: number): number {
  if (start < from || end - start > to - from) return Math.round(from - start);
  return end > to ? Math.round(to - end) : 0;
}
