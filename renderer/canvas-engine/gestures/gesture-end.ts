// What a pointer gesture on the canvas does once the pointer lifts.
import type { Box, CanvasViewport, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { type Corner, canvasToScreenPoint, clientToCanvasPoint } from '../../model/viewport/viewport-math.ts';
import { keptRatio } from '../cards/card-overview.ts';
import type { CanvasScene } from '../scene/canvas-scene.ts';
import type { Rect } from '../scene/rect-index.ts';
import { toggleListItem } from './canvas-interaction.ts';
import { type ConnectionCallbacks, connectNodes } from './connect-nodes.ts';
import { findConnectionTargetAt, findNodeAtPoint } from './point-queries.ts';

/**
 * The code tests these by their letters: includes('e') holds for 'e', 'ne' and 'se', and a length
 * of one tells a side from a corner.
 */
export type ResizeHandle = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

/**
 * The start is in client pixels, the bounds are the host's corner at the press. Start and view
 * belong together: whoever replaces one must replace the other, as rebased does, or the distances
 * come out wrong.
 */
export interface CanvasGesture {
  kind: 'link' | 'node' | 'resize' | 'blank';
  /** The node that the gesture began on. */
  node?: string;
  /** The selection when it began, or the nodes on the move. */
  ids: readonly string[];
  additive: boolean;
  edge?: ResizeHandle;
  moved: boolean;
  start: Point;
  bounds: Corner;
  view: CanvasViewport;
}

export interface GestureCallbacks extends ConnectionCallbacks {
  /** The point is where the pointer lifted: nodes may be dropped into a group there. */
  onMoveNodes(ids: readonly string[], dx: number, dy: number, point: Point): void;
  /**
   * Goes before onNodeSize: where both are given, just this one is called. A pull at the left or
   * top side also changes the position, which a size can't tell.
   */
  onNodeRect?(id: string, rect: Box): void;
  onNodeSize?(id: string, size: Size): void;
}

/**
 * In canvas units. A card with a shorter side than this takes that side as its limit, so it
 * doesn't jump in size when first pulled.
 */
const LEAST_RESIZED_SIDE = 80;

export function finishCanvasGesture(
  gesture: CanvasGesture,
  client: Point,
  properties: GestureCallbacks,
  scene: CanvasScene,
  hitEdge: (client: Point) => string | undefined,
  selectEdge: (id: string | null) => void,
): void {
  const point = clientToCanvasPoint(client.x, client.y, gesture.bounds, gesture.view);
  // Pixels become canvas units: 50 pixels at zoom 0.5 are a move by 100.
  const dx = (client.x - gesture.start.x) / gesture.view.zoom;
  const dy = (client.y - gesture.start.y) / gesture.view.zoom;
  const { node, moved, additive, ids } = gesture;

  if (gesture.kind === 'link' && node) {
    // A card of the scene goes first; the document is searched where the scene has none. A click
    // has no target, and connectNodes is told so by moved.
    const target = moved
      ? (scene.hit(point)?.node.id ?? findConnectionTargetAt(scene.document, node, point))
      : undefined;
    connectNodes(properties, node, target, client, moved);
  } else if (gesture.kind === 'node' && node) {
    // An additive click does nothing here, since onUp has already toggled the node.
    if (moved) properties.onMoveNodes(ids, dx, dy, point);
    else if (!additive) properties.onSelectionChange([node]);
  } else if (gesture.kind === 'resize' && node) {
    const card = scene.byId.get(node);
    if (!moved || !card || !gesture.edge) return;
    const rect = resizedRect(card, gesture.edge, dx, dy, keptRatio(card.node));
    // Within a drag this pair lies inside the one that takeUp opened and onUp closes.
    properties.onEditBegin();
    try {
      if (properties.onNodeRect) properties.onNodeRect(node, rect);
      else properties.onNodeSize?.(node, { width: rect.width, height: rect.height });
    } finally {
      properties.onEditEnd();
    }
  } else if (gesture.kind === 'blank') {
    if (moved) selectWithin(marqueeRect(gesture, point));
    else clickBlank();
  }

  function selectWithin(rect: Rect): void {
    const found = scene.query(rect).map((card) => card.node.id);
    // A plain frame around nothing leaves the selection alone. An additive one joins both lists
    // without duplicates: [a, b] and [b, c] give [a, b, c].
    if (found.length === 0 && !additive) return;
    properties.onSelectionChange(additive ? [...new Set([...ids, ...found])] : found);
  }

  function clickBlank(): void {
    const edge = hitEdge(client);
    selectEdge(edge ?? null);
    // A click on an edge leaves the selected nodes as they are.
    if (edge) return;
    const found = findNodeAtPoint(scene.document, point);
    if (!found) properties.onSelectionChange([]);
    else properties.onSelectionChange(additive ? toggleListItem(ids, found) : [found]);
  }
}

/**
 * Sorts the corners, so the frame may be drawn in any direction: from (100, 100) to (40, 160)
 * gives left 40, top 100, right 100, bottom 160. The point must come from the same view as the
 * gesture's.
 */
export function marqueeRect({ start, bounds, view }: CanvasGesture, point: Point): Rect {
  const from = clientToCanvasPoint(start.x, start.y, bounds, view);
  return {
    left: Math.min(from.x, point.x),
    top: Math.min(from.y, point.y),
    right: Math.max(from.x, point.x),
    bottom: Math.max(from.y, point.y),
  };
}

const CORNER = 16;

/** Of a card, as a path with its round corners. */
export function outlineOnScreen({ left, top, right, bottom }: Rect, view: CanvasViewport): string {
  const from = canvasToScreenPoint(left, top, view);
  const [width, height] = [(right - left) * view.zoom, (bottom - top) * view.zoom];
  // With at most half of each side, the straight parts can't turn negative. A card of 200 by 100
  // at zoom 0.5 is 100 by 50 on screen, with a radius of 8 and straight parts of 84 and 34.
  const r = Math.min(CORNER * view.zoom, width / 2, height / 2);
  const [across, down] = [width - 2 * r, height - 2 * r];
  const corner = (x: number, y: number) => `a${r} ${r} 0 0 1 ${x * r} ${y * r}`;
  return `M${from.x + r} ${from.y}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}z`;
}

/** The side or corner follows the pointer; the opposite one stays. With a ratio the other sides follow. */
export function resizedRect(
  card: Rect & Size,
  handle: ResizeHandle,
  dx: number,
  dy: number,
  ratio?: number,
): Box {
  const least = Math.min(LEAST_RESIZED_SIDE, card.width, card.height);
  const width = handle.includes('e') ? card.width + dx : handle.includes('w') ? card.width - dx : card.width;
  const height = handle.includes('s')
    ? card.height + dy
    : handle.includes('n')
      ? card.height - dy
      : card.height;
  const rect = ratio
    ? inShape({ width, height }, handle, least, ratio)
    : { width: Math.max(least, Math.round(width)), height: Math.max(least, Math.round(height)) };
  // The position comes from the final size, after limits and rounding, so the opposite side stays
  // put. A card from 0 to 200 pulled by 'w' with dx 50 gets width 150 and x 50.
  return {
    x: handle.includes('w') ? card.right - rect.width : card.left,
    y: handle.includes('n') ? card.bottom - rect.height : card.top,
    ...rect,
  };
}

function inShape({ width, height }: Size, handle: ResizeHandle, least: number, ratio: number): Size {
  const fromHeight = height * ratio;
  const isUpright = handle === 'n' || handle === 's';
  const wanted = isUpright ? fromHeight : handle.length === 1 ? width : Math.max(width, fromHeight);
  // Neither side may fall below the limit: with least 80, a ratio of 2 needs a width of 160 for a
  // height of 80, and a ratio of 0.5 needs 80 for 160.
  const across = Math.max(wanted, least, least * ratio);
  return { width: Math.round(across), height: Math.round(across / ratio) };
}
