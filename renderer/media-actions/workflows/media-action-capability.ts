// What a workflow can do for an action on a picture, and whether the settings of the action fit it.
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, pick, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { AudioControlDefinition } from '../../../config/contracts/models/declared-controls.ts';
import type { ImageActionCapability } from '../../../config/contracts/models/image-action-capabilities.ts';
import { mediaControlInputIssue } from '../../../config/contracts/models/media-controls.ts';
import { validateWorkflowMediaActionCapabilities } from '../../../config/contracts/models/media-products.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { productSelectionForOperation } from '../products/product-selection.ts';
import { localMediaBundle } from './media-product-bundles.ts';
import { selectProductWorkflowId } from './product-workflow.ts';
import {
  FROZEN_COMFY_MANIFEST,
  type ResolvedWorkflowBinding,
  resolvedWorkflowBinding,
} from './workflow-bindings.ts';

export interface MediaActionCapability extends ImageActionCapability {
  readonly workflowId: string;
  /**
   * Tells where the answer came from: the declaration in the product's own binding, or that of a
   * workflow shipped with the application.
   */
  readonly authority: 'runtime-product' | 'bundled-workflow';
  readonly configurationDigest?: string;
}

export interface ProductContext {
  readonly product: NodeModelProduct;
  readonly selection?: Partial<ModelProductSelection>;
}

type ActionCapabilities = Readonly<Record<string, ImageActionCapability>>;

const PROJECTED = 'projected-reference-conditioning';
/** The checks of a declaration run once, however often a menu asks. */
const answers = new WeakMap<object, Map<string, MediaActionCapability | undefined>>();

/**
 * Answers for ComfyUI routes only. With a product context the product decides, and an undefined
 * answer from it is final; without one, the workflow that the shipped bundle uses for editing is
 * looked up.
 */
export function mediaActionWorkflowCapability(
  route: MediaRoute,
  actionId: string,
  context?: ProductContext,
): MediaActionCapability | undefined {
  if (route.providerId !== 'comfyui') return undefined;
  if (context) return productCapability(route, actionId, context);
  const workflowId = selectProductWorkflowId(localMediaBundle(route.modelId), route, 'edit', true);
  return shippedCapability(workflowId, actionId);
}

function shippedCapability(workflowId: string, actionId: string): MediaActionCapability | undefined {
  const binding = resolvedWorkflowBinding(workflowId);
  if (!binding) return undefined;
  return remembered(binding, actionId, () => {
    const capability = own(binding.mediaActionCapabilities, actionId);
    return capability && { ...capability, workflowId, authority: 'bundled-workflow' };
  });
}

/**
 * Finds the mode that the product uses for this edit, then reads the capability from that mode's
 * binding. A selection, template or declaration that throws on the way counts as "not supported",
 * so a menu can ask without handling errors.
 */
function productCapability(
  route: MediaRoute,
  actionId: string,
  { product, selection }: ProductContext,
): MediaActionCapability | undefined {
  // The context must describe the product of the route; the route's `productId` decides, and
  // `modelId` stands in when it has none.
  if (product.id !== (route.productId ?? route.modelId)) return undefined;
  try {
    const { modeId } = productSelectionForOperation(product, selection, 'edit', actionId);
    const { binding } = modelProductBaseTemplate(product.executionProfile, modeId);
    const workflowId = textOf(binding?.workflowId);
    if (!binding || !workflowId) return undefined;
    const { configurationDigest = '' } = product;
    const declared = binding.mediaActionCapabilities;
    if (declared === undefined) {
      // A binding without a declaration may borrow the shipped one only if its source hash equals
      // that of the shipped workflow with the same id. The check for undefined matters: two absent
      // hashes would otherwise count as equal.
      const reviewed = own(FROZEN_COMFY_MANIFEST.workflows, workflowId)?.sha256;
      const isReviewed = reviewed !== undefined && reviewed === binding.sourceSha256;
      return isReviewed ? shippedCapability(workflowId, actionId) : undefined;
    }
    // The digest is part of the key because it is also part of the answer. Without it, a product
    // with a new configuration but the same binding object would get the old digest back.
    return remembered(binding, `${configurationDigest}:${actionId}`, () => {
      const capability = own(
        validateWorkflowMediaActionCapabilities(declared as ActionCapabilities),
        actionId,
      );
      return capability && { ...capability, workflowId, authority: 'runtime-product', configurationDigest };
    });
  } catch {
    return undefined;
  }
}

/**
 * Reads own properties only, so an id such as "constructor" finds nothing instead of something
 * inherited from Object.prototype.
 */
const own = <Value>(table: Readonly<Record<string, Value>> | undefined, key: string): Value | undefined =>
  table && Object.hasOwn(table, key) ? table[key] : undefined;

/**
 * Answers hang on the binding object itself, so they can be collected together with it. A new
 * object with equal content starts afresh. If `find` throws, nothing is stored and the next call
 * tries again.
 */
function remembered(
  binding: object,
  key: string,
  find: () => MediaActionCapability | undefined,
): MediaActionCapability | undefined {
  const known = answers.get(binding) ?? new Map<string, MediaActionCapability | undefined>();
  answers.set(binding, known);
  // Asks `has` rather than testing the value, since undefined is a valid answer that is worth
  // remembering too.
  if (!known.has(key)) known.set(key, find());
  return known.get(key);
}

/**
 * Fills gaps only: a setting that is already there wins, and null counts as being there. Works on
 * a copy, so the settings passed in stay as they are.
 */
