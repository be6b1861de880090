// Pictures of the canvas reach beyond the surface, so that a moving view finds them painted.
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import type { Rect } from '../scene/rect-index.ts';

export interface SurfaceFrame {
  width: number;
  height: number;
  dpr: number;
}

export const RASTER_MARGIN = 200;

/** The canvas units that the surface shows, and a margin of screen pixels around it. */
export function visibleRect(frame: SurfaceFrame, { x, y, zoom }: CanvasViewport, margin: number): Rect {
  return {
    left: (-x - margin) / zoom,
    top: (-y - margin) / zoom,
    right: (frame.width - x + margin) / zoom,
    bottom: (frame.height - y + margin) / zoom,
  };
}

export const sameFrame = (one: SurfaceFrame, other: SurfaceFrame): boolean =>
  one.width === other.width && one.height === other.height && one.dpr === other.dpr;

/** Sizes and places a canvas inside the world element for the frame, clears it and sets it to canvas units. */
export function beginRaster(
  canvas: HTMLCanvasElement,
  context: CanvasRenderingContext2D,
  frame: SurfaceFrame,
  { x, y, zoom }: CanvasViewport,
): number {
  const width = frame.width + 2 * RASTER_MARGIN;
  const height = frame.height + 2 * RASTER_MARGIN;
  const pixels = { width: Math.round(width * frame.dpr), height: Math.round(height * frame.dpr) };
  if (canvas.width !== pixels.width || canvas.height !== pixels.height) {
    Object.assign(canvas, pixels);
    canvas.style.width = `${width}px`;
    canvas.style.height = `${height}px`;
  }
  canvas.style.transform = rasterTransform(x, y, zoom);
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.clearRect(0, 0, pixels.width, pixels.height);
  const scale = zoom * frame.dpr;
  context.setTransform(scale, 0, 0, scale, (x + RASTER_MARGIN) * frame.dpr, (y + RASTER_MARGIN) * frame.dpr);
  return pixels.width * pixels.height;
}

/** Nothing stands on it: it takes no memory, and costs no frame, until `beginRaster`. */
export function emptyRaster(canvas: HTMLCanvasElement): void {
  if (canvas.width > 0) Object.assign(canvas, { width: 0, height: 0 });
}

export const rasterTransform = (x: number, y: number, zoom: number): string =>
  `translate(${(-x - RASTER_MARGIN) / zoom}px,${(-y - RASTER_MARGIN) / zoom}px) scale(${1 / zoom})`;
