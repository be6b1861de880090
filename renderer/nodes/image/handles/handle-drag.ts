// What a handle on the picture does to the settings of its tool. Settings are percentages of the picture, so that they mean the
// same at every zoom.
import type { Point, Size } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { type CropHandle, resizeImageCrop } from '../../../../config/contracts/media/image-crop.ts';
import {
  imageExtensionOutputGeometry,
  type OutpaintOutputGeometry,
  outpaintFields,
} from '../../../../config/contracts/media/image-processing/outpaint.ts';
import { quadOf, type TrackingQuad } from '../../../../config/contracts/media/video-tracking-recipe.ts';
import { normalizeImageWatermarkSettings } from '../../../../config/contracts/media/watermark.ts';
import { within } from '../../../../config/contracts/values/number-grid.ts';

export type ToolHandle = CropHandle | 'rotate';
export type Box = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;

export interface HandleTarget {
  tool: string;
  /** Of the picture, in pixels; nothing while it isn't known. */
  image?: Size;
  quad?: TrackingQuad;
}

/**
 * A snapshot from the beginning of the drag. Each move is worked out from it and not from the move
 * before, so rounding and limits don't add up, and going back to the start restores the old
 * values.
 */
export interface HandleDrag extends HandleTarget {
  handle: ToolHandle;
  start: Point;
  box: Box;
  /** What the whole picture measures on the screen. */
  span: Size;
  settings: JsonObject;
  watermark?: { center: Point; angle: number; distance: number };
}

export type HandleChange = { settings: JsonObject } | { quad: TrackingQuad };

export const USUAL_BORDER = 10;
const WIDEST_BORDER = 50;
const SMALLEST_MARK = 8;
const LARGEST_MARK = 240;
/**
 * In percent of the picture, for a crop whose picture size isn't known.
 */
const LEAST_CROP = 8;
/** Where a picture of unknown size counts as this wide. */
const ASSUMED_SIDE = 1000;
const CORNERS: readonly string[] = ['nw', 'ne', 'se', 'sw'];

const numberOf = (value: unknown, usual: number): number => (isFiniteNumber(value) ? value : usual);

/** How the extended picture is made up; nothing while the settings extend nothing. */
export function outpaintGeometry(settings: JsonObject, image?: Size): OutpaintOutputGeometry | undefined {
  if (!image) return undefined;
  try {
    return imageExtensionOutputGeometry(image.width, image.height, outpaintFields(settings));
  } catch {
    return undefined;
  }
}

/** `mark` is the box of the watermark, which turns and grows around its middle. */
export function beginHandleDrag(
  target: HandleTarget,
  handle: ToolHandle,
  start: Point,
  box: Box,
  settings: JsonObject,
  mark?: Box,
): HandleDrag | undefined {
  // `watermarkPatch` relies on the middle of the mark, so no drag begins without its box.
  if (target.tool === 'watermark' && !mark) return undefined;
  const extended = target.tool === 'outpaint' ? outpaintGeometry(settings, target.image) : undefined;
  // The box shows the extended picture, but borders are percentages of the inner one. With a box
  // 600 wide, an inner width of 1000 and an output width of 1200, the span is 500, so 50 pixels of
  // travel are 10 percent.
  const span = {
    width: extended ? (box.width * extended.inner.width) / extended.outputWidth : box.width,
    height: extended ? (box.height * extended.inner.height) / extended.outputHeight : box.height,
  };
  const drag = { ...target, handle, start, box, span, settings };
  if (!mark) return drag;
  const center = { x: mark.left + mark.width / 2, y: mark.top + mark.height / 2 };
  return { ...drag, watermark: { center, ...fromCenter(center, start) } };
}

function fromCenter(center: Point, { x, y }: Point): { angle: number; distance: number } {
  const [across, down] = [x - center.x, y - center.y];
  // The starting distance later divides the current one; the minimum of 1 prevents a division by
  // zero when the mark is grabbed exactly in its middle.
  return { angle: Math.atan2(down, across), distance: Math.max(1, Math.hypot(across, down)) };
}

/** `current` may have gained other settings since the drag began. */
export function dragHandle(drag: HandleDrag, pointer: Point, current: JsonObject): HandleChange | undefined {
  const { tool, handle, span, start, settings, image, quad } = drag;
  // Without an extent on the screen the percentages below would be infinite or not a number.
  if (span.width === 0 || span.height === 0) return undefined;
  const dx = ((pointer.x - start.x) / span.width) * 100;
  const dy = ((pointer.y - start.y) / span.height) * 100;
  if (tool === 'watermark') return { settings: { ...current, ...watermarkPatch(drag, pointer, dx, dy) } };
  if (tool === 'crop' && image && !quad) {
    // The shared crop function works in pixels of the picture: 5 percent of a width of 800 are 40.
    const by = { x: (dx * image.width) / 100, y: (dy * image.height) / 100 };
    const resized = resizeImageCrop(settings, image, handle as CropHandle, by.x, by.y);
    const { cropX, cropY, cropWidth, cropHeight } = resized;
    return { settings: { ...current, cropX, cropY, cropWidth, cropHeight } };
  }
  if (quad) return movedCorner(quad, handle, dx, dy);
  // A crop gets this far only while the size of the picture is unknown; the branches above have
  // taken the others.
  const patch =
    tool === 'crop' || tool === 'annotate'
      ? rectanglePatch(settings, handle, dx, dy, leastRectangle(tool, image))
      : borderPatch(settings, handle, dx, dy);
  return { settings: { ...current, ...patch } };
}

