// A run that names a product gets its graph and its inputs from the product alone. What the request says beside it is held
// against what was compiled.

import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  hasOnly,
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../../config/contracts/media/image-processing/recipe.ts';
import { IMAGE_REGION_EDITS } from '../../../config/contracts/media/media-actions.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import type { Compilation, CompiledExecution } from './compilation.ts';

/**
 * Their mere presence beside a product is refused, even with the value undefined, because the
 * compiled product supplies the graph and inputs.
 */
const OF_THE_PRODUCT = [
  'workflowGraph',
  'inputValues',
  'nativeNodeClass',
  'sourceBindings',
  'sourceAssetId',
  'audioReference',
  'sourceInputNodeId',
  'sourceInputParameter',
];
/**
 * A media kind, a dot and up to 48 characters: "video.erase-subtitle" fits, "video.Erase" doesn't.
 */
const ACTION = /^(image|audio|video|3d)\.[a-z][a-z-]{0,47}$/;
const MASKED_VIDEO_ACTION = 'video.erase-subtitle';
/**
 * Absorbs floating point error: 0.1 + 0.2 still matches 0.3.
 */
const TOLERANCE = 1e-6;

function ensure(holds: unknown, code: string): asserts holds {
  if (!holds) throw failure(code);
}

/**
 * Without a product the request comes back as it is. With one, it is compiled, held against the
 * result, and returned with the compiled members in place.
 */
export async function preparePayload(
  compile: (selection: unknown) => Promise<Compilation>,
  raw: JsonObject,
  { materializeSeeds = true }: { materializeSeeds?: boolean } = {},
): Promise<CompiledRequest> {
  const { productSelection, imageAnnotation, videoAnnotation, mediaActionId, sourceNodeId } = raw;
  // Stands before the branch, so a request can't bring its own receipt on either path.
  ensure(!Object.hasOwn(raw, 'productExecution'), 'MODEL_EXECUTION_RECEIPT_OVERRIDE_FORBIDDEN');
  if (!productSelection) {
    ensure(!imageAnnotation && !videoAnnotation, 'MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED');
    ensure(!mediaActionId, 'MODEL_PRODUCT_ACTION_PREPARATION_REQUIRED');
    return raw;
  }
  ensure(
    OF_THE_PRODUCT.every((name) => !Object.hasOwn(raw, name)),
    'MODEL_EXECUTION_PAYLOAD_OVERRIDE_FORBIDDEN',
  );
  const compilation = await compile(productSelection);
  // The checks use the compilation without drawn seeds. Its digest is the one a caller can expect;
  // a drawn seed would change it with each run.
  const intent = compilation.compiled;
  requireAction(raw, intent);
  requireImageAnnotation(raw, intent);
  requireVideoAnnotation(raw, intent);
  const { expectedExecutionDigest: expected, workflowId } = raw;
  ensure(expected === undefined || expected === intent.executionDigest, 'MODEL_EXECUTION_PLAN_CHANGED');
  ensure(workflowId === undefined || workflowId === intent.workflowId, 'MODEL_EXECUTION_WORKFLOW_MISMATCH');
  const hasTarget = typeof sourceNodeId === 'string';
  ensure(intent.sourceBindings.length === 0 || hasTarget, 'MODEL_EXECUTION_TARGET_NODE_REQUIRED');

  // Seeds are drawn after the checks, so a refused request draws none.
  const compiled = materializeSeeds ? compilation.withSeeds() : intent;
  const { sourceBindings, executionSnapshot, executionDigest, modelFiles, contextTextBindings } = compiled;
  // The request is spread first, so that compiled members win over its own.
  return {
    ...raw,
    workflowId: compiled.workflowId,
    workflowGraph: compiled.workflowGraph,
    ...((sourceBindings.length > 0 || hasTarget) && {
      sourceBindings,
      sourceNodeIds: [...new Set(sourceBindings.map((binding) => binding.sourceNodeId))],
    }),
    productExecution: {
      snapshot: executionSnapshot,
      digest: executionDigest,
      modelFiles,
      contextTextBindings,
    },
  };
}

/** The action only says where a request comes from: it grants nothing. */
function requireAction(
  { mediaActionId: action, sourceNodeId }: JsonObject,
  { executionSnapshot }: CompiledExecution,
) {
  if (action === undefined) return;
  const { nodeKind, operation, mediaActionId: declared } = executionSnapshot;
  // The prefix must fit the product: an `image` node refuses "video.erase-subtitle". An action
  // also needs a source node and an operation other than `generate`.
  ensure(
    typeof action === 'string' &&
      ACTION.test(action) &&
      action.startsWith(`${nodeKind}.`) &&
      operation !== 'generate' &&
      isNonEmptyText(sourceNodeId),
    'MODEL_PRODUCT_ACTION_SOURCE_INVALID',
  );
  ensure(declared === undefined || declared === action, 'MODEL_PRODUCT_ACTION_MODE_MISMATCH');
}

