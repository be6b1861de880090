// Shapes an edit before it takes its road: which model does it, at which size, or whether this machine does it by itself.
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { Dimensions } from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import {
  dataOf,
  type NodeData,
  type Stored,
  withData,
} from '../../../config/contracts/node-data/node-data.ts';
import { resolveRegisteredActionProduct } from '../../media-actions/edits/action-product.ts';
import {
  imageActionPixelPatch,
  redrawPixelSelection,
  redrawWorkflowPixels,
  registeredRedrawPixels,
} from '../../media-actions/edits/redraw-pixels.ts';
import { resolveStoredMediaActionExecution } from '../../media-actions/registry/native-execution.ts';
import { buildStoryboardPlan, storyboardSheetSize } from '../../media-actions/storyboard/storyboard-plan.ts';
import { requireStoryboardImageSource } from '../../media-actions/storyboard/storyboard-source.ts';
import { routeCanEdit } from '../../media-actions/workflows/media-product-bundles.ts';
import { nodeOutputDimensions } from '../../media-actions/workflows/node-output-dimensions.ts';
import {
  resolveStoryboardRatio,
  storyboardRouteSettings,
} from '../../model-routes/capabilities/storyboard-route.ts';
import { isDoneByRoute } from '../../model-routes/edit-models.ts';
import type { MediaGenerationResult } from '../generation-request.ts';
import { type NativeActionRun, runNativeAction } from '../roads/native-action.ts';
import type { PreparedGenerationRequest } from './generation-run.ts';

/** Either it is done, or a model has to do it. */
export type PreparedEdit =
  | { readonly result: MediaGenerationResult }
  | { readonly result?: undefined; readonly request: PreparedGenerationRequest };

const STORYBOARD = 'image.storyboard-grid';
const ENHANCE = 'image.enhance';
const PANORAMA = 'image.panorama';

/**
 * The steps depend on their order. A product found for the action may replace both route and node,
 * the storyboard check then reads that new request, and the choice between this machine and a
 * model comes after both. The caller returns a `result` at once and takes no road; otherwise it
 * must go on with the `request` given back, since the one it passed in lacks these changes.
 */
export async function prepareEdit(run: NativeActionRun): Promise<PreparedEdit> {
  const { backend } = run;
  const { kind } = run.request;
  const { mediaActionId: actionId = '' } = dataOf(run.request.node);
  let request = await withActionProduct(run, actionId);
  if (actionId === STORYBOARD) request = await withStoryboard(run, request);

  // Read after the two steps above, since withActionProduct may have put another route in place of
  // the given one.
  const { route, node } = request;
  const spec = mediaActionSpec(actionId);
  // An action without a spec, or with one for another kind of media, skips the native way and the
  // sizing. The check for regions further down still applies to it.
  if (spec?.kind === kind) {
    const canEdit = routeCanEdit(route);
    const { editorSettings: settings = {} } = dataOf(node);
    const execution = resolveStoredMediaActionExecution(actionId, settings, canEdit, route !== undefined);
    // One of the two offers is enough. The changed request is put over the one in `run`, or the
    // native action would work from the node as it was before the product and the storyboard ratio
    // were written.
    if (execution.native && (backend.offers('mediaTransform') || backend.offers('mediaTransformStart'))) {
      return { result: await runNativeAction({ ...run, request }, actionId, execution.settings) };
    }
    // Reached when the backend offers neither transform. A route may still do the work, so this
    // fails where there is no route or where `canEdit` is exactly false; an undefined answer goes
    // on to the model.
    if (execution.native && (!route || canEdit === false)) {
      throw failure('MEDIA_TRANSFORM_AUTHORITY_UNAVAILABLE');
    }
    // Sized after the native branch, so a native action gets the request without this change.
    if (spec.size === 'own') request = withOutputSize(request, actionId);
  }
  // Only a product's workflow knows what a selected region is; of a service's answer the region is taken here.
  const knowsRegions =
    route?.providerId === 'comfyui' ? route.productId : spec && route && isDoneByRoute(spec, route);
  // A ComfyUI route without a productId stops here for a regional action. Without any route the
  // request passes, and runRoads then fails with MEDIA_ROUTE_REQUIRED.
  if (route && spec?.regional && !knowsRegions) {
    const text = '当前模型的区域编辑输入需要先完成适配，原图和编辑要求已保留。';
    throw failure('MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED', { text });
  }
  return { request };
}

const withNodeData = (
  request: PreparedGenerationRequest,
  change: Stored<NodeData>,
): PreparedGenerationRequest => ({ ...request, node: withData(request.node, change) });

const intentOf = ({ node }: PreparedGenerationRequest): JsonObject => dataOf(node).modelParameterIntent ?? {};

/**
 * Writes the size in two places, on the node and in its parameter intent, so that readers of
 * either see the same numbers. Other values of the intent are kept.
 */
const withSize = (request: PreparedGenerationRequest, { width, height }: Dimensions) =>
  withNodeData(request, { width, height, modelParameterIntent: { ...intentOf(request), width, height } });