function mediaActionDefaultSettings(
  capability: ImageActionCapability | undefined,
  actionId: string,
  settings: JsonObject,
): JsonObject {
  const { defaultRatio, defaultResolution, defaultProjection, projectionControl } = capability ?? {};
  const defaults: JsonObject = Object.fromEntries(
    (capability?.sourceControls ?? []).map((control) => [control.key, control.default]),
  );
  if (actionId === 'image.panorama') {
    // These come after the controls' own defaults, so for a panorama the capability's ratio and
    // resolution replace a control default under the same key.
    defaults.panoramaAspect = defaultRatio;
    defaults.resolution = defaultResolution;
    if (projectionControl === PROJECTED) defaults.panoramaProjection = defaultProjection;
  }
  if (actionId === 'image.storyboard-grid') defaults.storyboardRatio = defaultRatio;
  const missing = Object.entries(defaults).filter(
    ([key, value]) => value !== undefined && settings[key] === undefined,
  );
  return { ...settings, ...Object.fromEntries(missing) };
}

/**
 * What a panel shows, and with what its action runs. All tools of a picture share its settings: a choice that was made for
 * another tool or model, and that this one doesn't offer, gives way to its own.
 */
export function chosenActionSettings(
  capability: ImageActionCapability | undefined,
  actionId: string,
  given: JsonObject,
): JsonObject {
  // Without a declared default, the first resolution listed is the one an enhancement starts with.
  const { ratios, resolutions = [], defaultResolution = resolutions[0] } = capability ?? {};
  const offered = (value: unknown, values: readonly string[]) => values.find((each) => each === value);
  const isPanorama = actionId === 'image.panorama';
  const isEnhanced = actionId === 'image.enhance';
  // A choice that isn't offered becomes undefined here and is then filled from the defaults: "4K"
  // with resolutions ["1K", "2K"] and the default "2K" ends as "2K". A panorama ratio is left
  // alone when the capability lists no ratios. Enhancement needs its fallback at this point,
  // because the later step fills in a resolution for panoramas only.
  const settings = withoutAbsent({
    ...given,
    ...(isPanorama && ratios && { panoramaAspect: offered(given.panoramaAspect, ratios) }),
    ...(isPanorama && { resolution: offered(given.resolution, resolutions) }),
    ...(isEnhanced && { resolution: offered(given.resolution, resolutions) ?? defaultResolution }),
  });
  return mediaActionDefaultSettings(capability, actionId, settings);
}

/**
 * Throws on the first setting that doesn't fit and returns nothing otherwise. An action that the
 * binding doesn't declare passes unchecked.
 */
export function checkMediaActionControls(
  binding: Pick<ResolvedWorkflowBinding, 'mediaActionCapabilities'>,
  actionId: string,
  settings: JsonObject,
  size: { readonly width?: number; readonly height?: number } = {},
): void {
  const capability = own(binding.mediaActionCapabilities, actionId);
  if (!capability) return;
  const {
    sourceControls = [],
    projectionChoices,
    projectionControl,
    ratios,
    resolutions,
    dimensions,
  } = capability;
  // The projection choices are put in the form of a select control, so that the general check
  // covers them along with the source controls.
  const projection: AudioControlDefinition[] = projectionChoices
    ? [{ key: 'panoramaProjection', label: '投影目标', type: 'select', options: projectionChoices }]
    : [];
  const controls = [...sourceControls, ...projection];
  const isPanorama = actionId === 'image.panorama';
  // Tools of a picture share their settings, so only keys that concern this action are checked; a
  // leftover from another tool must not make it fail.
  const keys = [
    ...controls.map(({ key }) => key),
    ...(projectionControl || isPanorama
      ? ['panoramaProjection', 'sourceHorizontalFov', 'sourceYaw', 'sourcePitch']
      : []),
  ];
  const ratio = actionRatio(capability, actionId, settings);
  const resolution = settings.resolution ?? capability.defaultResolution;
  const issue = mediaControlInputIssue(
    { controls: pick(settings, keys), ratio, resolution, ...size },
    { ratios, resolutions, dimensions, controls },
  );
  if (issue) throw new Error(issue);
  const isProjected = projectionControl === PROJECTED;
  // A full equirectangular target needs a workflow that conditions on the projected reference;
  // other projection controls can't serve it.
  if (isPanorama && settings.panoramaProjection === 'equirectangular' && !isProjected) {
    throw failure('panorama_projection_missing');
  }
  const { width, height } = size;
  // With no size given there is nothing to compare. Otherwise the width must be twice the height:
  // 2048 by 1024 fits, 2048 by 1000 doesn't. One side alone also counts as a mismatch, since
  // `Number(undefined)` is NaN.
  const hasOtherSize = (width !== undefined || height !== undefined) && width !== Number(height) * 2;
  if (isProjected && (ratio !== '2:1' || hasOtherSize)) {
    throw failure('panorama_size_invalid');
  }
}

/**
 * Gives the ratio that the check should look at, or undefined for actions without one. In a
 * storyboard grid the ratio of a cell goes before that of the sheet.
 */
function actionRatio(
  { defaultRatio }: ImageActionCapability,
  actionId: string,
  settings: JsonObject,
): unknown {
  if (actionId === 'image.panorama') return settings.panoramaAspect ?? defaultRatio ?? '2:1';
  if (actionId !== 'image.storyboard-grid') return undefined;
  return settings.storyboardCellRatio ?? settings.storyboardRatio ?? defaultRatio ?? '16:9';
}
