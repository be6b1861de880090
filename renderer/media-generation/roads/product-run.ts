// With what a model product is run for a node: its values, and which node feeds which of its inputs.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type {
  ModelProductSelection,
  SelectedInput,
} from '../../../config/contracts/models/product-selection.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { productModeInputs } from '../../media-actions/inputs/product-mode-inputs.ts';
import { productPromptText } from '../../media-actions/inputs/transcripts.ts';
import { productMode, productSelectionForExecution } from '../../media-actions/products/product-selection.ts';
import { readNodeModelProduct } from '../../media-actions/products/read-product.ts';
import { storyboardCells } from '../../media-actions/storyboard/storyboard-shots.ts';
import { workflowPrompt } from '../executor/generation-prompt.ts';
import { withRepairedInterval } from './region-edit.ts';

export interface ProductRun {
  readonly selection: ModelProductSelection;
  readonly mode?: ProductMode;
  /** In the roles that the mode gives them; without those that the user has chosen to leave aside. */
  readonly references: readonly ConnectedMediaReference[];
}

export async function readProductRun(
  backend: LocalBackend,
  productId: string,
  { node, operation }: { readonly node: CanvasNode; readonly operation: string },
  references: readonly ConnectedMediaReference[],
): Promise<ProductRun> {
  const product = await readNodeModelProduct(backend, productId);
  const data = { ...dataOf(node), connectedInputAssets: references };
  const written = productSelectionForExecution(product, data, operation);
  // Connected texts are only added to a prompt, and most modes need one.
  const isWordless =
    operation === 'generate' && !productPromptText(data) && !productMode(product, written)?.allowEmptyPrompt;
  const prompt = isWordless ? workflowPrompt(data, product.nodeKind) : '';
  const chosen = prompt ? productSelectionForExecution(product, { ...data, prompt }, operation) : written;
  const selection = operation === 'edit' ? withRepairedInterval(product, chosen, data) : chosen;
  const mode = productMode(product, selection);
  if (!mode) return { selection, references };
  const placed = productModeInputs(product.capabilityProfile, selection, references, data.videoInputMode);
  const connected = connectedInputs(mode, placed.active, selection.inputs);
  const inputs = withinPlaces(mode, [...ownInput(node, mode, operation), ...connected]);
  const isStoryboard = mode.mediaActionId === 'image.storyboard-grid';
  const storyboardGrid = isStoryboard ? storyboardCells(data.editorSettings ?? {}) : undefined;
  return {
    selection: { ...selection, inputs, ...(storyboardGrid && { storyboardGrid }) },
    mode,
    references: placed.references,
  };
}

/** An edit works on what the node itself shows. */
function ownInput(node: CanvasNode, { inputs }: ProductMode, operation: string): SelectedInput[] {
  const slot = inputs.find(({ kind }) => kind === node.type);
  if (operation !== 'edit' || !slot || !currentProjectMediaAssetId(node)) return [];
  return [{ inputId: slot.id, kind: slot.kind, role: slot.role, sourceNodeId: node.id }];
}

/** The first ones count: what an edited picture was made from may still be connected. */
function withinPlaces({ inputs }: ProductMode, fed: readonly SelectedInput[]): SelectedInput[] {
  return fed.filter(({ inputId }, index) => {
    const before = fed.slice(0, index).filter((each) => each.inputId === inputId).length;
    return inputs.some(({ id, maximum }) => id === inputId && before < maximum);
  });
}

/** What is connected feeds the mode; of the node's own choice the films stay without sound that it has silenced. */
export function connectedInputs(
  { inputs }: Pick<ProductMode, 'inputs'>,
  references: readonly Pick<ConnectedMediaReference, 'kind' | 'role' | 'nodeId'>[],
  chosen: readonly SelectedInput[] = [],
): SelectedInput[] {
  return references.flatMap(({ kind, role = 'reference', nodeId: sourceNodeId }) => {
    const slot = inputs.find((each) => each.kind === kind && each.role === role);
    const isSilent = chosen.some(
      (each) => each.includeAudio === false && each.kind === kind && each.sourceNodeId === sourceNodeId,
    );
    return slot
      ? [{ inputId: slot.id, kind, role, sourceNodeId, ...(isSilent && { includeAudio: false }) }]
      : [];
  });
}