/** A node may keep a product of its own for an action. */
async function withActionProduct(
  { backend, request: given }: NativeActionRun,
  actionId: string,
): Promise<PreparedGenerationRequest> {
  const { kind, node } = given;
  const found = await resolveRegisteredActionProduct(backend, kind, actionId, given.route, dataOf(node));
  // Route and selection change together, on the request and on the node, so the two can't name
  // different products. A find without a route leaves the request as it came.
  const request = found?.route
    ? withNodeData(
        { ...given, route: found.route },
        { mediaRoute: found.route, mediaProductSelection: found.selection },
      )
    : given;
  if (kind !== 'image') return request;
  const intent = intentOf(request);
  // Asked of the changed request: a product that was found just above counts as registered, though
  // the given node didn't have it yet.
  const isRegistered = Boolean(request.route?.productId && dataOf(request.node).mediaProductSelection);
  const sized = withNodeData(request, imageActionPixelPatch(node, actionId, isRegistered, intent));
  if (actionId !== 'image.redraw') return sized;
  // A registered product decides its redraw size by its own rules. Otherwise typedSize looks at
  // the editor settings, and may answer nothing; then the patch from above stands alone.
  const size =
    found?.product && found.selection
      ? registeredRedrawPixels(node, found.product, found.selection, intent)
      : typedSize(request);
  return size ? withSize(sized, size) : sized;
}

/**
 * The size chosen in the redraw editor, for a local ComfyUI workflow that isn't a product. Other
 * routes get undefined.
 */
function typedSize(request: PreparedGenerationRequest): Dimensions | undefined {
  const { route, node } = request;
  const { width, height } = intentOf(request);
  const isOwnWorkflow = route?.source === 'local' && route.providerId === 'comfyui' && !route.productId;
  // One side in the intent is enough to leave the editor's choice aside: a width of 1024 without a
  // height already returns undefined.
  if (!isOwnWorkflow || width !== undefined || height !== undefined) return undefined;
  const chosen = redrawPixelSelection(dataOf(node).editorSettings ?? {}, redrawWorkflowPixels(route));
  // A choice that doesn't fit stops the edit with its own text. The code tells whether there is a
  // size to suggest instead.
  if (chosen.issue !== undefined) {
    const code = chosen.suggested ? 'IMAGE_REDRAW_SIZE_UNSUPPORTED' : 'IMAGE_REDRAW_SIZE_INVALID';
    throw failure(code, { text: chosen.issue });
  }
  return chosen.dimensions;
}

/**
 * Proves that the picture to be cut up is the one the settings were made for, and that the project
 * still has it. Then it fixes the shape of the sheet: a ratio for a service, pixels where an
 * output size was typed.
 */
async function withStoryboard(
  { backend }: NativeActionRun,
  request: PreparedGenerationRequest,
): Promise<PreparedGenerationRequest> {
  const { projectId, route, node } = request;
  const { editorSettings: settings = {}, sourceAssetId, assetId: shown = '' } = dataOf(node);
  // With `||` an empty sourceAssetId also falls back to the asset that the node shows.
  const assetId = sourceAssetId || shown;
  if (requireStoryboardImageSource(settings, assetId).assetId !== assetId) {
    throw failure('IMAGE_STORYBOARD_SOURCE_MISMATCH');
  }
  const models = await backend.projectReadModels({ projectId });
  // Asks for an own property, so an id such as `constructor` can't find something inherited from
  // Object. A project without read models ends as an unavailable source too.
  const asset = models && Object.hasOwn(models.assets, assetId) ? models.assets[assetId] : undefined;
  if (!asset || asset.tombstoned || asset.hidden || asset.kind !== 'image') {
    throw failure('IMAGE_STORYBOARD_SOURCE_UNAVAILABLE');
  }
  if (route && route.providerId !== 'comfyui') {
    const ratio = resolveStoryboardRatio(
      storyboardRouteSettings(route, STORYBOARD),
      settings,
      intentOf(request),
    );
    // The ratio takes the place of pixels: `16:9` is written as storyboardRatio, aspectRatio and
    // ratio, while width and height are set to undefined in the same change. Without a ratio the
    // typed size below is tried.
    if (ratio !== undefined) {
      const editorSettings = { ...settings, storyboardRatio: ratio };
      const size = { width: undefined, height: undefined };
      return withNodeData(request, { editorSettings, ...size, aspectRatio: ratio, ratio });
    }
  }
  // Either side typed is enough to have the sheet planned. With neither, the request goes on
  // without a size from here.
  const isTyped =
    settings.storyboardOutputWidth !== undefined || settings.storyboardOutputHeight !== undefined;
  return isTyped ? withNodeData(request, storyboardSheetSize(buildStoryboardPlan(settings))) : request;
}

/** A model of a provider may decide the size of its pictures itself. */
function withOutputSize(request: PreparedGenerationRequest, actionId: string): PreparedGenerationRequest {
  const { route, node, kind } = request;
  const data = dataOf(node);
  const { editorSettings: settings = {} } = data;
  const { width, height } = intentOf(request);
  if (storyboardRouteSettings(route, actionId)?.authority === 'provider-adapter') {
    // Compared with undefined, so a 0 or an empty text counts as asked for. Enhancing then fails,
    // since this adapter decides the size; other actions go on unchanged.
    const isAskedFor = [settings.resolution, width, height].some((each) => each !== undefined);
    if (actionId !== ENHANCE || !isAskedFor) return request;
    throw failure('MODEL_PARAMETER_IMAGE_UPSCALE_PLAN_REQUIRED');
  }
  const source = actionId === ENHANCE ? mediaPixelSize(node) : undefined;
  const sized = withSize(request, nodeOutputDimensions(data, kind, textOf(route?.workflowId), source));
  // Judged on the data as it came in, not on `sized`, where the computed width and height have
  // been written. A node with a width of 1024 and no height is open and gets a ratio as well.
  const isOpen = !isFiniteNumber(data.width) || !isFiniteNumber(data.height);
  if (!isOpen || actionId === ENHANCE) return sized;
  const ratio =
    actionId === PANORAMA ? (settings.panoramaAspect ?? '2:1') : (settings.storyboardRatio ?? '16:9');
  return withNodeData(sized, { aspectRatio: ratio, ratio });
}
