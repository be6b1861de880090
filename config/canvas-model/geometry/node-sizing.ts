// The footprint of a media node on the canvas, from the pixel size of its media.
import type { Size } from '../../contracts/canvas-document.ts';

const NODE_SIZE_MIN = 100;
const NODE_SIZE_MAX = 350;
export const NODE_MEDIA_HEIGHT_MAX = 900;

/** Nothing for media whose size is not known. */
export function computeNodeSize(width: unknown, height: unknown): Size | undefined {
  if (!isExtent(width) || !isExtent(height)) return undefined;
  const scaled = Math.round((NODE_SIZE_MAX * height) / width);
  return {
    width: NODE_SIZE_MAX,
    height: Math.min(Math.max(scaled, NODE_SIZE_MIN), NODE_MEDIA_HEIGHT_MAX),
  };
}

function isExtent(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}
