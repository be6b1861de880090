// What agents are told about the settings that find the subject of a picture.
import type { JsonObject } from '../../json-values.ts';
import { BACKEND_PATTERN, MOST_HINTS, WIDEST_EDGE } from './foreground.ts';
import { strokesSchema } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

const { maximumPoints, foreground } = IMAGE_PROCESSING;

/**
 * The point limit is filled in from the table when the module loads, so the sentence agents read
 * follows a change of the table without an edit here.
 */
const STROKES = `At most ${maximumPoints} points in total. size is the UI brush scale, not source pixels. With foregroundRefine false only the painted brush footprint changes alpha; a closed path neither fills its interior nor selects an object. With foregroundRefine true the selection and matting adapter takes sampled point hints and the whole brush footprint as hard foreground and background constraints. Do not imitate an object's contour with broad sweeps or long paths across a boundary: the segmentation tool decides the boundary. Other alpha pixels may change during refinement.`;

/**
 * A schema for this one object cannot state rules about its neighbours, so the need for
 * foregroundRefine and the ban on non-empty strokes stand here as prose. hintedSelection in
 * foreground.ts enforces both.
 */
const SELECTION =
  'Sparse object hints, distinct from the hard brush strokes; requires foregroundRefine true. points and box are source percentages, not a painted contour. An optional state must name the canonical native low-resolution prediction saved from this exact source, model and processor geometry; PNG alpha is never such a state. For a derived foreground the visible result stays the anchor of the request with its latest saved state: only the backend may rebind a same-batch certificate to its verified source image, and an ancestor asset is never substituted. Without a state this is a new selection. Do not combine with non-empty correction strokes.';

/**
 * The certified current selection means in practice that foregroundSelection with a state must
 * come along. foregroundFields refuses the refinement without it, without foregroundRefine true,
 * or beside any foregroundCorrections.
 */
const EDGE =
  'Re-mattes only the exact certified current selection, with no call of the selection encoder or decoder and no fallback. The saved foregroundSelection stays unchanged. Bind the instance and execution-input attachments of the same batch. edgePixels changes this one operation, not the default selection policy.';

/**
 * The demand for both keep and erase hints has its counterpart in marksBoth, which
 * foregroundFields applies only when no foregroundSelection is given.
 */
const REFINE =
  'false keeps the plain behaviour: a correction without a model needs a valid bound mask or reusable alpha of the current image, and an opaque source without corrections still runs the chosen segmentation backend. true normally runs the object-selection and matting models; an explicit certified edge refinement runs only matting and never falls back to selection. The mask-binding path needs a mask of this source and both keep and erase hints; a valid alpha mask binding does not prove an iterative prior. Sparse points and box go in foregroundSelection. Follow the existing request permissions and generation confirmation, and proceed when already authorised.';

/**
 * Both ends are allowed for each number alone. The schema lets a box of width 0, or one with x 60
 * and width 60, through; percentBox refuses both at run time.
 */
const PERCENT = { type: 'number', minimum: 0, maximum: 100 };
const ONE = { type: 'integer', const: 1 };
/**
 * At least one character must follow the prefix, so a bare "asset:" fails here as it does for a
 * selection state in foreground.ts.
 */
const ASSET = { type: 'string', pattern: '^asset:.+', maxLength: 256 };
/**
 * A SHA-256 digest as 64 hexadecimal digits, in lower case only.
 */
const DIGEST = { type: 'string', pattern: '^[a-f0-9]{64}$' };
const BOX_SIDES = { x: PERCENT, y: PERCENT, width: PERCENT, height: PERCENT };
/**
 * strictObject is declared at the end of the file. The call works while the module loads because
 * function declarations are hoisted; turned into a const arrow function, it would throw here.
 */
const EXACT_ASSET = strictObject({ assetId: ASSET, sha256: DIGEST });

/**
 * Offered for image.layers alone. foregroundFields reads none of these settings, so a change here
 * has no counterpart in that function.
 */
