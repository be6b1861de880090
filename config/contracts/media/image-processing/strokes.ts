// Brush strokes over a picture: those that mark what is erased, and those that correct a mask.
import { hasOnly, isObject, type JsonObject, objectOf } from '../../json-values.ts';
import { type PictureSettingFault, refused, requireWithin } from './checks.ts';
import { IMAGE_PROCESSING } from './table.ts';

/** Points are percentages of the picture; the size is that of the editor's brush. */
export interface MaskStroke {
  mode: 'keep' | 'erase';
  size: number;
  points: { x: number; y: number }[];
}

/**
 * Both kinds of strokes and the schema take their limits from these two, so a change here moves
 * them together.
 */
const SMALLEST_BRUSH = 8;
const LARGEST_BRUSH = 96;

export function eraseFields(settings: JsonObject): { eraseMaskPadding: number; maskStrokes: MaskStroke[] } {
  const { minimum, maximum, default: usual } = IMAGE_PROCESSING.eraseMaskPadding;
  // The usual padding is written into the recipe and passes the same checks as a given one, so
  // that leaving it out and naming it come to the same text.
  const given = settings.eraseMaskPadding === undefined ? usual : settings.eraseMaskPadding;
  const eraseMaskPadding = requireWithin(given, minimum, maximum, 'erase_padding_out_of_range');
  if (!Number.isInteger(eraseMaskPadding)) throw refused('erase_padding_not_whole');
  return { eraseMaskPadding, maskStrokes: eraseStrokes(settings.maskStrokes) };
}

function eraseStrokes(given: unknown): MaskStroke[] {
  // An empty list is refused here, as there would be nothing to erase; correctionStrokes accepts
  // one.
  if (!Array.isArray(given) || given.length === 0 || given.length > IMAGE_PROCESSING.maximumStrokes) {
    throw refused('erase_strokes_required');
  }
  // One counter serves the whole list, so the limit holds for the sum over all strokes, not for
  // each.
  const count = pointCounter('erase_points_limit');
  return given.map((stroke: unknown) => {
    if (!isStroke(stroke)) throw refused('erase_stroke_invalid');
    // Counted before the points are converted, so a stroke that exceeds the limit is refused
    // without walking its points.
    count(stroke.points);
    const size = requireWithin(stroke.size, SMALLEST_BRUSH, LARGEST_BRUSH, 'brush_size_out_of_range');
    // Each point is built anew: { y: 2, x: 1, p: 3 } becomes { x: 1, y: 2 }. That drops other
    // fields and fixes the order, on which the comparison of recipes as text depends.
    const points = stroke.points.map((point) =>
      pointOf(objectOf(point), 'stroke_point_x_outside', 'stroke_point_y_outside'),
    );
    return { mode: stroke.mode, size, points };
  });
}

/** Stricter than the others: these belong to a mask that is kept, and carry nothing else. */
export function correctionStrokes(given: unknown): MaskStroke[] {
  if (!Array.isArray(given) || given.length > IMAGE_PROCESSING.maximumStrokes) {
    throw refused('correction_strokes_limit');
  }
  const count = pointCounter('correction_points_limit');
  return given.map((stroke: unknown) => {
    // Counts before the shape is checked, so too many points are told as such even if the stroke
    // has another fault. The stroke may still be anything at this moment, hence the guard.
    count(isObject(stroke) ? stroke.points : undefined);
    // A field too many is refused here, where eraseStrokes would silently drop it.
    if (!hasOnly(stroke, ['mode', 'size', 'points']) || !isStroke(stroke))
      throw refused('correction_stroke_invalid');
    const size = requireWithin(stroke.size, SMALLEST_BRUSH, LARGEST_BRUSH, 'brush_size_out_of_range');
    return { mode: stroke.mode, size, points: stroke.points.map(correctionPoint) };
  });
}

function correctionPoint(point: unknown): { x: number; y: number } {
  if (!hasOnly(point, ['x', 'y'])) throw refused('correction_point_invalid');
  return pointOf(point, 'correction_point_x_outside', 'correction_point_y_outside');
}

/**
 * The two faults let each caller name its own kind of point. x is checked first, so a point that
 * is outside both ways is told by its x.
 */
export const pointOf = (
  { x, y }: JsonObject,
  across: PictureSettingFault,
  down: PictureSettingFault,
): { x: number; y: number } => ({
  x: requireWithin(x, 0, 100, across),
  y: requireWithin(y, 0, 100, down),
});

/**
 * Proves only the mode and that there are points. The size and each point remain unknown, and the
 * callers have to check them before use.
 */
function isStroke(stroke: unknown): stroke is { mode: MaskStroke['mode']; size: unknown; points: unknown[] } {
  return (
    isObject(stroke) &&
    (stroke.mode === 'erase' || stroke.mode === 'keep') &&
    Array.isArray(stroke.points) &&
    stroke.points.length > 0
  );
}

/**
 * The total lives in the returned function and is never reset, so each list needs a counter of its
 * own. Exactly the maximum passes; what is no list counts as zero and is left to the shape check.
 */
function pointCounter(fault: PictureSettingFault): (points: unknown) => void {
  let total = 0;
  return (points) => {
    total += Array.isArray(points) ? points.length : 0;
    if (total > IMAGE_PROCESSING.maximumPoints) throw refused(fault);
  };
}

/**
 * States the same limits as the checks above, for whoever writes strokes from a schema. Its
 * maximum of points holds for a single stroke; the sum over all strokes is checked only by
 * pointCounter.
 */
export function strokesSchema(description: string): JsonObject {
  const coordinate = (side: string) => ({
    type: 'number',
    minimum: 0,
    maximum: 100,
    description: `Percent of source ${side}; NOT pixels or normalized 0..1.`,
  });
  const point = {
    type: 'object',
    properties: { x: coordinate('width'), y: coordinate('height') },
    required: ['x', 'y'],
    additionalProperties: false,
  };
  const stroke = {
    type: 'object',
    properties: {
      mode: { type: 'string', enum: ['keep', 'erase'] },
      size: { type: 'number', minimum: SMALLEST_BRUSH, maximum: LARGEST_BRUSH },
      points: { type: 'array', minItems: 1, maxItems: IMAGE_PROCESSING.maximumPoints, items: point },
    },
    required: ['mode', 'size', 'points'],
    additionalProperties: false,
  };
  return { type: 'array', maxItems: IMAGE_PROCESSING.maximumStrokes, items: stroke, description };
}
