// Screen and canvas coordinates: a canvas point p is drawn at p × zoom + (x, y).
import type { Box, CanvasViewport, Point, Size } from '../../../config/contracts/canvas-document.ts';

/** Hundreds of cards are seen at once. */
export const MIN_ZOOM = 0.02;
export const MAX_ZOOM = 4;

/** What lies over the edges of the view, in screen pixels. */
export interface Insets {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export type Corner = Pick<DOMRect, 'left' | 'top'>;

export const clampNumber = (value: number, min: number, max: number): number =>
  Math.min(Math.max(value, min), max);

export function sameViewport(one: CanvasViewport, other: CanvasViewport): boolean {
  return Object.is(one.x, other.x) && Object.is(one.y, other.y) && Object.is(one.zoom, other.zoom);
}

export function screenToCanvasPoint(screenX: number, screenY: number, viewport: CanvasViewport): Point {
  return { x: (screenX - viewport.x) / viewport.zoom, y: (screenY - viewport.y) / viewport.zoom };
}

export function clientToCanvasPoint(
  clientX: number,
  clientY: number,
  element: Corner,
  viewport: CanvasViewport,
): Point {
  return screenToCanvasPoint(clientX - element.left, clientY - element.top, viewport);
}

export function canvasToScreenPoint(x: number, y: number, viewport: CanvasViewport): Point {
  return { x: x * viewport.zoom + viewport.x, y: y * viewport.zoom + viewport.y };
}

/** The canvas point under the screen point stays where it is. */
export function zoomViewportAt(
  viewport: CanvasViewport,
  zoom: number,
  screenX: number,
  screenY: number,
  minZoom = MIN_ZOOM,
): CanvasViewport {
  const next = clampNumber(zoom, minZoom, MAX_ZOOM);
  const point = screenToCanvasPoint(screenX, screenY, viewport);
  return { x: screenX - point.x * next, y: screenY - point.y * next, zoom: next };
}

export function visibleCanvasBox(viewport: CanvasViewport, screen: Size): Box {
  const { x, y } = screenToCanvasPoint(0, 0, viewport);
  return { x, y, width: screen.width / viewport.zoom, height: screen.height / viewport.zoom };
}

/** Shows the box whole and in the middle of what is free, never larger than life unless told so. */
export function viewportFitting(
  box: Box,
  screen: Size,
  margin: number | Insets,
  minZoom = MIN_ZOOM,
  maxZoom = 1,
): CanvasViewport {
  const { left, top, right, bottom } =
    typeof margin === 'number' ? { left: margin, top: margin, right: margin, bottom: margin } : margin;
  const free = { width: screen.width - left - right, height: screen.height - top - bottom };
  const zoom = clampNumber(Math.min(free.width / box.width, free.height / box.height), minZoom, maxZoom);
  return {
    x: left + free.width / 2 - (box.x + box.width / 2) * zoom,
    y: top + free.height / 2 - (box.y + box.height / 2) * zoom,
    zoom,
  };
}

export const hasRoomFor = (
  box: Size,
  zoom: number,
  screen: Size,
  { left, top, right, bottom }: Insets,
): boolean =>
  box.width * zoom <= screen.width - left - right && box.height * zoom <= screen.height - top - bottom;

/** A box larger than the free area shows its upper left corner. */
export function viewportRevealing(
  box: { left: number; top: number; right: number; bottom: number },
  viewport: CanvasViewport,
  screen: Size,
  insets: Insets,
): CanvasViewport {
  const shift = (from: number, to: number, least: number, most: number): number =>
    from < least || to - from > most - least ? least - from : to > most ? most - to : 0;
  const { x, y, zoom } = viewport;
  const dx = shift(box.left * zoom + x, box.right * zoom + x, insets.left, screen.width - insets.right);
  const dy = shift(box.top * zoom + y, box.bottom * zoom + y, insets.top, screen.height - insets.bottom);
  return { x: x + dx, y: y + dy, zoom };
}
