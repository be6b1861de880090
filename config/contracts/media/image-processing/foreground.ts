// How the subject of a picture is found: by a model, by correcting a mask, or from a few hints.
import { hasOnly, isDigest, isObject, type JsonObject } from '../../json-values.ts';
import { type ExactAsset, exactAsset, isAssetName, refused, requireWithin } from './checks.ts';
import { correctionStrokes, type MaskStroke, pointOf } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

/** An existing mask of exactly this picture, and the strokes that correct it. */
export interface ForegroundMaskBinding {
  version: 1;
  sourceAssetId: string;
  /**
   * Together with the asset name this ties the mask to the exact bytes of one picture.
   */
  sourceSha256: string;
  baseMaskAssetId: string;
  baseMaskSha256: string;
  maskKind: 'existing-result-alpha' | 'continuous-mask';
  strokes: MaskStroke[];
}

/** A few hints at the object, and what the last selection from them has left. */
export interface ForegroundSelection {
  version: 1;
  points: { x: number; y: number; label: 'keep' | 'erase' }[];
  box?: PercentBox;
  /**
   * Lets a later request continue from an earlier selection. Without it the hints begin a new one.
   */
  state?: ExactAsset;
}

/**
 * Accepted only next to a selection that carries a state, and never next to a mask binding;
 * foregroundFields holds that rule, not this type.
 */
export interface ForegroundEdgeRefinement {
  version: 1;
  instance: ExactAsset;
  executionInput: ExactAsset;
  edgePixels: number;
}

/**
 * Percentages of the picture, not pixels: x 25 with width 50 covers the middle half from left to
 * right.
 */
export interface PercentBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * One to 160 characters, beginning with a letter or digit; "auto" fits too. It is kept as text
 * because the schema needs the source of the pattern, while BACKEND below is its compiled form.
 */
export const BACKEND_PATTERN = '^[a-zA-Z0-9][a-zA-Z0-9._:-]{0,159}$';
export const MOST_HINTS = 64;
export const WIDEST_EDGE = 64;

const BACKEND = new RegExp(BACKEND_PATTERN);
/**
 * Typed as unknown so that includes accepts a value that has not been checked yet.
 */
const MASK_KINDS: readonly unknown[] = ['existing-result-alpha', 'continuous-mask'];
/**
 * The list of permitted keys for maskBinding. A new field of ForegroundMaskBinding must be added
 * here as well, or every request that uses it is refused.
 */
const BINDING_FIELDS = [
  'version',
  'sourceAssetId',
  'sourceSha256',
  'baseMaskAssetId',
  'baseMaskSha256',
  'maskKind',
  'strokes',
];
/**
 * Decimal percentages that make 100 on paper can add up to a hair more in floating point. A sum of
 * 100.0000000005 still passes, 100.00000001 does not.
 */
const BOX_TOLERANCE = 1e-9;

/** In the order in which a recipe holds them. */
export function foregroundFields(settings: JsonObject): JsonObject {
  // Settings that are absent leave no key behind, and no defaults are filled in, so the result
  // holds just what was given and has passed its check.
  const fields: JsonObject = {};
  const { imageOperationBackendId: backend, foregroundModelId: model, foregroundRefine: refines } = settings;
  if (backend !== undefined) {
    if (typeof backend !== 'string' || !BACKEND.test(backend)) throw refused('subject_method_unknown');
    // A named backend and a model would be two answers to the same question. With "auto" a model
    // may still be named.
    if (backend !== 'auto' && model) throw refused('subject_method_given_twice');
    fields.imageOperationBackendId = backend;
  }
  if (model !== undefined) {
    // When the table lists no models, any given model is refused, which matches the schema leaving
    // the setting out.
    if (!IMAGE_PROCESSING.foreground.models.some(({ id }) => id === model)) {
      throw refused('subject_model_unknown');
    }
    fields.foregroundModelId = model;
  }
  // Read before the switch is judged, because the marks test, the selection and the edge
  // refinement below all depend on the binding.
  const binding =
    settings.foregroundCorrections === undefined ? undefined : maskBinding(settings.foregroundCorrections);
  if (binding) fields.foregroundCorrections = binding;
  if (refines !== undefined) {
    if (typeof refines !== 'boolean') throw refused('subject_search_switch_invalid');
    // Here the selection only has to be present; its content is checked by hintedSelection further
    // down. Without one, the strokes must show both what to keep and what to erase, so a missing
    // binding is refused too.
    if (refines && !settings.foregroundSelection && !marksBoth(binding)) {
      throw refused('subject_marks_required');
    }
    fields.foregroundRefine = refines;
  }
  const selection = hintedSelection(settings, binding);
  if (selection) fields.foregroundSelection = selection;
  if (settings.foregroundEdgeRefinement !== undefined) {
    // Stricter than hintedSelection: there a binding with no strokes may accompany the hints, here
    // any binding at all is refused.
    if (refines !== true || !selection?.state || binding) {
      throw refused('subject_edge_needs_selection');
    }
    fields.foregroundEdgeRefinement = edgeRefinement(settings.foregroundEdgeRefinement);
  }
  return fields;
}

/**
 * Each side is first checked alone against 0 to 100, then the box as a whole. x 60 with width 40
 * ends exactly at the border and passes; width 41 is refused, and so is a width of 0.
 */
