// The menu of models of one node: what it offers, which one is current, and what changes when another one is chosen.
import type { CanvasSettings } from '../../config/contracts/canvas-document.ts';
import { mediaProviderName, OWN_IMAGE_SERVICE } from '../../config/contracts/cloud-media/provider-names.ts';
import {
  type CloudMediaKind,
  mediaProviderProtocol,
} from '../../config/contracts/cloud-media/provider-protocol.ts';
import { cloudWorkflowCapabilities } from '../../config/contracts/cloud-workflow/request.ts';
import { canReturnToModelPreparationEditing } from '../../config/contracts/comfy/model-node-failure.ts';
import { finding } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import { completeMediaRoute, type MediaRoute } from '../../config/contracts/models/media-routes.ts';
import type { ProductMode } from '../../config/contracts/models/model-product.ts';
import type { ModelProductSelection } from '../../config/contracts/models/product-selection.ts';
import { dataOf, type NodeData, type Stored } from '../../config/contracts/node-data/node-data.ts';
import type { ConnectedMediaReference } from '../media/connected-media-inputs.ts';
import type { GenerationModelOption, NodeModelProduct } from '../media-actions/generation-model-option.ts';
import { modelSwitchParameterPatch } from '../media-actions/products/model-switch.ts';
import {
  initialProductSelection,
  nodeProductSelection,
  productMode,
  selectModelProductMode,
} from '../media-actions/products/product-selection.ts';
import { currentMediaModelRoutes } from '../settings/chosen-media-routes.ts';
import {
  mediaRouteFromOption,
  modelOptionMatchesRoute,
  nodeOwnMediaRoute,
  type RoutedNode,
  resolveNodeMediaRoute,
} from './media-routes.ts';

/**
 * A summary is a snapshot: select keeps the node, route and options it was made with, so a changed
 * node needs a new summary.
 */
export interface ModelOptionSummary {
  /** Empty when there is none. */
  mediaModelId: string;
  mediaModelLabel: Said;
  /**
   * May begin with a model that is unknown here, which select will not take.
   */
  mediaModelOptions: readonly GenerationModelOption[];
  /** Nothing when the model can't be chosen, or is the node's already. */
  select(modelId: string, references: readonly ConnectedMediaReference[]): ModelChoice | undefined;
}

export interface ModelChoice {
  selected: GenerationModelOption;
  /** Of the node's data. */
  patch: Stored<NodeData>;
}

/**
 * The detail line of an entry for a model that no option stands for.
 */
const OF_THE_PROJECT: Readonly<Record<CloudMediaKind, string>> = {
  image: '当前项目图像模型',
  audio: '当前项目音频模型',
  '3d': '当前项目3D模型',
  video: '当前项目视频模型',
};

/**
 * Resolves the node's route, gathers the options of the category, adds those that exist only in a
 * route, and then looks for the option that stands for the route. The steps depend on this order:
 * a model known from a route alone has to be in the list before it is matched, or it would be
 * shown as missing.
 */
