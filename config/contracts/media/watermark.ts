// Where a watermark stands, in pixels of the picture or video: the preview and the result take it from here.
import { failure } from '../failure.ts';
import { isPositiveWhole, type JsonObject } from '../json-values.ts';
import type { Size } from './image-crop.ts';

export interface WatermarkPlacement {
  /** Aligned 0, 0.5 or 1: the mark's left, middle or right (top, middle or bottom) lies there. */
  anchor: { x: number; y: number; alignX: number; alignY: number };
  /** As on the keys of a numeric pad. */
  alignment: number;
  /**
   * From 0 to 400 pixels, already brought into bounds.
   */
  padding: number;
  /** Whether it was put somewhere by hand. */
  free: boolean;
  /** The middle of each mark of a tiled one, row by row. */
  positions: { x: number; y: number }[];
}

const COLOR = /^#[0-9a-f]{6}$/i;

/** Stands on a picture when nothing was written. */
export const USUAL_IMAGE_WATERMARK = '@ Fabrio';

/** The same on a film, in the reader's language. */
export const USUAL_VIDEO_WATERMARK = '@ 水印文案';

/**
 * Applied by normalizeVideoWatermarkSettings alone. The placement has fallbacks of its own, and
 * for the spacing on a video that is 40, not 120.
 */
const VIDEO_DEFAULTS = {
  watermarkText: USUAL_VIDEO_WATERMARK,
  watermarkFont: 'Inter',
  watermarkWeight: 400,
  watermarkColor: '#000000',
  watermarkSize: 48,
  watermarkOpacity: 100,
  watermarkRotation: 0,
  watermarkLayout: 'tile',
  watermarkPosition: 'br',
  watermarkPadding: 28,
  watermarkSpacing: 120,
  watermarkShadow: false,
  watermarkShadowBlur: 6,
};

/**
 * A map rather than a plain object, so any value can be looked up and a name such as constructor
 * finds nothing.
 */
const ALIGNMENTS: ReadonlyMap<unknown, readonly [alignX: number, alignY: number, alignment: number]> =
  new Map(
    Object.entries({
      tl: [0, 0, 7],
      tc: [0.5, 0, 8],
      tr: [1, 0, 9],
      ml: [0, 0.5, 4],
      mc: [0.5, 0.5, 5],
      mr: [1, 0.5, 6],
      bl: [0, 1, 1],
      bc: [0.5, 1, 2],
      br: [1, 1, 3],
    } as Record<string, [number, number, number]>),
  );

/**
 * Settings it doesn't know pass through unchanged. The weight comes out as text, the size and the
 * opacity as numbers.
 */
export function normalizeImageWatermarkSettings(settings: JsonObject = {}): JsonObject {
  const { watermarkFont, watermarkColor } = settings;
  return {
    ...settings,
    watermarkFont: String(watermarkFont ?? '').trim() || 'sans',
    watermarkWeight: String(numberWithin(settings.watermarkWeight, 600, 100, 900)),
    watermarkColor: COLOR.test(String(watermarkColor)) ? watermarkColor : '#ffffff',
    watermarkSize: numberWithin(settings.watermarkSize, 32, 8, 240),
    watermarkOpacity: numberWithin(settings.watermarkOpacity, 70, 0, 100),
  };
}

/**
 * Brings nothing into bounds. A key that is given as undefined still replaces its default.
 */
export const normalizeVideoWatermarkSettings = (settings: JsonObject = {}): JsonObject => ({
  ...VIDEO_DEFAULTS,
  ...settings,
});

export function mediaWatermarkPlacement(
  settings: JsonObject,
  { width, height }: Size,
  kind: 'image' | 'video' = 'video',
): WatermarkPlacement {
  if (![width, height].every((side) => isPositiveWhole(side))) {
    throw failure('watermark_source_size_invalid');
  }
  const padding = numberWithin(settings.watermarkPadding, 28, 0, 400);
  // An unknown or absent position counts as br.
  const [alignX, alignY, alignment] =
    ALIGNMENTS.get(settings.watermarkPosition) ?? (ALIGNMENTS.get('br') as [number, number, number]);
  const place = freePlace(settings);
  // A free place is a percentage of each side: x 25 on a width of 400 gives 100. The padding plays
  // no part then.
  const anchor = place
    ? { x: (width * place.x) / 100, y: (height * place.y) / 100, alignX: 0.5, alignY: 0.5 }
    : { x: anchored(alignX, width, padding), y: anchored(alignY, height, padding), alignX, alignY };
  // Tiles get the anchor only when it was put by hand; otherwise the grid starts by itself and
  // ignores the position.
  const positions =
    settings.watermarkLayout === 'tile'
      ? tiles(settings, { width, height }, kind, place ? anchor : undefined)
      : [];
  return { anchor, alignment, padding, free: place !== undefined, positions };
}

/** Reads texts of numbers too; what can't be read counts as absent. */
function numberWithin(value: unknown, fallback: number, minimum: number, maximum: number): number {
  const number = value === undefined || value === null ? fallback : Number(value);
  // Infinity takes the fallback too, instead of the nearest bound.
  return Math.min(maximum, Math.max(minimum, Number.isFinite(number) ? number : fallback));
}

function freePlace({ watermarkX: x, watermarkY: y }: JsonObject): { x: number; y: number } | undefined {
  // Null counts as absent, 0 doesn't. If just one of the two is given, the check below throws.
  if ((x ?? y ?? undefined) === undefined) return undefined;
  const isPercentage = (value: unknown): value is number =>
    typeof value === 'number' && value >= 0 && value <= 100;
  if (isPercentage(x) && isPercentage(y)) return { x, y };
  throw failure('watermark_place_invalid');
}

/**
 * For a length of 400 and a padding of 28 the results are 28, 200 and 372. The middle ignores the
 * padding.
 */
function anchored(align: number, length: number, padding: number): number {
  if (align === 0.5) return length / 2;
  return align === 0 ? padding : length - padding;
}

function tiles(
  settings: JsonObject,
  { width, height }: Size,
  kind: 'image' | 'video',
  through: { x: number; y: number } | undefined,
): { x: number; y: number }[] {
  const spacing = numberWithin(settings.watermarkSpacing, kind === 'image' ? 120 : 40, 40, 400);
  // The floors keep marks apart at small spacings: 40 would give 112 and 62, so 220 and 130 hold
  // instead.
  const stepX = Math.max(220, Math.round(spacing * 2.8));
  const stepY = Math.max(130, Math.round(spacing * 1.55));
  // Half a step from the edge, or the middle when the picture is smaller than a step, so that at
  // least one mark is placed.
  const first = (length: number, step: number) => Math.min(Math.round(step / 2), Math.round(length / 2));
  // The remainder moves the grid so that it runs through the chosen place: with x at 600 and a
  // step of 336 it starts at 264, and the next mark is at 600.
  const columns = stepsUpTo(width, through ? through.x % stepX : first(width, stepX), stepX);
  const rows = stepsUpTo(height, through ? through.y % stepY : first(height, stepY), stepY);
  return rows.flatMap((y) => columns.map((x) => ({ x, y })));
}

/**
 * A place at the end itself is left out. The step must be above 0 or the loop wouldn't finish; the
 * floors in tiles see to that.
 */
function stepsUpTo(end: number, first: number, step: number): number[] {
  const places: number[] = [];
  for (let place = first; place < end; place += step) places.push(place);
  return places;
}
