// A picture extended beyond its borders: how far, and where the picture lies in the result.
import type { JsonObject } from '../../json-values.ts';
import { refused, requireWithin } from './checks.ts';
import { IMAGE_PROCESSING } from './table.ts';

export interface OutpaintFields {
  /**
   * The left and right margins are percentages of the picture's width, those at top and bottom of
   * its height, each from 0 to 50.
   */
  outpaintLeft: number;
  outpaintRight: number;
  outpaintTop: number;
  outpaintBottom: number;
  /**
   * One of 1, 1.5 or 2: the least size of the canvas as a multiple of the picture. It is not
   * multiplied with the margins.
   */
  outpaintScale: number;
  /** "free", or two numbers: "16:9". */
  outpaintAspect: string;
  /**
   * A key of outpaintLongEdges in the table.
   */
  outpaintResolution: string;
}

/** In whole pixels. Its text is compared: the order of the fields stays. */
export interface OutpaintGeometry {
  width: number;
  height: number;
  /**
   * Where the picture's upper left corner lies on the canvas, before any scaling to the output.
   */
  left: number;
  top: number;
  sourceWidth: number;
  sourceHeight: number;
  outputWidth: number;
  outputHeight: number;
}

export interface OutpaintOutputGeometry extends OutpaintGeometry {
  version: 1;
  /**
   * The place of the picture within the output, in output pixels, whereas left and top remain in
   * canvas pixels.
   */
  inner: { x: number; y: number; width: number; height: number };
  sourceResampled: boolean;
  resampling: 'lanczos';
}

/**
 * Decimals are allowed, as in "2.35:1"; signs, spaces and exponents are not.
 */
const ASPECT = /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/;
const LONGEST_PROMPT = 16_000;

/**
 * Fills in defaults for what is undefined; null gets none. The prompt is checked here but is not
 * part of the result.
 */
export function outpaintFields(settings: JsonObject): OutpaintFields {
  const { prompt, outpaintScale = 1, outpaintAspect = 'free', outpaintResolution = 'source' } = settings;
  if (prompt !== undefined && (typeof prompt !== 'string' || prompt.length > LONGEST_PROMPT)) {
    throw refused('outpaint_words_invalid');
  }
  const { outpaintLeft = 10, outpaintRight = 10, outpaintTop = 10, outpaintBottom = 10 } = settings;
  const margins = [outpaintLeft, outpaintRight, outpaintTop, outpaintBottom].map((margin) =>
    requireWithin(margin, 0, 50, 'outpaint_margin_out_of_range'),
  ) as [number, number, number, number];
  if (outpaintScale !== 1 && outpaintScale !== 1.5 && outpaintScale !== 2)
    throw refused('outpaint_scale_unknown');
  if (!isAspect(outpaintAspect)) throw refused('outpaint_format_unknown');
  // hasOwn rather than in, so that an inherited name such as "toString" does not pass as a
  // resolution.
  if (
    typeof outpaintResolution !== 'string' ||
    !Object.hasOwn(IMAGE_PROCESSING.outpaintLongEdges, outpaintResolution)
  ) {
    throw refused('outpaint_resolution_unknown');
  }
  // Nothing would be added in this case. A fixed format is let through because it may still
  // enlarge the canvas; whether it does is known only with the picture's size, in
  // imageExtensionGeometry.
  if (margins.every((margin) => margin === 0) && outpaintScale === 1 && outpaintAspect === 'free') {
    throw refused('outpaint_border_required');
  }
  const [left, right, top, bottom] = margins;
  return {
    outpaintLeft: left,
    outpaintRight: right,
    outpaintTop: top,
    outpaintBottom: bottom,
    outpaintScale,
    outpaintAspect,
    outpaintResolution,
  };
}

