// A new shot that a model makes out of a film after a description.
import type { ProductMode } from '../../../../config/contracts/models/model-product.ts';
import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { nodeProductSelection } from '../../../media-actions/products/product-selection.ts';
import { productRoute } from '../tools/model-repair.ts';

/**
 * Gives undefined when the mode takes no film as a reference; `makesEffects` turns that into a
 * refusal.
 */
const filmInput = ({ inputs }: ProductMode) =>
  inputs.find(({ kind, role }) => kind === 'video' && role === 'reference');

/**
 * The strict comparison makes a missing flag count as no. The second condition is what allows
 * `videoEffectShot` to use `filmInput(mode)` without a check.
 */
export const makesEffects = (mode: ProductMode): boolean =>
  mode.preferredForPromptEffects === true && filmInput(mode) !== undefined;

/** What the new shot starts with. */
export function videoEffectShot(filmId: string, data: NodeData, product: NodeModelProduct): NodeData {
  // Precondition: the product has at least one mode that passes `makesEffects`, otherwise reading
  // its input throws. The first such mode is taken.
  const mode = product.capabilityProfile.modes.find(makesEffects)!;
  const { id: inputId, role, kind } = filmInput(mode)!;
  return {
    clipTitle: '提示词转场与特效',
    prompt: '',
    mediaRoute: productRoute(product),
    mediaProductSelection: {
      ...nodeProductSelection(product, data.mediaProductSelection),
      modeId: mode.id,
      parameters: {},
      inputs: [{ inputId, role, kind, sourceNodeId: filmId }],
    },
    videoInputMode: { productId: product.id, modeId: mode.id },
  };
}
