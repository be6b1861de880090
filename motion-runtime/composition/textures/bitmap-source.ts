// What has pixels of its own.
export type BitmapSource =
  HTMLImageElement | HTMLVideoElement | HTMLCanvasElement | ImageBitmap | OffscreenCanvas;

export const isBitmap = (source: unknown): source is BitmapSource =>
  source instanceof HTMLImageElement ||
  source instanceof HTMLVideoElement ||
  source instanceof HTMLCanvasElement ||
  source instanceof ImageBitmap ||
  source instanceof OffscreenCanvas;

/**
 * Images and videos answer with the pixels of their content, as their width and height would be
 * those on the page. Before an image has loaded or a video knows its format this gives 0 by 0.
 */
export function bitmapSize(source: BitmapSource): { width: number; height: number } {
  if (source instanceof HTMLImageElement) return { width: source.naturalWidth, height: source.naturalHeight };
  if (source instanceof HTMLVideoElement) return { width: source.videoWidth, height: source.videoHeight };
  return { width: source.width, height: source.height };
}
