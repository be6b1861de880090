// The points of a stroke. A drawing may have thousands, so a fault says exactly where it is.
import { DRAWING_SCENE_LIMITS, type DrawingPathLayer } from './drawing-scene.ts';
import { drawingFault, isInRange } from './scene-checks.ts';

/**
 * Keeps a fault readable when the refused value is a long text or a large object.
 */
const MAX_SHOWN = 120;

/** `place` names the layer in a fault. */
export function normalizePoints(
  raw: unknown,
  place: string,
  { width, height }: { width: number; height: number },
): DrawingPathLayer['points'] {
  if (!Array.isArray(raw) || raw.length < DRAWING_SCENE_LIMITS.minPoints) {
    const actual = Array.isArray(raw) ? `数组长度 ${raw.length}` : shown(raw);
    throw drawingFault('drawing_line_too_short', { place, actual });
  }
  // `Array.from` also visits the holes of a sparse array, which `map` would skip, so a hole is
  // refused as undefined.
  return Array.from(raw, (point: unknown, index) => {
    const at = `${place}.points[${index}]`;
    if (point === undefined || point === null) {
      throw drawingFault('drawing_point_invalid', { place: at, actual: shown(point) });
    }
    // Only the first two values are taken: [5, 6, 7] becomes [5, 6].
    const [x, y] = [(point as unknown[])[0], (point as unknown[])[1]];
    // Both ends count as inside, measured in the layer's own box and not the scene's.
    if (!isInRange(x, [0, width])) {
      throw drawingFault('drawing_point_x_outside', { place: at, most: width, actual: shown(x) });
    }
    if (!isInRange(y, [0, height])) {
      throw drawingFault('drawing_point_y_outside', { place: at, most: height, actual: shown(y) });
    }
    return [x, y];
  });
}

/**
 * Numbers bypass JSON, which would show NaN as null. The outer `String` turns the undefined that
 * JSON gives for undefined into text.
 */
const shown = (value: unknown): string =>
  (typeof value === 'number' ? String(value) : String(JSON.stringify(value))).slice(0, MAX_SHOWN);
