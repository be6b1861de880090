// A project's view from one start to the next. It keeps the canvas point at the centre, so that a window of
// another size opens on the same place.
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import { isObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { recall, remember } from '../../backend/stored-text.ts';
import { MAX_ZOOM, MIN_ZOOM } from './viewport-math.ts';

/**
 * The centre is in canvas units, not screen pixels. The window's size isn't kept, as the reader
 * brings its own.
 */
interface CanvasViewportRecord {
  version: 1;
  centerX: number;
  centerY: number;
  zoom: number;
}

const storageKey = (key: string): string => `quillion:viewport:v1:${key}`;

export function persistCanvasViewport(
  key: string,
  { x, y, zoom }: CanvasViewport,
  width: number,
  height: number,
): void {
  // With width 800, x -100 and zoom 2, centerX is (400 + 100) / 2 = 250.
  const record: CanvasViewportRecord = {
    version: 1,
    centerX: (width / 2 - x) / zoom,
    centerY: (height / 2 - y) / zoom,
    zoom,
  };
  // JSON turns NaN and Infinity into null, so a centre that came out of a zoom of 0 is refused on
  // reading.
  remember(storageKey(key), JSON.stringify(record));
}

export function restoreCanvasViewport(
  key: string,
  fallback: CanvasViewport,
  width: number,
  height: number,
): CanvasViewport {
  const record = readRecord(key);
  if (!record) return fallback;
  const { centerX, centerY, zoom } = record;
  // The inverse of the sums above: at width 1000, centre 250 and zoom 2 give x = 500 - 500 = 0,
  // which puts canvas point 250 in the middle again.
  return { x: width / 2 - centerX * zoom, y: height / 2 - centerY * zoom, zoom };
}

function readRecord(key: string): CanvasViewportRecord | null {
  const record = parsedJson(recall(storageKey(key)) ?? '');
  return isRecord(record) ? record : null;
}

/**
 * One bad field refuses the whole record. A zoom out of range isn't clamped, so the caller gets
 * its fallback.
 */
function isRecord(value: unknown): value is CanvasViewportRecord {
  if (!isObject(value)) return false;
  const { version, centerX, centerY, zoom } = value;
  return (
    version === 1 &&
    Number.isFinite(centerX) &&
    Number.isFinite(centerY) &&
    typeof zoom === 'number' &&
    zoom >= MIN_ZOOM &&
    zoom <= MAX_ZOOM
  );
}
