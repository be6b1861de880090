// How far into a picture one looks, and at which part of it.
import type { Size } from '../../../../config/contracts/canvas-document.ts';

export interface PreviewView {
  scale: number;
  x: number;
  y: number;
}

export interface PreviewRoom {
  /** The picture as it is laid out at scale 1. */
  image: Size;
  viewport: Size;
}

export const INITIAL_VIEW: PreviewView = { scale: 1, x: 0, y: 0 };
export const SMALLEST_SCALE = 0.5;
export const LARGEST_SCALE = 8;
export const ZOOM_STEP = 1.2;

/** The picture never leaves the viewport, nor gives up more of it than it must. */
export function movedView(view: PreviewView, x: number, y: number, room: PreviewRoom): PreviewView {
  const bound = (image: number, viewport: number) => Math.max(0, (image * view.scale - viewport) / 2);
  const within = (value: number, most: number) => Math.min(most, Math.max(-most, value)) || 0;
  return {
    scale: view.scale,
    x: within(x, bound(room.image.width, room.viewport.width)),
    y: within(y, bound(room.image.height, room.viewport.height)),
  };
}

export function zoomedView(view: PreviewView, factor: number, room: PreviewRoom): PreviewView {
  const scale = Math.min(LARGEST_SCALE, Math.max(SMALLEST_SCALE, view.scale * factor));
  const share = scale / view.scale;
  return movedView({ ...view, scale }, view.x * share, view.y * share, room);
}

export interface FittedPlacement {
  left: number;
  top: number;
  width: number;
  height: number;
  right: 'auto';
  bottom: 'auto';
}

/** As large as it fits, in the middle. */
export function fittedPlacement(size: Size, room: Size): FittedPlacement {
  const scale = Math.min(room.width / size.width, room.height / size.height);
  const [width, height] = [size.width * scale, size.height * scale];
  return {
    left: (room.width - width) / 2,
    top: (room.height - height) / 2,
    width,
    height,
    right: 'auto',
    bottom: 'auto',
  };
}

/** Where a picture lies on the canvas that it is extended to, in the same units as the canvas. */
export interface ExtendedCanvas extends Size {
  left: number;
  top: number;
}

/** While borders are pulled, the picture stays where it was and the canvas grows around it. */
export function heldPlacement(
  canvas: ExtendedCanvas,
  before: { canvas: ExtendedCanvas; placement: FittedPlacement },
): FittedPlacement {
  const scale = before.placement.width / before.canvas.width;
  return {
    ...before.placement,
    left: before.placement.left + (before.canvas.left - canvas.left) * scale,
    top: before.placement.top + (before.canvas.top - canvas.top) * scale,
    width: canvas.width * scale,
    height: canvas.height * scale,
  };
}