/** Works in the pixels of the picture; only the output has another resolution. */
export function imageExtensionGeometry(
  width: number,
  height: number,
  recipe: OutpaintFields,
): OutpaintGeometry {
  const { maximumSide, maximumPixels, outpaintLongEdges } = IMAGE_PROCESSING;
  if (![width, height].every((side) => Number.isInteger(side) && side >= 1 && side <= maximumSide)) {
    throw refused('outpaint_picture_size_invalid');
  }
  const left = Math.round((width * recipe.outpaintLeft) / 100);
  const right = Math.round((width * recipe.outpaintRight) / 100);
  const top = Math.round((height * recipe.outpaintTop) / 100);
  const bottom = Math.round((height * recipe.outpaintBottom) / 100);
  // The larger demand wins on each axis. A picture 1000 wide with 10 percent margins needs 1200;
  // scale 1 keeps 1200, scale 1.5 raises it to 1500. The format is applied last.
  const canvas = inAspect(
    Math.max(width + left + right, Math.round(width * recipe.outpaintScale)),
    Math.max(height + top + bottom, Math.round(height * recipe.outpaintScale)),
    recipe.outpaintAspect,
  );
  // Happens when the picture already has the wanted format, or when it is so small that its
  // margins round to nothing: 10 percent of 4 pixels is 0.
  const isUnchanged = canvas.width === width && canvas.height === height;
  const isTooLarge =
    Math.max(canvas.width, canvas.height) > maximumSide || canvas.width * canvas.height > maximumPixels;
  if (isUnchanged || isTooLarge) throw refused('outpaint_size_invalid');
  const longEdge = outpaintLongEdges[recipe.outpaintResolution];
  const longer = Math.max(canvas.width, canvas.height);
  // Without a long edge the output is the canvas itself. Otherwise both sides scale alike: 1200 by
  // 960 with a long edge of 2000 becomes 2000 by 1600. The minimum of 1 keeps a very thin side
  // from vanishing.
  const outputWidth = longEdge ? Math.max(1, Math.round((canvas.width * longEdge) / longer)) : canvas.width;
  const outputHeight = longEdge
    ? Math.max(1, Math.round((canvas.height * longEdge) / longer))
    : canvas.height;
  // The canvas passed this limit above, but a long edge can enlarge it beyond that.
  if (outputWidth * outputHeight > maximumPixels) throw refused('outpaint_result_too_large');
  // Space beyond the margins is shared equally, and an odd pixel goes to the right or bottom. On a
  // canvas of 1500, a width of 1000 with margins of 100 leaves 300, so left is 100 + 150 = 250.
  return {
    ...canvas,
    left: left + Math.floor((canvas.width - width - left - right) / 2),
    top: top + Math.floor((canvas.height - height - top - bottom) / 2),
    sourceWidth: width,
    sourceHeight: height,
    outputWidth,
    outputHeight,
  };
}

export function imageExtensionOutputGeometry(
  width: number,
  height: number,
  recipe: OutpaintFields,
): OutpaintOutputGeometry {
  const geometry = imageExtensionGeometry(width, height, recipe);
  // Positions are scaled, and sizes follow as differences, so the inner edges fall where the
  // canvas edges round to. From 1200 to 2000, a picture from 100 to 1100 lies at 167 to 1833 and
  // is 1666 wide; scaling its width alone would give 1667.
  const across = (place: number) => Math.round((place * geometry.outputWidth) / geometry.width);
  const down = (place: number) => Math.round((place * geometry.outputHeight) / geometry.height);
  const [x, y] = [across(geometry.left), down(geometry.top)];
  const inner = {
    x,
    y,
    width: across(geometry.left + width) - x,
    height: down(geometry.top + height) - y,
  };
  // A strong reduction can round both edges of a narrow picture to the same pixel.
  if (inner.width <= 0 || inner.height <= 0) throw refused('outpaint_result_too_small');
  // Stays false when the output has the canvas size, because then every position maps to itself.
  const sourceResampled = inner.width !== width || inner.height !== height;
  return { ...geometry, version: 1, inner, sourceResampled, resampling: 'lanczos' };
}

function isAspect(value: unknown): value is string {
  if (value === 'free') return true;
  // The first entry of a match is the whole text and is dropped. No match leaves no sides, which
  // the length test must catch, since every is true for an empty list.
  const [, ...sides] = (typeof value === 'string' && ASPECT.exec(value)) || [];
  return sides.length === 2 && sides.every((side) => Number(side) > 0 && Number(side) <= 100);
}

/** The canvas only grows. One division, at the end: two would be a pixel off for some sizes. */
function inAspect(width: number, height: number, aspect: string): { width: number; height: number } {
  if (aspect === 'free') return { width, height };
  const [a, b] = aspect.split(':').map(Number) as [number, number];
  // The canvas is too narrow, so only the width grows: 1200 by 960 at 16:9 becomes 1707 by 960. At
  // 1:1 the last line raises the height instead, to 1200 by 1200. Rounding up keeps the side from
  // falling short.
  if (width / height < a / b) return { width: Math.ceil((height * a) / b), height };
  return { width, height: Math.ceil((width * b) / a) };
}
