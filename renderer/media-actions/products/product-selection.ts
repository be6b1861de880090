// How a node holds on to a model product: which of its modes, which values, which LoRAs.
import { failure, finding } from '../../../config/contracts/failure.ts';
import { hasOnly, isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ControlValue, ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import {
  activeStoredModelParameters,
  controlsOfMode,
} from '../../../config/contracts/models/parameter-intent.ts';
import type {
  ModelProductSelection,
  SelectedLora,
  StoredSelection,
} from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { productModeInputs } from '../inputs/product-mode-inputs.ts';
import { withActionParameters } from './action-parameters.ts';
import { productParameterValues } from './product-parameters.ts';

/**
 * Gives undefined for an id the product does not have, such as a mode that was removed since the
 * node was stored. Callers have to cope with that.
 */
export const productMode = (
  { capabilityProfile }: NodeModelProduct,
  { modeId }: { modeId?: string },
): ProductMode | undefined => capabilityProfile.modes.find(({ id }) => id === modeId);

/** Most modes start with words only; some have no place for them. */
export function needsWords(product: NodeModelProduct, selection: { modeId?: string }): boolean {
  const mode = productMode(product, selection);
  // An unknown mode counts as needing words, so a missing mode never lets an empty prompt through.
  if (!mode) return true;
  // The control may go by another id as long as it feeds the node's prompt or text. The first
  // match alone decides.
  const isPrompt = ({ id, nodeField }: ModelControl) =>
    id === 'prompt' || nodeField === 'prompt' || nodeField === 'text';
  const prompt = controlsOfMode(product.capabilityProfile, mode.id).find(isPrompt);
  return prompt?.required === true && !mode.allowEmptyPrompt;
}

export function initialProductSelection(
  product: NodeModelProduct,
  operation?: string,
): ModelProductSelection {
  const { modes } = product.capabilityProfile;
  // Modes tied to a media action are left out, as a plain operation does not ask for that action.
  const candidates = modes.filter(
    (mode) => !mode.mediaActionId && (operation === undefined || mode.operation === operation),
  );
  // The operation decides only when exactly one mode fits. With two plain edit modes the first
  // mode of the product is taken, whatever its operation, and productSelectionForOperation settles
  // the matter later.
  const mode = operation !== undefined && candidates.length === 1 ? candidates[0] : modes[0];
  // LoRAs come from the mode, then from the last use, then from the product. An empty list at any
  // step is an answer and stops the search. The clone keeps the node's selection from sharing
  // objects with the product.
  return {
    productId: product.id,
    modeId: mode?.id ?? '',
    expectedConfigurationDigest: product.configurationDigest,
    parameters: {},
    loras: structuredClone(
      lorasOf(mode?.defaultLoras) ?? product.lastUsedLoras?.loras ?? lorasOf(product.defaultLoras) ?? [],
    ),
  };
}

/**
 * Undefined stays undefined, so that the ?? chains of the callers can go on to their next source.
 */
const lorasOf = (ids: readonly string[] | undefined): SelectedLora[] | undefined =>
  ids?.map((id) => ({ id }));

/**
 * Brings a stored selection up to the product as it is now. A selection of another product is
 * dropped whole; one of this product keeps what it has and gets only its gaps filled. A stored
 * modeId is not checked against the modes.
 */
export function nodeProductSelection(
  product: NodeModelProduct,
  stored: StoredSelection | undefined,
  data?: NodeData,
): ModelProductSelection {
  const initial = initialProductSelection(product);
  let selection = initial;
  if (stored?.productId === product.id) {
    const mode = productMode(product, stored);
    selection = {
      ...stored,
      productId: product.id,
      modeId: stored.modeId ?? initial.modeId,
      parameters: stored.parameters ?? {},
      loras: stored.loras ?? lorasOf(mode?.defaultLoras) ?? initial.loras,
    };
  }
  const { configurationStatus, configurationDigest } = product;
  // Only a valid configuration may renew the digest; otherwise the stored one stays.
  if (
    configurationStatus === 'valid' &&
    configurationDigest &&
    selection.expectedConfigurationDigest !== configurationDigest
  ) {
    selection = { ...selection, expectedConfigurationDigest: configurationDigest };
  }
  // Connected inputs can change the mode of a video node only, and only for callers that pass the
  // node's data.
  if (product.nodeKind !== 'video' || !data) return selection;
  const { connectedInputAssets = [], videoInputMode: choice } = data;
  return productModeInputs(product.capabilityProfile, selection, connectedInputAssets, choice).selection;
}

export function selectModelProductMode(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  mode: ProductMode,
  stored: StoredSelection | undefined,
): ModelProductSelection {
  // Has to be judged against the mode that is being left, so the old selection goes in. A mode
  // that declares no LoRAs of its own leaves the present ones alone.
  const replacesLoras = mode.defaultLoras !== undefined && hasUntouchedLoras(product, selection, stored);
  return {
    ...selection,
    modeId: mode.id,
    parameters: activeStoredModelParameters(product.capabilityProfile, mode.id, selection.parameters),
    ...(replacesLoras && { loras: lorasOf(mode.defaultLoras)! }),
  };
}

/** What the user has chosen himself stays, whatever is connected. */
export const chosenModePatch = (
  product: NodeModelProduct,
  selection: ModelProductSelection,
  mode: ProductMode,
): Stored<NodeData> => ({
  mediaProductSelection: selectModelProductMode(product, selection, mode, selection),
  videoInputMode: { productId: product.id, modeId: mode.id },
});

/** The user left the LoRAs as the current mode brings them. */
function hasUntouchedLoras(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  stored: StoredSelection | undefined,
): boolean {
  // Without this line an empty list would count as untouched when the defaults are empty too, and
  // the next mode would add LoRAs that the user does not want.
  if (stored?.productId === product.id && stored.loras?.length === 0) return false;
  const defaults = productMode(product, selection)?.defaultLoras ?? product.defaultLoras;
  // The order of the LoRAs does not matter. Those of the last use count as the user's own where
  // they differ from the defaults.
  return (
    selection.loras.length === defaults.length &&
    defaults.every((id) => selection.loras.some((lora) => lora.id === id && isAsDeclared(product, lora)))
  );
}

/**
 * Left-out fields count as their defaults, so a bare id passes. A disabled LoRA, or a strength
 * that differs from its control's default, is a change; a strength with no such control has no
 * default to equal.
 */
function isAsDeclared({ loras = [] }: NodeModelProduct, lora: SelectedLora): boolean {
  const { id, enabled = true, strengths = {} } = lora;
  const controls = loras.find((each) => each.id === id)?.strengthControls ?? [];
  return (
    hasOnly(lora, ['id', 'enabled', 'strengths']) &&
    enabled &&
    isObject(strengths) &&
    Object.entries(strengths).every(
      ([control, value]) => controls.find((each) => each.id === control)?.default === value,
    )
  );
}

export function productSelectionForOperation(
  product: NodeModelProduct,
  stored: StoredSelection | undefined,
  operation: string,
  mediaActionId?: string,
): ModelProductSelection {
  // With an action the operation is not passed on, because the branch below chooses among the
  // action's modes itself.
  const base = nodeProductSelection(
    product,
    stored ?? initialProductSelection(product, mediaActionId ? undefined : operation),
  );
  // Staying in the same mode returns the selection as it is; only a real switch filters parameters
  // and may replace LoRAs.
  const switched = (mode: ProductMode) =>
    mode.id === base.modeId ? base : selectModelProductMode(product, base, mode, stored);
  const ofOperation = product.capabilityProfile.modes.filter((mode) => mode.operation === operation);

  if (mediaActionId) {
    // Modes that name no action can serve any edit, but they count only if no mode names this
    // action exactly.
    const candidates = ofOperation.filter(({ mediaActionId: own }) => !own || own === mediaActionId);
    const exact = candidates.filter((mode) => mode.mediaActionId === mediaActionId);
    const among = exact.length > 0 ? exact : candidates;
    // One exact mode wins even over the stored one. Among several the current mode must be one of
    // them. With none exact, the current mode is kept if it fits, or a lone general mode is taken.
    const winner =
      (exact.length === 1 ? exact[0] : among.find(({ id }) => id === base.modeId)) ??
      (exact.length === 0 && candidates.length === 1 ? candidates[0] : undefined);
    if (!winner) throw modeRequired('model_mode_for_edit_required');
    return switched(winner);
  }
  if (operation === 'generate' || productMode(product, base)?.operation === operation) return base;
  const [only] = ofOperation;
  // This comes before the count below: no mode for the operation is a mismatch, several are a
  // question to the user.
  if (!base.modeId || !only) {
    throw failure('MODEL_PRODUCT_MODE_MISMATCH');
  }
  if (ofOperation.length > 1) throw modeRequired('model_edit_mode_unclear');
  return switched(only);
}

const modeRequired = (fault: string) =>
  failure('MODEL_PRODUCT_MODE_SELECTION_REQUIRED', { reason: finding(fault) });

/** What a run is asked with: the node's own choice, completed by everything that it leaves to the product. */
export function productSelectionForExecution(
  product: NodeModelProduct,
  data: NodeData,
  operation: string,
): ModelProductSelection {
  // An action counts for edits only, and an empty action id is treated like none.
  const actionId = operation === 'edit' ? data.mediaActionId || undefined : undefined;
  const chosen = productSelectionForOperation(product, data.mediaProductSelection, operation, actionId);
  // The second pass hands over the node's data, so that connected inputs can settle a video mode
  // before the values are worked out for it.
  const selection = operation === 'generate' ? nodeProductSelection(product, chosen, data) : chosen;
  const { editorSettings: settings = {} } = data;
  const values = productParameterValues(product, selection, data);
  // The action's settings work on the finished values, so this step has to follow
  // productParameterValues.
  const parameters = withActionParameters(product, selection.modeId, actionId, settings, values);
  return projectVideoRegionTrackingSelection(product, { ...selection, parameters }, settings);
}

/** The repair of a film's region follows what moves, when its template can. */
export function projectVideoRegionTrackingSelection(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  settings: JsonObject = {},
): ModelProductSelection {
  const { binding } = modelProductBaseTemplate(product.executionProfile, selection.modeId);
  const isTracked =
    productMode(product, selection)?.mediaActionId === 'video.erase-subtitle' &&
    objectOf(binding?.videoRegionMask).strategy === 'native-latent-mask';
  // Any other mode or mask strategy gets its selection back unchanged.
  if (!isTracked) return selection;

  const mode = settings.annotationTrackingMode ?? 'static';
  if (mode !== 'static' && mode !== 'sam3') throw failure('selection_motion_invalid');
  const declared = controlsOfMode(product.capabilityProfile, selection.modeId).map(({ id }) => id);
  // A copy, so the deletions below do not reach the caller's selection.
  const parameters: Record<string, ControlValue> = {
    ...selection.parameters,
    annotationTrackingMode: mode,
  };
  // These controls stay only where the mode declares them.
  for (const id of ['controlStrength', 'controlStart', 'controlEnd']) {
    if (!declared.includes(id)) delete parameters[id];
  }
  // Tracking needs the moment at which the region was drawn. With no annotationAtSec and an
  // eraseStartTime of 2.5 it is 2.5, with neither it is 0. A static region must not keep a moment
  // left over from tracking.
  if (mode === 'sam3') {
    parameters.annotationAtSec = Number(settings.annotationAtSec ?? settings.eraseStartTime ?? 0);
  } else delete parameters.annotationAtSec;
  return { ...selection, parameters };
}

/** Which further outputs a clip may take of this mode. */
export function videoAudioComposition({ executionProfile }: NodeModelProduct, modeId: string): unknown {
  const { binding } = modelProductBaseTemplate(executionProfile, modeId);
  // The mode's own binding goes before the default that holds for the whole profile.
  return binding?.clipComposition ?? executionProfile.bindingDefaults?.clipComposition;
}
