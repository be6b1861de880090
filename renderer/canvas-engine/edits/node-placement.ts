// Where a new node goes.

import * as canvasPlacementProtocol from '../../../config/canvas-model/geometry/derived-placement.ts';
import {
  canvasModeOf,
  nodePosition,
  nodeSizeForMode,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type {
  Box,
  CanvasDocument,
  CanvasViewport,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import { clampNumber, visibleCanvasBox } from '../../model/viewport/viewport-math.ts';

export { canvasPlacementProtocol };

const GAP = 32;
/**
 * Keeps the search grid from getting too fine for small nodes: a width of 40 with a gap of 32
 * would step by 72, and steps by 96 instead.
 */
const LEAST_STEP = 96;
/**
 * Stands in for the size of a node that has none, so that it still takes up room.
 */
const UNSIZED: Size = { width: 350, height: 200 };

/** The first free spot near the point and inside the bounds; when they are full, one beside all nodes. */
export function placeNodeNear(
  document: CanvasDocument,
  point: Point,
  size: Size,
  bounds: Box,
  gap = GAP,
): Point {
  const occupied = topLevelRects(document);
  // Keeps the whole node inside the bounds. One larger than the bounds is held at their top left
  // corner, because the room left is never less than zero.
  const inBounds = ({ x, y }: Point): Point => ({
    x: clampNumber(x, bounds.x, bounds.x + Math.max(0, bounds.width - size.width)),
    y: clampNumber(y, bounds.y, bounds.y + Math.max(0, bounds.height - size.height)),
  });
  // Exactly one gap apart counts as free: beside a node at x 0 and 100 wide, with a gap of 32, x
  // 132 is allowed and 131 is not.
  const isFree = ({ x, y }: Point): boolean =>
    !occupied.some(
      (other) =>
        x < other.x + other.w + gap &&
        x + size.width > other.x - gap &&
        y < other.y + other.h + gap &&
        y + size.height > other.y - gap,
    );

  const wanted = inBounds(point);
  if (isFree(wanted)) return wanted;
  const across = Math.max(LEAST_STEP, size.width + gap);
  const down = Math.max(LEAST_STEP, size.height + gap);
  // The last column needs no gap after it, so one gap is added to the width. Bounds 1200 wide and
  // a node of 350 give 1232 / 382, so three columns.
  const columns = Math.max(1, Math.floor((bounds.width + gap) / across));
  const rows = Math.max(1, Math.floor((bounds.height + gap) / down));
  // Searched row by row from the top left corner, so the spot found need not be the one closest to
  // the point.
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      const candidate = inBounds({ x: bounds.x + column * across, y: bounds.y + row * down });
      if (isFree(candidate)) return candidate;
    }
  }

  const mode = canvasModeOf(document);
  const rects = document.nodes
    .filter((node) => !node.parentId && node.position)
    .map((node) => {
      const { width: w, height: h } = nodeSizeForMode(node, mode);
      return { ...nodePosition(node, mode), w, h };
    });
  // The bounds are not passed on, so this spot may lie outside them.
  return canvasPlacementProtocol.findFreePositionForRects(rects, size, { gap });
}

export function placeNodeInViewport(
  document: CanvasDocument,
  size: Size,
  viewport: CanvasViewport,
  screenSize: Size,
): Point {
  const visible = visibleCanvasBox(viewport, screenSize);
  // Centres the node itself, not its corner: in a visible width of 1000, a node of 350 starts 325
  // from the left edge.
  const centred = {
    x: visible.x + (visible.width - size.width) / 2,
    y: visible.y + (visible.height - size.height) / 2,
  };
  return placeNodeNear(document, centred, size, visible);
}

export function findFreeNodePosition(document: CanvasDocument, anchor: Point, size: Size, gap = GAP): Point {
  return canvasPlacementProtocol.findFreePositionFromAnchor(anchor, size, topLevelRects(document), { gap });
}

/** Down or across from the anchor, whichever is nearer: on a full canvas one of them may lead far away. */
export function findNearestFreePosition(document: CanvasDocument, anchor: Point, size: Size): Point {
  const occupied = topLevelRects(document);
  const [down, across] = (['y', 'x'] as const).map((shiftAxis) =>
    canvasPlacementProtocol.findFreePositionFromAnchor(anchor, size, occupied, { gap: GAP, shiftAxis }),
  ) as [Point, Point];
  // Compares how far each search had to shift. If down needs 400 and across 150, across wins; a
  // tie goes down.
  return down.y - anchor.y <= across.x - anchor.x ? down : across;
}

function topLevelRects(document: CanvasDocument): canvasPlacementProtocol.PlacementRect[] {
  // Nodes inside a group are left out, as only top-level ones count as obstacles. Sides are at
  // least 1, so a node of zero size still blocks its spot.
  return document.nodes
    .filter((node) => !node.parentId && node.position)
    .map(({ position, size = UNSIZED }) => ({
      x: position.x,
      y: position.y,
      w: Math.max(1, size.width),
      h: Math.max(1, size.height),
    }));
}
