// The part of a picture or video that an edit is about: a rectangle, what was brushed over, or a range of colour.
import { hasOnly, isObject, type JsonObject } from '../../json-values.ts';
import { refused, requireWithin } from './checks.ts';
import { eraseFields, pointOf, strokesSchema } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

const { annotation, eraseMaskPadding } = IMAGE_PROCESSING;

/** What an edit is told to look for in the picture that marks the selection. */
export const imageAnnotationGuidanceColor = annotation.guidanceColor;

/** A selection is valid settings for itself. */
export function normalizeImageAnnotationSelection(settings: unknown = {}): JsonObject {
  if (!isObject(settings)) throw refused('region_invalid');
  // The names allowed are those of the schema, so a property added there is accepted here as well,
  // though `selectionFields` still has to pass it on.
  if (!hasOnly(settings, Object.keys(imageAnnotationSelectionSchema().properties))) {
    throw refused('region_setting_unknown');
  }
  return selectionFields(settings);
}

/**
 * Gives back only the fields of the chosen mode and drops those of the others without a word.
 * Unknown names aren't refused here: that is done by `normalizeImageAnnotationSelection` before it
 * calls this.
 */
export function selectionFields(settings: JsonObject): JsonObject {
  const mode = settings.annotationSelectionMode ?? annotation.defaultSelectionMode;
  // The table decides which modes exist. One that is added there without a branch below would be
  // treated as a range of colour.
  if (!annotation.selectionModes.some(({ value }) => value === mode)) {
    throw refused('region_mode_unknown');
  }
  if (mode === 'rectangle') return rectangleFields(settings);
  if (mode === 'brush') {
    // This padding hides the module's constant of the same name, which holds the bounds. Left out,
    // it is 0.
    const { maskStrokes, eraseMaskPadding = 0 } = settings;
    const brushed = eraseFields({ maskStrokes, eraseMaskPadding });
    const { maskStrokes: strokes, eraseMaskPadding: padding } = brushed;
    return { annotationSelectionMode: mode, maskStrokes: strokes, eraseMaskPadding: padding };
  }
  return { annotationSelectionMode: mode, ...colorFields(settings) };
}

function rectangleFields(settings: JsonObject): JsonObject {
  // Left out, the sides give the frame that `cropBox` begins with too: 10 to 90 percent both ways.
  const { cropX = 10, cropY = 10, cropWidth = 80, cropHeight = 80 } = settings;
  const [x, y, width, height] = [cropX, cropY, cropWidth, cropHeight].map((side) =>
    requireWithin(side, 0, 100, 'region_frame_out_of_range'),
  ) as [number, number, number, number];
  // Each side may be within range and the frame still reach outside: 60 + 50 is 110. A width or
  // height of 0 passes the range above and is refused here.
  if (width <= 0 || height <= 0 || x + width > 100 || y + height > 100) {
    throw refused('region_frame_outside');
  }
  // Handed on as given, with the defaults filled in; nothing is rounded or moved into the picture.
  return { cropX, cropY, cropWidth, cropHeight };
}

function colorFields(settings: JsonObject): JsonObject {
  const { annotationColorSeed: seed, annotationColorContiguous = false } = settings;
  // The first check rules out other names, the count a missing one: a seed with only `x` has one
  // key.
  if (!hasOnly(seed, ['x', 'y']) || Object.keys(seed).length !== 2) {
    throw refused('region_colour_required');
  }
  const annotationColorSeed = pointOf(seed, 'region_colour_x_outside', 'region_colour_y_outside');
  const { minimum, maximum, default: usual } = annotation.colorTolerance;
  // The default is written into the result, so what is stored doesn't depend on a later change of
  // the table.
  const { annotationColorTolerance = usual } = settings;
  requireWithin(annotationColorTolerance, minimum, maximum, 'region_tolerance_out_of_range');
  // The range above lets fractions through, so whole numbers need a check of their own.
  if (!Number.isInteger(annotationColorTolerance)) throw refused('region_tolerance_not_whole');
  if (typeof annotationColorContiguous !== 'boolean') throw refused('region_neighbours_switch_invalid');
  return { annotationColorSeed, annotationColorTolerance, annotationColorContiguous };
}

/**
 * Describes each field by itself. What depends on several fields stays with the code: a frame that
 * reaches outside, or a colour mode without a seed, fits this schema and is refused only by
 * `selectionFields`.
 */
export function imageAnnotationSelectionSchema(): JsonObject & { properties: JsonObject } {
  // One object shared by all the percentages below, so changing it in place would change every one
  // of them. Its minimum of 0 also holds for width and height, where `rectangleFields` wants more
  // than 0.
  const percent = { type: 'number', minimum: 0, maximum: 100 };
  const integer = (bounds: { minimum: number; maximum: number }, usual: number) => ({
    type: 'integer',
    minimum: bounds.minimum,
    maximum: bounds.maximum,
    default: usual,
  });
  const strokes =
    'Ordered repair/keep strokes in original-source percent coordinates; the existing brush geometry and total point bound apply.';
  return {
    type: 'object',
    additionalProperties: false,
    properties: {
      annotationSelectionMode: {
        type: 'string',
        enum: annotation.selectionModes.map(({ value }) => value),
        default: annotation.defaultSelectionMode,
      },
      cropX: percent,
      cropY: percent,
      cropWidth: percent,
      cropHeight: percent,
      maskStrokes: strokesSchema(strokes),
      eraseMaskPadding: integer(eraseMaskPadding, 0),
      annotationColorSeed: {
        type: 'object',
        properties: { x: percent, y: percent },
        required: ['x', 'y'],
        additionalProperties: false,
      },
      annotationColorTolerance: integer(annotation.colorTolerance, annotation.colorTolerance.default),
      annotationColorContiguous: { type: 'boolean', default: false },
    },
  };
}
