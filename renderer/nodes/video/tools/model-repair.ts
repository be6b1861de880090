// Some models repair a part of a film after a description.
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { ProductMode } from '../../../../config/contracts/models/model-product.ts';
import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type {
  GenerationModelOption,
  NodeModelProduct,
} from '../../../media-actions/generation-model-option.ts';
import {
  nodeProductSelection,
  selectModelProductMode,
} from '../../../media-actions/products/product-selection.ts';
import { isModelRepair } from './repair-settings.ts';

const REPAIR = 'video.erase-subtitle';

export const productRoute = ({ id }: NodeModelProduct) => ({
  source: 'local' as const,
  providerId: 'comfyui',
  modelId: id,
  productId: id,
});

export function findProduct(
  options: readonly GenerationModelOption[],
  offers: (mode: ProductMode, product: NodeModelProduct) => boolean,
): NodeModelProduct | undefined {
  return options.find(
    ({ product }) =>
      product?.nodeKind === 'video' && product.capabilityProfile.modes.some((mode) => offers(mode, product)),
  )?.product;
}

export const repairsFilms = ({ mediaActionId }: ProductMode): boolean => mediaActionId === REPAIR;

/** The model gets nothing but the marked rectangle, and what it makes of that is put back. */
export const replacesCrops = (mode: ProductMode, { executionProfile }: NodeModelProduct): boolean => {
  const { videoRegionMask } = objectOf(objectOf(executionProfile.templateBindings)[mode.id]);
  return repairsFilms(mode) && objectOf(videoRegionMask).strategy === 'cropped-reference';
};

/** In the middle, where things and people are. */
const USUAL_CROP = { cropX: 30, cropY: 25, cropWidth: 40, cropHeight: 50 };

/** Opens the tool with this model at work, which marked parts are repaired by from now on. */
export function cropReplacePatch(data: NodeData, product: NodeModelProduct): NodeData {
  const patch = modelRepairPatch(data, product, replacesCrops);
  const editorSettings = { annotationSelection: USUAL_CROP, ...objectOf(patch.editorSettings) };
  return { ...patch, editorTool: 'crop-replace', editorSettings };
}

/** What is marked stays as it is where a model repairs it already. */
export function repairByModelPatch(data: NodeData, product: NodeModelProduct): NodeData {
  const { editorSettings } = data;
  const patch = modelRepairPatch(data, product);
  return editorSettings && isModelRepair(editorSettings) ? { ...patch, editorSettings } : patch;
}

/** From now on the node's repairs are made by this model. */
function modelRepairPatch(
  data: NodeData,
  product: NodeModelProduct,
  prefers: (mode: ProductMode, product: NodeModelProduct) => boolean = repairsFilms,
): NodeData {
  const { mediaProductSelection: stored } = data;
  const selection = nodeProductSelection(product, stored);
  const { modes } = product.capabilityProfile;
  const mode = modes.find((each) => prefers(each, product)) ?? modes.find(repairsFilms)!;
  const chosen = {
    route: productRoute(product),
    selection: selectModelProductMode(product, selection, mode, stored),
  };
  const { annotationSelection, ...settings } = data.editorSettings ?? {};
  const { annotationSelectionMode = 'rectangle' } = objectOf(annotationSelection);
  const kept = annotationSelection && annotationSelectionMode === 'rectangle' ? { annotationSelection } : {};
  return {
    editorTool: 'erase-subtitle',
    editorRecipeActionId: REPAIR,
    editorSettings: {
      ...settings,
      ...kept,
      repairEngine: 'model',
      eraseMode: 'inpaint',
      annotationTrackingMode: 'static',
    },
    videoActionProducts: { ...data.videoActionProducts, [REPAIR]: chosen },
  };
}
