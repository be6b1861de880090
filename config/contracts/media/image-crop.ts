// Where a crop cuts. Its settings are percentages of the picture; the preview and the cut take their pixels from here.
import { isWholeNumber, type JsonObject } from '../json-values.ts';
import { within } from '../values/number-grid.ts';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export type CropPercentages = { cropX: number; cropY: number; cropWidth: number; cropHeight: number };

export type CropHandle = 'move' | 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

const ASPECT = /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/;
/** A percentage that was divided out of a whole pixel comes back as that pixel. */
const ROUNDING_TOLERANCE = 1e-7;

/** Nothing for a crop of free shape. */
export function cropAspectRatio(aspect: unknown): number | undefined {
  const [, width = 0, height = 0] = (typeof aspect === 'string' && ASPECT.exec(aspect)) || [];
  return Number(width) > 0 && Number(height) > 0 ? Number(width) / Number(height) : undefined;
}

/** Whoever says only a shape, or one side, means it of the whole picture; the frame that a tool begins with is smaller. */
export function saidCrop(settings: JsonObject): JsonObject {
  if (Object.keys(settings).length === 0) return settings;
  const { cropX = 0, cropY = 0 } = settings;
  return { cropX, cropY, cropWidth: 100 - Number(cropX), cropHeight: 100 - Number(cropY), ...settings };
}

/** In whole pixels, inside the picture. */
export function imageCropRectangle(width: number, height: number, settings: JsonObject = {}): Rectangle {
  if (![width, height].every((side) => isWholeNumber(side) && side >= 1)) {
    throw new Error('IMAGE_CROP_DIMENSIONS_REQUIRED');
  }
  const box = cropBox(settings, { width, height });
  const frame = fittedFrame(box, settings);
  const across = centred(box.x, box.width, frame.width, width);
  const down = centred(box.y, box.height, frame.height, height);
  return { x: across.start, y: down.start, width: across.length, height: down.length };
}

/** The exact opposite, for a rectangle in pixels. */
export function cropRectangleSettings(rectangle: Rectangle, width: number, height: number): CropPercentages {
  const cropX = within((rectangle.x / width) * 100, 0, 100);
  const cropY = within((rectangle.y / height) * 100, 0, 100);
  const cropWidth = Math.min((rectangle.width / width) * 100, 100 - cropX);
  const cropHeight = Math.min((rectangle.height / height) * 100, 100 - cropY);
  return { cropX, cropY, cropWidth, cropHeight };
}

/**
 * The settings after a pointer has moved a handle by so many pixels. Nothing is rounded here, so that nothing adds up over
 * a gesture.
 */
export function resizeImageCrop<T extends JsonObject>(
  settings: T,
  { width, height }: Size,
  handle: CropHandle,
  dx: number,
  dy: number,
): T & CropPercentages {
  const frame = fittedFrame(cropBox(settings, { width, height }), settings);
  const ratio = cropAspectRatio(settings.cropAspect);
  const changed =
    handle === 'move'
      ? {
          ...frame,
          x: within(frame.x + dx, 0, width - frame.width),
          y: within(frame.y + dy, 0, height - frame.height),
        }
      : resized(
          pulled(frame.x, frame.width, width, direction(handle, 'w', 'e'), dx),
          pulled(frame.y, frame.height, height, direction(handle, 'n', 's'), dy),
          ratio,
          ratio !== undefined && Math.abs(dy) > Math.abs(dx / ratio),
        );
  return { ...settings, ...cropRectangleSettings(changed, width, height) };
}

/** The rectangle that the settings name, in pixels with fractions. */
function cropBox(settings: JsonObject, { width, height }: Size): Rectangle {
  const [x, y, across, down] = [
    settings.cropX ?? 10,
    settings.cropY ?? 10,
    settings.cropWidth ?? 80,
    settings.cropHeight ?? 80,
  ].map(Number) as [number, number, number, number];
  if (![x, y, across, down].every(Number.isFinite)) throw new Error('IMAGE_CROP_RECTANGLE_INVALID');
  const left = within(x, 0, 100);
  const top = within(y, 0, 100);
  return {
    x: (width * left) / 100,
    y: (height * top) / 100,
    width: (width * within(across, 0, 100 - left)) / 100,
    height: (height * within(down, 0, 100 - top)) / 100,
  };
}

/** The largest frame of the fixed shape in the middle of the box. */
function fittedFrame(box: Rectangle, { cropAspect }: JsonObject): Rectangle {
  const ratio = cropAspectRatio(cropAspect);
  if (ratio === undefined) return box;
  const width = Math.min(box.width, box.height * ratio);
  const height = Math.min(box.height, box.width / ratio);
  return { x: box.x + (box.width - width) / 2, y: box.y + (box.height - height) / 2, width, height };
}

/** The frame in the middle of the box in whole pixels, not rounded from a corner that has a fraction itself. */
function centred(boxStart: number, boxLength: number, frameLength: number, side: number) {
  const length = Math.max(1, wholePixels(frameLength));
  const room = Math.max(1, wholePixels(boxLength));
  const start = wholePixels(boxStart) + wholePixels((room - length) / 2);
  return { start: within(start, 0, side - length), length };
}

interface PulledSide {
  length: number;
  largest: number;
  direction: -1 | 0 | 1;
  /** Where the frame with this length begins: the opposite side stays, or the middle when this one isn't pulled. */
  startOf(length: number): number;
}

function pulled(start: number, length: number, side: number, direction: -1 | 0 | 1, by: number): PulledSide {
  const anchor = direction < 0 ? start + length : direction > 0 ? start : start + length / 2;
  const largest =
    direction < 0 ? anchor : direction > 0 ? side - anchor : 2 * Math.min(anchor, side - anchor);
  const startOf = (given: number) =>
    direction < 0 ? anchor - given : direction > 0 ? anchor : anchor - given / 2;
  return {
    length: direction === 0 ? length : Math.max(1, length + direction * by),
    largest,
    direction,
    startOf,
  };
}

function resized(
  across: PulledSide,
  down: PulledSide,
  ratio: number | undefined,
  isSteep: boolean,
): Rectangle {
  let width = Math.min(across.length, across.largest);
  let height = Math.min(down.length, down.largest);
  if (ratio !== undefined) {
    const followsHeight = across.direction === 0 || (down.direction !== 0 && isSteep);
    width = followsHeight ? down.length * ratio : across.length;
    height = width / ratio;
    const shrink = Math.min(1, across.largest / width, down.largest / height);
    width *= shrink;
    height *= shrink;
  }
  return { x: across.startOf(width), y: down.startOf(height), width, height };
}

function direction(handle: CropHandle, before: string, after: string): -1 | 0 | 1 {
  if (handle.includes(before)) return -1;
  return handle.includes(after) ? 1 : 0;
}

const wholePixels = (value: number): number => Math.floor(value + ROUNDING_TOLERANCE);
