// How sharp the preview of a text or table is drawn.
import type { Size } from '../../../config/contracts/canvas-document.ts';

const BAND = { least: 0.25, most: 0.6, tolerance: 1e-9 };
const FAR_SIDE = 256;
const NEAR_SIDE = 2048;
const TABLE_SHARPNESS = 1.75;

/** Raster pixels for each canvas unit. Within the band it follows the zoom; outside, a small picture will do. */
export function overviewRatio(size: Size, dpr: number, zoom: number | undefined, isTable: boolean): number {
  const longer = Math.max(size.width, size.height, 1);
  const base = Math.min(dpr, 2, FAR_SIDE / longer);
  const isInBand =
    zoom !== undefined && zoom >= BAND.least - BAND.tolerance && zoom <= BAND.most + BAND.tolerance;
  if (!isInBand) return base;
  const sharp = zoom * Math.min(dpr, 2);
  const ratio = isTable ? Math.min(zoom * TABLE_SHARPNESS * Math.min(dpr, 2), Math.max(base, sharp)) : sharp;
  return Math.min(ratio, NEAR_SIDE / longer);
}

const SHARPER = 1.16;
const REPORT_FROM = 1.12;

/**
 * The zoom that previews are drawn for. While a gesture zooms within the band it is a little more than needed, and is
 * not renewed for small changes or on the way out.
 */
export function nextOverviewZoom(zoom: number, moving: boolean, last: number | null): number | null {
  if (last !== null && moving && zoom <= last * REPORT_FROM) return last;
  const isInBand = zoom >= BAND.least && zoom <= BAND.most;
  return moving && isInBand ? Math.min(BAND.most, zoom * SHARPER) : zoom;
}