const LAYERS = {
  layerMode: { type: 'string', enum: ['elements', 'foreground-background'], default: 'elements' },
  prompt: {
    type: 'string',
    description:
      'In elements mode, empty detects major visible elements; nonempty extracts the requested visible elements. Preserve the original language.',
  },
  includeElementBackground: {
    type: 'boolean',
    description:
      'In elements mode, also keep the visible pixels outside named layers as a separate transparent background. Does not reconstruct hidden pixels.',
  },
  elementRegion: {
    ...strictObject(BOX_SIDES),
    description:
      'Optional search rectangle for visible elements, in original-image percentages (0..100). Keeps the full image dimensions and element positions in the outputs.',
  },
};

const EDGES = {
  removeBgEdge: {
    type: 'string',
    enum: ['clean', 'hair', 'keep-shadow'],
    default: 'clean',
    description: 'hair preserves continuous alpha. clean thresholds existing alpha; choose deliberately.',
  },
};

/**
 * Settings for finding a subject are shared, and the id only adds to them: LAYERS for
 * image.layers, EDGES for image.remove-bg. Any other id gets the shared part alone.
 */
export function imageForegroundSettingsSchema(id: string): JsonObject {
  const { models } = foreground;
  // A condition that fails spreads false, which adds no keys, so the optional groups need no
  // branches of their own.
  const properties: JsonObject = {
    ...(id === 'image.layers' && LAYERS),
    imageOperationBackendId: {
      type: 'string',
      pattern: BACKEND_PATTERN,
      description:
        'Use a discovered available backend, or auto. An explicit backend cannot be combined with foregroundModelId.',
    },
    // A schema may not offer a choice of nothing.
    ...(models.length > 0 && {
      foregroundModelId: {
        type: 'string',
        enum: models.map((model) => model.id),
        description: 'Optional specialist model; not a general-purpose default.',
      },
    }),
    foregroundSelection: selectionSchema(),
    foregroundEdgeRefinement: {
      ...strictObject({
        version: ONE,
        instance: EXACT_ASSET,
        executionInput: EXACT_ASSET,
        edgePixels: { type: 'integer', minimum: 1, maximum: WIDEST_EDGE },
      }),
      description: EDGE,
    },
    foregroundRefine: { type: 'boolean', description: REFINE },
    foregroundCorrections: strictObject({
      version: ONE,
      sourceAssetId: ASSET,
      sourceSha256: DIGEST,
      baseMaskAssetId: ASSET,
      baseMaskSha256: DIGEST,
      maskKind: { type: 'string', enum: ['existing-result-alpha', 'continuous-mask'] },
      strokes: strokesSchema(STROKES),
    }),
    ...(id === 'image.remove-bg' && EDGES),
  };
  // There is no required list at this level, so every setting may be left out, while an unknown
  // name is refused. The nested objects are stricter.
  return { type: 'object', additionalProperties: false, properties };
}

/**
 * Only version is required, since points, box and state are each optional. That at least one point
 * or a box must be present is not expressed here; foregroundSelection in foreground.ts checks it.
 */
function selectionSchema(): JsonObject {
  const point = strictObject({ x: PERCENT, y: PERCENT, label: { type: 'string', enum: ['keep', 'erase'] } });
  // The limit is the same constant that the run-time check uses, so the two cannot drift apart.
  const points = { type: 'array', maxItems: MOST_HINTS, items: point };
  const properties = { version: ONE, points, box: strictObject(BOX_SIDES), state: EXACT_ASSET };
  return { ...strictObject(properties, ['version']), description: SELECTION };
}

/**
 * Without a second argument every property is required. A property added to one of the objects
 * above therefore becomes mandatory for callers unless a list is passed, as selectionSchema does.
 */
function strictObject(properties: JsonObject, required = Object.keys(properties)): JsonObject {
  return { type: 'object', properties, required, additionalProperties: false };
}
