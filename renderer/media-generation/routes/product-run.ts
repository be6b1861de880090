// With what a model product is run for a node: its values, and which node feeds which of its inputs.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type {
  ModelProductSelection,
  SelectedInput,
} from '../../../config/contracts/models/product-selection.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { productModeInputs } from '../../media-actions/inputs/product-mode-inputs.ts';
import {
  nodeProductSelection,
  productMode,
  productSelectionForExecution,
  storedSelection,
} from '../../media-actions/products/product-selection.ts';
import { readNodeModelProduct } from '../../media-actions/products/read-product.ts';
import { storyboardCells } from '../../media-actions/storyboard/storyboard-shots.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { withRepairedInterval } from './region-edit.ts';

/**
 * Without a mode the selection is passed on as it was chosen: no inputs have been worked out for
 * it.
 */
export interface ProductRun {
  readonly selection: ModelProductSelection;
  readonly mode?: ProductMode;
}

/**
 * Settles the selection first, then the mode it points to, and last the inputs, because which
 * references fit depends on the mode.
 */
export async function readProductRun(
  backend: LocalBackend,
  productId: string,
  { node, operation }: { readonly node: CanvasNode; readonly operation: string },
  references: readonly ConnectedMediaReference[],
): Promise<ProductRun> {
  const product = await readNodeModelProduct(backend, productId);
  // A copy, so the given references count instead of those stored in the node, which stays
  // unchanged.
  const data = { ...node.data, connectedInputAssets: references };
  const chosen = productSelectionForExecution(product, data, operation);
  const selection = operation === 'edit' ? withRepairedInterval(product, chosen, data) : chosen;
  const mode = productMode(product, selection);
  if (!mode) return { selection };
  const choice = objectOf(node.data.videoInputMode);
  const placed = productModeInputs(product.capabilityProfile, selection, references, choice);
  // Inactive references are connected but not used by this mode, so they must not reach the
  // inputs.
  const used = placed.references.filter((reference) => !placed.inactive.includes(reference));
  const connected = connectedInputs(mode, used, selection.inputs);
  // The node's own picture goes first, so that it is the one an edit works on. These inputs
  // replace those of the selection, which connectedInputs has read only for films that were
  // silenced.
  const inputs = [...ownInput(node, mode, operation), ...connected];
  const isStoryboard = mode.mediaActionId === 'image.storyboard-grid';
  const storyboardGrid = isStoryboard ? storyboardCells(objectOf(node.data.editorSettings)) : undefined;
  return { selection: { ...selection, inputs, ...(storyboardGrid && { storyboardGrid }) }, mode };
}

/** Who has chosen to make something from words alone needs none of the pictures that are connected. */
export async function wantedReferences(
  backend: LocalBackend,
  { node, operation, route }: Pick<MediaGenerationRequest, 'node' | 'operation' | 'route'>,
  references: readonly ConnectedMediaReference[],
): Promise<readonly ConnectedMediaReference[]> {
  const choice = objectOf(node.data.videoInputMode);
  // A choice made for another product says nothing about this one, so the references are then left
  // as they are. That also spares reading the product.
  const isChosen = operation === 'generate' && route?.productId && choice.productId === route.productId;
  if (!isChosen || references.length === 0) return references;
  const product = await readNodeModelProduct(backend, route.productId!);
  const selection = nodeProductSelection(product, storedSelection(node.data));
  const placed = productModeInputs(product.capabilityProfile, selection, references, choice);
  // Only an explicit choice of text narrows the list; any other input mode keeps all references.
  return placed.explicitText ? placed.references : references;
}

/** An edit works on what the node itself shows. */
function ownInput(node: CanvasNode, { inputs }: ProductMode, operation: string): SelectedInput[] {
  // The first input of the node's own type takes its picture. Nothing is added if the operation
  // isn't an edit, the mode has no such input, or the node holds no asset of the project.
  const slot = inputs.find(({ kind }) => kind === node.type);
  if (operation !== 'edit' || !slot || !currentProjectMediaAssetId(node)) return [];
  return [{ inputId: slot.id, kind: slot.kind, role: slot.role, sourceNodeId: node.id }];
}

/** What is connected feeds the mode; of the node's own choice the films stay without sound that it has silenced. */
export function connectedInputs(
  { inputs }: Pick<ProductMode, 'inputs'>,
  references: readonly Pick<ConnectedMediaReference, 'kind' | 'role' | 'nodeId'>[],
  chosen: readonly SelectedInput[] = [],
): SelectedInput[] {
  // Keeps the order of the references. One without a role counts as a reference, and one whose
  // kind and role match no input is dropped. Places are not counted here; readProductRun has
  // already left out the inactive ones.
  return references.flatMap(({ kind, role = 'reference', nodeId: sourceNodeId }) => {
    const slot = inputs.find((each) => each.kind === kind && each.role === role);
    // Node and kind must both match: a film of node a that was chosen with includeAudio false
    // stays silent, while a film of node b keeps its sound. The flag is written only when it is
    // false.
    const isSilent = chosen.some(
      (each) => each.includeAudio === false && each.kind === kind && each.sourceNodeId === sourceNodeId,
    );
    return slot
      ? [{ inputId: slot.id, kind, role, sourceNodeId, ...(isSilent && { includeAudio: false }) }]
      : [];
  });
}