export function summarizeNodeModelOptions(
  node: RoutedNode,
  category: CloudMediaKind,
  settings: CanvasSettings,
  models: readonly GenerationModelOption[],
): ModelOptionSummary {
  // The node's own choice counts only when the category is the kind that it makes. For another
  // category the last used route decides.
  const resolved = resolveNodeMediaRoute(node, settings, category);
  // Asks whether the option behind the resolved route needs a ComfyUI that isn't there.
  const lacksComfy = models.some(
    (option) => option.lacksComfy && modelOptionMatchesRoute(option, resolved, models),
  );
  // What its user has chosen stays. What was only used last would fail.
  const route = lacksComfy && !nodeOwnMediaRoute(node) ? undefined : resolved;
  const routeOfCanvas = completeMediaRoute(objectOf(settings.mediaRoutes)[category]);
  const chosen = completeMediaRoute(currentMediaModelRoutes()?.selection?.[category]);
  // Routes that aren't current still bring their models into the menu. A model already listed is
  // not added twice, so the three may be the same route. The node's route comes last, because a
  // later workflow replaces an earlier one on the same option.
  const options = [routeOfCanvas, chosen, route].reduce<readonly GenerationModelOption[]>(
    (known, each) => withOwnModel(withImportedWorkflow(known, each), each, category),
    models.filter((option) => option.category === category),
  );
  const matching = options.find((option) => modelOptionMatchesRoute(option, route, options));
  // A cloud music model without an option gets a label saying that it isn't set up, instead of an
  // entry in the list.
  const isPendingMusic =
    category === 'audio' &&
    !matching &&
    route?.source === 'cloud' &&
    mediaProviderProtocol(route.providerId, route.modelId, 'audio')?.audioTask === 'music';
  // Only the list on display gets the route's workflow. Matching and select go on using the
  // options as they were.
  const offered = options.map((option) =>
    route?.workflowId && option.id === route.modelId ? { ...option, workflowId: route.workflowId } : option,
  );
  // With the route on gone and ray-2 as the one option, the list becomes gone, ray-2. This must
  // come before the search for the current entry below, which finds the added one by its id.
  if (route && !matching && !isPendingMusic) offered.unshift(missingModel(route, category));

  const current = matching ?? offered.find(({ id }) => id === route?.modelId);
  // When each option lacks ComfyUI, or there is none, the user is asked to add a model and not to
  // choose one.
  const nothingChosen = options.some((option) => !option.lacksComfy) ? '选择模型' : '请添加模型';
  // For pending music there is no current entry, so the id comes from the route itself.
  return {
    mediaModelId: current?.id ?? route?.modelId ?? '',
    mediaModelLabel: isPendingMusic
      ? finding('music_model_unconfigured', { model: route.modelId })
      : (current?.label ?? route?.modelId ?? nothingChosen),
    mediaModelOptions: offered,
    select(modelId, references) {
      const selected = options.find(({ id }) => id === modelId);
      // Both id and provider have to agree, since two providers may serve a model under the same
      // id.
      const isUsed = selected?.id === route?.modelId && selected?.providerId === route?.providerId;
      if (!selected || isUsed) return undefined;
      // The product of the matched option goes along as the previous one, for the switch of
      // parameters to start from.
      return { selected, patch: patchFor(node, matching?.product, selected, references) };
    },
  };
}

/** A cloud workflow is known only to the route that it was imported for. */
function withImportedWorkflow(
  options: readonly GenerationModelOption[],
  route: MediaRoute | undefined,
): readonly GenerationModelOption[] {
  // The id and the configuration belong together. A route with only one of them leaves the list
  // untouched.
  if (route?.source !== 'cloud' || !route.workflowApi || !route.workflowId) return options;
  const { providerId, modelId, workflowId, workflowApi } = route;
  const capabilities = cloudWorkflowCapabilities(workflowApi);
  // Capabilities are set only when the workflow yields some. Otherwise those that a known option
  // already has would be overwritten with nothing.
  const fields = { workflowId, workflowApi, ...(capabilities && { capabilities: { ...capabilities } }) };
  const isMeant = (option: GenerationModelOption) =>
    option.id === modelId && option.providerId === providerId;
  // A known model keeps its label and place and just gains the workflow.
  if (options.some(isMeant)) {
    return options.map((option) => (isMeant(option) ? { ...option, ...fields } : option));
  }
  // The category is that of the workflow, not that of the menu, and the list isn't filtered again
  // afterwards.
  const imported: GenerationModelOption = {
    id: modelId,
    label: `${mediaProviderName(providerId)} · ${workflowId}`,
    detail: '已导入的工作流 API 配置',
    category: workflowApi.kind,
    providerId,
    origin: 'configured',
    runtimeVerified: false,
    ...fields,
  };
  return [...options, imported];
}

