/*
 * Turns a width or height in pixels into crop settings, by way of the current pixel rectangle and
 * back.
 */
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  cropAspectRatio,
  cropRectangleSettings,
  imageCropRectangle,
} from '../../../../config/contracts/media/image-crop.ts';

/** The settings that cut exactly so many pixels, around the same middle. A fixed shape decides the other side. */
export function cropOfSize(settings: JsonObject, image: Size, wanted: Partial<Size>): JsonObject {
  const before = imageCropRectangle(image.width, image.height, settings);
  const ratio = cropAspectRatio(settings.cropAspect);
  // A side that was not asked for starts from the present crop.
  let { width = before.width, height = before.height } = wanted;
  // In 16:9 a height of 1080 gives a width of 1920. If both sides are given, the width decides.
  if (ratio !== undefined && wanted.width !== undefined) height = Math.ceil(width / ratio);
  else if (ratio !== undefined) width = Math.ceil(height * ratio);
  width = Math.min(width, image.width);
  height = Math.min(height, image.height);
  // Going from 200 to 100 pixels at start 100 moves the start to 150. At the border the cut is
  // pushed back inside. The sides have to be limited to the picture first, or side - next could be
  // negative.
  const place = (start: number, length: number, next: number, side: number) =>
    Math.min(side - next, Math.max(0, Math.round(start + (length - next) / 2)));
  const cut = {
    x: place(before.x, before.width, width, image.width),
    y: place(before.y, before.height, height, image.height),
    width,
    height,
  };
  return { ...settings, ...cropRectangleSettings(cut, image.width, image.height) };
}