function requireImageAnnotation(raw: JsonObject, { imageRegionMask, ...compiled }: CompiledExecution): void {
  const { imageAnnotation: annotation, mediaActionId: action, sourceNodeId } = raw;
  const isMasked = IMAGE_REGION_EDITS.includes(action);
  // Works both ways: a region edit needs its annotation, and a compiled mask may not run under
  // another action.
  ensure(
    isMasked ? annotation !== undefined : !imageRegionMask,
    'MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED',
  );
  if (annotation === undefined) return;
  // An annotation without an actionId counts as "image.annotate", so it fits that action alone.
  const { sourceAssetId, actionId = 'image.annotate', settings } = objectOf(annotation);
  const { nodeKind, operation } = compiled.executionSnapshot;
  ensure(
    isMasked &&
      imageRegionMask &&
      nodeKind === 'image' &&
      operation === 'edit' &&
      isNonEmptyText(sourceAssetId) &&
      actionId === action &&
      compiled.sourceBindings.some((each) => each.kind === 'image' && each.sourceNodeId === sourceNodeId),
    'MODEL_PRODUCT_ANNOTATION_SOURCE_INVALID',
  );
  const recipe = action === 'image.outpaint' ? 'image.outpaint-reference' : 'image.annotation-reference';
  // The result is dropped; what matters is whether the call throws.
  normalizeImageProcessingSettings(recipe, settings);
}

function requireVideoAnnotation(raw: JsonObject, compiled: CompiledExecution): void {
  const { videoAnnotation: annotation, mediaActionId: action, sourceNodeId } = raw;
  const { videoRegionMask: mask, executionSnapshot, sourceBindings } = compiled;
  // Mask, annotation and action belong together: with a mask both others are needed, without one
  // an annotation is refused.
  ensure(
    mask ? annotation !== undefined && action === MASKED_VIDEO_ACTION : annotation === undefined,
    'MODEL_PRODUCT_VIDEO_ANNOTATION_PREPARATION_REQUIRED',
  );
  if (!mask) return;
  const { nodeKind, operation, parameters } = executionSnapshot;
  const invalid = 'MODEL_PRODUCT_VIDEO_ANNOTATION_SOURCE_INVALID';
  ensure(
    isObject(annotation) &&
      hasOnly(annotation, ['sourceAssetId', 'settings']) &&
      isNonEmptyText(annotation.sourceAssetId) &&
      nodeKind === 'video' &&
      operation === 'edit' &&
      sourceBindings.some((each) => each.kind === 'video' && each.sourceNodeId === sourceNodeId),
    invalid,
  );
  const settings = normalizeNativeVideoActionSettings(MASKED_VIDEO_ACTION, annotation.settings);
  // The trimmed prompt must equal the compiled one, or the annotation would describe another edit
  // than the graph performs.
  ensure(
    settings.repairEngine === 'model' &&
      settings.eraseMode === 'inpaint' &&
      textOf(settings.prompt).trim() === parameters.prompt,
    invalid,
  );
  const { eraseStartTime = 0, eraseEndTime } = settings;
  const end = mask.start + mask.duration;
  // For a mask with start 2 and duration 3, the erase must start at exactly 2 and end at 5 within
  // the tolerance. A missing end is accepted; a missing start counts as 0.
  ensure(
    eraseStartTime === mask.start &&
      (eraseEndTime === undefined || Math.abs(Number(eraseEndTime) - end) <= TOLERANCE),
    'MODEL_PRODUCT_VIDEO_ANNOTATION_TIME_MISMATCH',
  );
  // Tracking is compared for this strategy alone.
  if (mask.strategy !== 'native-latent-mask') return;
  const { annotationTrackingMode = 'static', annotationAtSec = mask.start } = settings;
  // The annotated moment matters when the mask has tracking; unset, it falls back to the start of
  // the mask.
  ensure(
    annotationTrackingMode === (parameters.annotationTrackingMode ?? 'static') &&
      (mask.tracking === undefined || annotationAtSec === parameters.annotationAtSec),
    'MODEL_PRODUCT_VIDEO_ANNOTATION_TRACKING_MISMATCH',
  );
}
