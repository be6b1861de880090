/*
 * Finds room for a new card 80 to the right of an existing node, in the document's current mode.
 */
import type { CanvasDocument, CanvasNode, Point, Size } from '../../contracts/canvas-document.ts';
import { findFreePositionFromAnchor } from './derived-placement.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from './node-geometry.ts';
import { rectsInMode } from './node-placement.ts';

const GAP = 80;

/** Where a card has room that was made from another one: to its right. */
export function placeBesideNode(document: CanvasDocument, node: CanvasNode, size: Size): Point {
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(node, mode);
  const occupied = rectsInMode(document, mode);
  const anchor = { x: x + nodeBoxSize(node, mode).width + GAP, y };
  // Without a shift limit the search only moves right and passes each rectangle at most once, so
  // one round more than there are rectangles is enough.
  return findFreePositionFromAnchor(anchor, size, occupied, { gap: GAP, maxIterations: occupied.length + 1 });
}
