// How many pixels an edit makes that draws its picture anew.
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  type Dimensions,
  dimensionSuggestion,
  onGrid,
} from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import {
  isObject,
  isPositiveWhole,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { nodeMediaReference } from '../../media/connected-media-inputs.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { productMode } from '../products/product-selection.ts';
import { localMediaBundle } from '../workflows/media-product-bundles.ts';
import { selectProductWorkflowId } from '../workflows/product-workflow.ts';
import { type SizeConstraints, workflowSizeConstraints } from '../workflows/workflow-sizes.ts';

/**
 * Three outcomes share this type. An empty object means that no size was typed in, `dimensions` is
 * a size that can be used, and `issue` is the message for one that can't. Checking `issue` first
 * tells the compiler which of the other fields may be there.
 */
export type RedrawPixels =
  | { issue?: undefined; dimensions?: Dimensions }
  | { issue: string; suggested?: Dimensions; dimensions?: undefined };

/** Whoever asked for one of these has settled the size. */
const SIZES = ['width', 'height', 'aspectRatio', 'ratio', 'resolution'];

/** A registered product decides its size itself, except for what was asked for. */
export function imageActionPixelPatch(
  node: CanvasNode,
  actionId: string,
  isRegistered: boolean,
  intent: JsonObject = {},
): Stored<NodeData> {
  // An action whose spec doesn't take its size from the source gets an empty patch, and so does an
  // unknown one.
  if (mediaActionSpec(actionId)?.size !== 'source') return {};
  const open = ['width', 'height'].filter((side) => intent[side] === undefined);
  // The open sides are named with the value undefined rather than left out, so a spread of this
  // patch overwrites a size that is already there. With an intent of `{ width: 512 }` the patch is
  // `{ height: undefined }`.
  if (isRegistered) return Object.fromEntries(open.map((side) => [side, undefined]));
  // One side that was asked for is enough to keep the source size out, since mixing the two could
  // distort the picture. A picture of unknown size spreads to an empty patch.
  return open.length < 2 ? {} : { ...mediaPixelSize(node) };
}

/** What was typed in as the size of a redrawn picture; nothing when the fields are empty. */
export function redrawPixelSelection(settings: JsonObject, constraints?: SizeConstraints): RedrawPixels {
  const { redrawOutputWidth: width, redrawOutputHeight: height } = settings;
  if (width === undefined && height === undefined) return {};
  // One side alone also ends here, because the test above lets through only the case where both
  // are missing.
  if (!isPositiveWhole(width) || !isPositiveWhole(height)) return { issue: '请填写有效的输出宽和高。' };
  // Without constraints, whatever positive whole numbers were typed in are accepted as they are.
  if (!constraints || fits({ width, height }, constraints)) return { dimensions: { width, height } };
  const suggested = dimensionSuggestion(width, height, constraints.width, constraints.height);
  // `suggested` is left out when no size near the typed one could be found, so a reader has to
  // allow for an issue without a suggestion.
  return { issue: '当前尺寸无法用于所选工作流。', ...(suggested && { suggested }) };
}

/**
 * Only a local ComfyUI route without a product has limits to look up here. The result fits the
 * `constraints` of `redrawPixelSelection`, where undefined means that no grid is checked.
 */
export function redrawWorkflowPixels(route: MediaRoute | undefined): SizeConstraints | undefined {
  if (route?.source !== 'local' || route.providerId !== 'comfyui' || route.productId) return undefined;
  return workflowSizeConstraints(
    selectProductWorkflowId(localMediaBundle(route.modelId), route, 'edit', true),
  );
}

/** The size of the picture itself, as near as the product's workflow can make it. */
export function registeredRedrawPixels(
  node: CanvasNode,
  product: NodeModelProduct,
  selection: ModelProductSelection,
  intent: JsonObject = {},
): Dimensions | undefined {
  if (product.executionProfile?.backend !== 'comfyui') return undefined;
  // A single one of these names is enough: an intent with only `ratio` already stops the source
  // size from being used.
  if (SIZES.some((name) => intent[name] !== undefined)) return undefined;
  const shown = nodeMediaReference(node)?.assetId;
  const { sourceAssetId } = dataOf(node);
  // The size is measured on the picture that the node shows. When the data names another asset as
  // the source, that size would belong to the wrong picture.
  if (!shown || (sourceAssetId && sourceAssetId !== shown)) return undefined;

  const { binding } = modelProductBaseTemplate(product.executionProfile, selection.modeId);
  const workflowId = textOf(binding?.workflowId);
  // Both sides have to be open. With one of them set by the user, the pair worked out below would
  // no longer belong together.
  const isOpen = ['width', 'height'].every((side) =>
    isLeftToUs(side, product, selection, listOf(binding?.parameterBindings)),
  );
  const size = mediaPixelSize(node);
  const constraints = workflowId && isOpen ? workflowSizeConstraints(workflowId) : undefined;
  if (!size || !constraints) return undefined;
  if (fits(size, constraints)) return { width: size.width, height: size.height };
  // The nearest size on the grid may not exist; then this is undefined too, just as when the size
  // or the constraints are unknown.
  return dimensionSuggestion(size.width, size.height, constraints.width, constraints.height);
}

/** The template takes this side from one control, and the user has given that none. */
function isLeftToUs(
  side: string,
  product: NodeModelProduct,
  selection: ModelProductSelection,
  bindings: readonly unknown[],
): boolean {
  const { controls } = product.capabilityProfile;
  // The controls of the product and those of the chosen mode are searched together. Controls that
  // take their value from the configuration don't count. Two that are left for the same side make
  // it unclear which one to fill, so that counts as not open, just like none.
  const [control, ...others] = [...controls, ...(productMode(product, selection)?.controls ?? [])].filter(
    ({ nodeField, valueSource }) => nodeField === side && valueSource !== 'configuration',
  );
  if (!control || others.length > 0) return false;
  const { parameters } = selection;
  // A value can be stored under the id of the control or under the name of the side; either one is
  // the user's choice.
  if (parameters[control.id] !== undefined || parameters[side] !== undefined) return false;
  // Without a binding to this control, a size that is worked out here would have no way into the
  // template.
  return bindings.some((each) => isObject(each) && each.controlId === control.id);
}

const fits = ({ width, height }: Dimensions, constraints: SizeConstraints): boolean =>
  onGrid(width, constraints.width) && onGrid(height, constraints.height);
