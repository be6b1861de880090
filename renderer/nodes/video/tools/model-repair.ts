// Some models repair a part of a film after a description.
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type { ProductMode } from '../../../../config/contracts/models/model-product.ts';
import {
  nodeProductSelection,
  selectModelProductMode,
  storedSelection,
} from '../../../media-actions/products/product-selection.ts';
import type {
  GenerationModelOption,
  NodeModelProduct,
} from '../../../model-routes/generation-model-option.ts';

const REPAIR = 'video.erase-subtitle';

export const productRoute = ({ id }: NodeModelProduct) => ({
  ...{ source: 'local' as const, providerId: 'comfyui', modelId: id, productId: id },
});

export function findProduct(
  options: readonly GenerationModelOption[],
  offers: (mode: ProductMode) => boolean,
): NodeModelProduct | undefined {
  return options.find(
    ({ product }) => product?.nodeKind === 'video' && product.capabilityProfile.modes.some(offers),
  )?.product;
}

export const repairsFilms = ({ mediaActionId }: ProductMode): boolean => mediaActionId === REPAIR;

/** From now on the node's repairs are made by this model. */
export function modelRepairPatch(data: JsonObject, product: NodeModelProduct): JsonObject {
  const stored = storedSelection(data);
  const selection = nodeProductSelection(product, stored);
  const mode = product.capabilityProfile.modes.find(repairsFilms)!;
  const chosen = {
    route: productRoute(product),
    selection: selectModelProductMode(product, selection, mode, stored),
  };
  const { annotationSelection, ...settings } = objectOf(data.editorSettings);
  const { annotationSelectionMode = 'rectangle' } = objectOf(annotationSelection);
  const kept = annotationSelection && annotationSelectionMode === 'rectangle' ? { annotationSelection } : {};
  return {
    editorTool: 'erase-subtitle',
    editorRecipeActionId: REPAIR,
    editorSettings: {
      ...{ ...settings, ...kept, repairEngine: 'model', eraseMode: 'inpaint' },
      annotationTrackingMode: 'static',
    },
    videoActionProducts: { ...objectOf(data.videoActionProducts), [REPAIR]: chosen },
  };
}