function watermarkPatch(
  { handle, box, settings, watermark }: HandleDrag,
  pointer: Point,
  dx: number,
  dy: number,
): JsonObject {
  const { center, angle, distance } = watermark!;
  // The position is read from where the mark is shown. Turning and scaling write it back as well,
  // so the middle stays in place even if no position was stored before.
  const x = within(((center.x - box.left) / box.width) * 100, 0, 100);
  const y = within(((center.y - box.top) / box.height) * 100, 0, 100);
  if (handle === 'move') {
    return { watermarkX: within(x + dx, 0, 100), watermarkY: within(y + dy, 0, 100) };
  }
  const now = fromCenter(center, pointer);
  const place = { watermarkX: x, watermarkY: y };
  if (handle === 'rotate') {
    const turn = ((now.angle - angle) * 180) / Math.PI;
    // On the screen y points down, so the measured angle grows clockwise, while the setting counts
    // the other way. From 0, a quarter turn clockwise gives -90.
    const turned = numberOf(settings.watermarkRotation, 0) - turn;
    // Rounding may reach 180, which is -180.
    const rotation = Math.round(((((turned + 180) % 360) + 360) % 360) - 180);
    // The `|| 0` also turns a negative zero from the rounding into a plain 0.
    return { watermarkRotation: rotation === 180 ? -180 : rotation || 0, ...place };
  }
  // It begins at the size that is shown, also before anybody has chosen one.
  const shown = Number(normalizeImageWatermarkSettings(settings).watermarkSize);
  // The size follows the ratio of the distances: a mark of 40 grabbed 50 pixels from its middle
  // and pulled to 75 becomes 60.
  const size = (shown * now.distance) / distance;
  return { watermarkSize: Math.round(within(size, SMALLEST_MARK, LARGEST_MARK)), ...place };
}

function movedCorner(
  quad: TrackingQuad,
  handle: ToolHandle,
  dx: number,
  dy: number,
): HandleChange | undefined {
  // The quad lists its corners in the order of `CORNERS`. Any other handle gives -1, for which
  // there is no corner, and so no change.
  const place = CORNERS.indexOf(handle);
  const corner = quad[place];
  if (!corner) return undefined;
  // Corners of a quad run from 0 to 1, unlike the percentages of the other settings.
  const moved = [within(corner[0] + dx / 100, 0, 1), within(corner[1] + dy / 100, 0, 1)];
  try {
    // `with` makes a copy, so the quad of the drag stays as it was for the next move. If `quadOf`
    // throws, this move changes nothing.
    return { quad: quadOf(quad.with(place, moved as [number, number])) };
  } catch {
    return undefined;
  }
}

function leastRectangle(tool: string, image?: Size): Size {
  if (tool === 'crop') return { width: LEAST_CROP, height: LEAST_CROP };
  const { width = ASSUMED_SIDE, height = ASSUMED_SIDE } = image ?? {};
  // One pixel of the picture as a percentage: 0.125 for a width of 800, and 0.1 when the size is
  // unknown.
  return { width: 100 / width, height: 100 / height };
}

export function selectedRectangle(settings: JsonObject) {
  return {
    x: numberOf(settings.cropX, 10),
    y: numberOf(settings.cropY, 10),
    width: numberOf(settings.cropWidth, 80),
    height: numberOf(settings.cropHeight, 80),
  };
}

function rectanglePatch(
  settings: JsonObject,
  handle: ToolHandle,
  dx: number,
  dy: number,
  least: Size,
): JsonObject {
  const { x, y, width, height } = selectedRectangle(settings);
  // Has to come before the edges are looked at: `move` contains an "e" and would otherwise pull
  // the right edge.
  if (handle === 'move') {
    return { cropX: within(x + dx, 0, 100 - width), cropY: within(y + dy, 0, 100 - height) };
  }
  const across = pulled(x, width, handle.includes('w'), handle.includes('e'), dx, least.width);
  const down = pulled(y, height, handle.includes('n'), handle.includes('s'), dy, least.height);
  return { cropX: across.start, cropWidth: across.length, cropY: down.start, cropHeight: down.length };
}

/** The opposite edge stays where it is. */
function pulled(start: number, length: number, isFirst: boolean, isLast: boolean, by: number, least: number) {
  if (isFirst) {
    const end = start + length;
    // With start 10, length 80 and least 8, a pull of 90 stops at 82 and leaves a length of 8. The
    // inner maximum keeps the upper limit from falling below zero.
    const next = within(start + by, 0, Math.max(0, end - least));
    return { start: next, length: end - next };
  }
  // The last edge can go no further than the picture, hence 100 minus the start; an axis that the
  // handle doesn't name keeps its length.
  return { start, length: isLast ? within(length + by, least, 100 - start) : length };
}

function borderPatch(settings: JsonObject, handle: ToolHandle, dx: number, dy: number): JsonObject {
  const border = (side: string, by: number) => ({
    [`outpaint${side}`]: within(numberOf(settings[`outpaint${side}`], USUAL_BORDER) + by, 0, WIDEST_BORDER),
  });
  // Pulling outwards enlarges a border, which for left and top means a negative movement: a left
  // border of 10 pulled 5 percent to the left becomes 15. A corner changes two sides at once.
  return {
    ...(handle.includes('w') && border('Left', -dx)),
    ...(handle.includes('e') && border('Right', dx)),
    ...(handle.includes('n') && border('Top', -dy)),
    ...(handle.includes('s') && border('Bottom', dy)),
  };
}