/** What a service of one's own serves stands only in the route that names it. */
function withOwnModel(
  options: readonly GenerationModelOption[],
  route: MediaRoute | undefined,
  category: CloudMediaKind,
): readonly GenerationModelOption[] {
  if (route?.providerId !== OWN_IMAGE_SERVICE || category !== 'image') return options;
  const { modelId: id, providerId } = route;
  // An option that is already listed is left as it is, with its own label and detail.
  if (options.some((option) => option.id === id && option.providerId === providerId)) return options;
  const detail = mediaProviderName(providerId);
  const own = { id, label: id, detail, category, providerId, origin: 'configured', runtimeVerified: false };
  return [...options, own as GenerationModelOption];
}

/** The node keeps a model that this machine doesn't know. */
const missingModel = (
  { modelId, providerId, source, workflowApi, workflowId }: MediaRoute,
  category: CloudMediaKind,
): GenerationModelOption => ({
  id: modelId,
  label: modelId,
  detail: OF_THE_PROJECT[category],
  category,
  providerId,
  origin: source === 'local' ? 'local' : 'configured',
  runtimeVerified: false,
  ...(workflowApi && { workflowApi }),
  ...(workflowId && { workflowId }),
});

/**
 * Builds what has to change in the node's data. A key with the value undefined removes a setting,
 * while an absent key leaves it alone.
 */
function patchFor(
  node: RoutedNode,
  previous: NodeModelProduct | undefined,
  selected: GenerationModelOption,
  references: readonly ConnectedMediaReference[],
): Stored<NodeData> {
  const { id: modelId, providerId, category: kind, workflowApi, product } = selected;
  const data = dataOf(node);
  const selection = product && selectionFor(product, data, references);
  // The mode of a product decides the operation. A model without modes falls back on whether a
  // tool is at work on the node.
  const operation = (selection && productMode(product, selection)?.operation) ?? toolOperation(data);
  const route = { providerId, modelId, kind, referenceCount: references.length, workflowApi };
  // Later entries win. The route stands last, so nothing in the parameter patch can replace it,
  // and the operation is written for images only.
  return {
    ...(canReturnToModelPreparationEditing(node.data) && {
      status: 'idle',
      progress: 0,
      errorMessage: undefined,
      generationFailure: undefined,
    }),
    ...modelSwitchParameterPatch(previous, product, selection, route, data),
    ...(kind === 'image' && { operation }),
    mediaRoute: mediaRouteFromOption(selected),
  };
}

/** A model that is told what to make takes connected pictures along; only a tool works on the node's own. */
const toolOperation = ({ mediaActionId, operation }: NodeData): 'edit' | 'generate' =>
  mediaActionId && operation === 'edit' ? 'edit' : 'generate';

/** The mode of the product that does what the node is at: a connected picture is there to be changed. */
function selectionFor(
  product: NodeModelProduct,
  data: NodeData,
  references: readonly ConnectedMediaReference[],
): ModelProductSelection {
  // Products for other media get their selection from the connected references. The earlier
  // selection is withheld, because it belonged to another model.
  if (product.nodeKind !== 'image') {
    return nodeProductSelection(product, undefined, { ...data, connectedInputAssets: references });
  }
  // One connected picture is enough to ask for editing. Other kinds of references don't count.
  const operation = references.some(({ kind }) => kind === 'image') ? 'edit' : toolOperation(data);
  const initial = initialProductSelection(product, operation);
  // Modes tied to a media action are left out, so that choosing a model never switches a node to a
  // tool by way of this search.
  const modes = product.capabilityProfile.modes.filter(({ mediaActionId }) => !mediaActionId);
  const fits = (mode: ProductMode | undefined) => mode?.operation === operation;
  if (fits(productMode(product, initial))) return initial;
  const takesPictures = ({ inputs }: ProductMode) => inputs.some(({ kind }) => kind === 'image');
  // An exact operation comes first. Only for editing does any mode that accepts a picture do as
  // well: a generate mode with an image input is taken when no mode edits.
  const mode = modes.find(fits) ?? (operation === 'edit' ? modes.find(takesPictures) : undefined);
  return mode ? selectModelProductMode(product, initial, mode, undefined) : initial;
}