export function percentBox(value: unknown): PercentBox {
  if (!hasOnly(value, ['x', 'y', 'width', 'height'])) throw refused('subject_frame_invalid');
  const [x, y, width, height] = [value.x, value.y, value.width, value.height].map((side) =>
    requireWithin(side, 0, 100, 'subject_frame_out_of_range'),
  ) as [number, number, number, number];
  const furthest = 100 + BOX_TOLERANCE;
  if (width <= 0 || height <= 0 || x + width > furthest || y + height > furthest) {
    throw refused('subject_frame_outside');
  }
  return { x, y, width, height };
}

/**
 * One stroke of each mode is enough. Without a binding the inner test yields undefined, so the
 * answer is false rather than an error.
 */
const marksBoth = (binding?: ForegroundMaskBinding): boolean =>
  ['keep', 'erase'].every((mode) => binding?.strokes.some((stroke) => stroke.mode === mode));

function maskBinding(value: unknown): ForegroundMaskBinding {
  if (!isObject(value)) throw refused('subject_mask_invalid');
  // Unknown keys are collected instead of merely detected, so that the refusal can name them.
  const foreign = Object.keys(value).filter((key) => !BINDING_FIELDS.includes(key));
  if (foreign.length > 0) {
    throw refused('subject_mask_setting_unknown', { names: foreign.join('、') });
  }
  if (value.version !== 1) throw refused('subject_mask_version_unknown');
  if (!MASK_KINDS.includes(value.maskKind)) throw refused('subject_mask_kind_unknown');
  // This and digest below take the field name, so one refusal code can still tell the caller which
  // of the two values was wrong.
  const asset = (field: 'sourceAssetId' | 'baseMaskAssetId') => {
    const id = value[field];
    if (isAssetName(id)) return id;
    throw refused('subject_mask_asset_invalid', { field });
  };
  const digest = (field: 'sourceSha256' | 'baseMaskSha256') => {
    const sha256 = value[field];
    if (isDigest(sha256)) return sha256;
    throw refused('subject_mask_digest_invalid', { field });
  };
  const [sourceAssetId, baseMaskAssetId] = [asset('sourceAssetId'), asset('baseMaskAssetId')];
  const [sourceSha256, baseMaskSha256] = [digest('sourceSha256'), digest('baseMaskSha256')];
  // The cast rests on the MASK_KINDS test above, since includes does not narrow the type.
  const maskKind = value.maskKind as ForegroundMaskBinding['maskKind'];
  const strokes = correctionStrokes(value.strokes);
  return { version: 1, sourceAssetId, sourceSha256, baseMaskAssetId, baseMaskSha256, maskKind, strokes };
}

/**
 * Checks how the hints fit with the other settings before looking into them. The switch must be
 * exactly true, so hints with foregroundRefine left out are refused, not ignored.
 */
function hintedSelection(
  settings: JsonObject,
  binding: ForegroundMaskBinding | undefined,
): ForegroundSelection | undefined {
  if (settings.foregroundSelection === undefined) return undefined;
  if (settings.foregroundRefine !== true) throw refused('subject_hints_need_search');
  if (binding && binding.strokes.length > 0) {
    throw refused('subject_hints_with_strokes');
  }
  return foregroundSelection(settings.foregroundSelection);
}

function foregroundSelection(value: unknown): ForegroundSelection {
  if (!hasOnly(value, ['version', 'points', 'box', 'state']) || value.version !== 1) {
    throw refused('subject_hints_invalid');
  }
  // Only a missing list counts as empty. null is not replaced and fails the array test on the next
  // line.
  const given = value.points === undefined ? [] : value.points;
  if (!Array.isArray(given) || given.length > MOST_HINTS) throw refused('subject_hints_limit');
  const points = given.map(hint);
  const box = value.box === undefined ? undefined : percentBox(value.box);
  const state = value.state === undefined ? undefined : exactAsset(value.state);
  if (value.state !== undefined && (!state || state.assetId === 'asset:')) {
    throw refused('subject_state_invalid');
  }
  // A state alone is not enough: each request needs at least one point or a box, even when it
  // continues an earlier selection.
  if (points.length === 0 && !box) throw refused('subject_hints_required');
  // Erase points by themselves name nothing to select. They suffice once a box or an earlier state
  // supplies the object.
  if (!state && !box && !points.some(({ label }) => label === 'keep')) {
    throw refused('subject_hints_none_kept');
  }
  // An absent box or state is left out altogether, so the result has no keys that hold undefined.
  return { version: 1, points, ...(box && { box }), ...(state && { state }) };
}

function hint(point: unknown): ForegroundSelection['points'][number] {
  if (!hasOnly(point, ['x', 'y', 'label']) || (point.label !== 'keep' && point.label !== 'erase')) {
    throw refused('subject_hint_invalid');
  }
  return { ...pointOf(point, 'subject_hint_x_outside', 'subject_hint_y_outside'), label: point.label };
}

function edgeRefinement(value: unknown): ForegroundEdgeRefinement {
  const edgePixels = isObject(value) ? value.edgePixels : undefined;
  // Number.isInteger is false for text, so "3" is refused here. The Number calls only satisfy the
  // type checker and convert nothing.
  const isSound =
    hasOnly(value, ['version', 'instance', 'executionInput', 'edgePixels']) &&
    value.version === 1 &&
    Number.isInteger(edgePixels) &&
    Number(edgePixels) >= 1 &&
    Number(edgePixels) <= WIDEST_EDGE;
  if (!isSound) throw refused('subject_edge_invalid');
  const [instance, executionInput] = [exactAsset(value.instance), exactAsset(value.executionInput)];
  if (!instance || !executionInput) throw refused('subject_edge_files_required');
  return { version: 1, instance, executionInput, edgePixels: Number(edgePixels) };
}
