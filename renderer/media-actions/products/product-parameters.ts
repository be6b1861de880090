// The values that a product runs with: the node's fields, what was stored for the product, and what it declares itself.
import {
  mediaRatioDimensions,
  mediaResolutionLongestEdge,
} from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject } from '../../../config/contracts/json-values.ts';
import {
  type ControlValue,
  type ControlValues,
  isControlValue,
  type ModelControl,
  takesValue,
} from '../../../config/contracts/models/model-controls.ts';
import {
  activeStoredModelParameters,
  applyModelParameterIntent,
  controlsOfMode,
  isSelectable,
  modelProductRatioParameters,
  onlyOne,
} from '../../../config/contracts/models/parameter-intent.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAskedFor, sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { productPromptText } from '../inputs/transcripts.ts';

/**
 * Fields of one group are dropped together: a width without its height would be half a size.
 */
const MEASURED = [['width', 'height'], ['duration']] as const;

/**
 * Starts with the stored values, lets each selectable control of the mode add or replace its own,
 * and only then derives a size from the ratio, because that depends on which sizes are still
 * unset.
 */
export function productParameterValues(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  given: NodeData,
): ControlValues {
  const { capabilityProfile: profile, executionProfile: execution } = product;
  const { modeId } = selection;
  const controls = controlsOfMode(profile, modeId);
  const isGenerating = profile.modes.find(({ id }) => id === modeId)?.operation === 'generate';
  const stored = activeStoredModelParameters(profile, modeId, selection.parameters);
  // Only a generating mode has values of its own: a stored one or, for video, a declared default
  // as well.
  const hasOwn = ({ id, default: declared }: ModelControl) =>
    isGenerating && (Object.hasOwn(stored, id) || (product.nodeKind === 'video' && declared !== undefined));
  const data = wishesOf(given, controls, hasOwn);
  const policy = modelProductBaseTemplate(execution, modeId).binding?.nodeParameterPolicy;
  const { productId: chosenId = product.id } = data.mediaProductSelection ?? {};
  // Under the second policy the defaults count only if the node's selection names another product.
  // A node without a selection is treated as if it had this one.
  const startsFromDefaults =
    policy === 'declared-defaults-with-explicit-overrides' ||
    (policy === 'declared-defaults-on-product-change' && chosenId !== product.id);
  const words = [data.text, data.prompt, data.connectedAudioText];
  const isSpoken = product.nodeKind === 'audio' && words.some((each) => each !== undefined);
  const fields: JsonObject = data;

  const values: Record<string, ControlValue> = { ...stored };
  for (const control of controls.filter(isSelectable)) {
    const { id, nodeField, default: declared } = control;
    // The order of these branches is the precedence. Spoken words replace even a stored text. A
    // stored value is final only under a policy: with 20 stored and 30 in the node's field, a
    // policy keeps 20, and without one the field's 30 wins.
    if (isSpoken && (nodeField === 'prompt' || nodeField === 'text')) values[id] = productPromptText(data);
    else if (policy !== undefined && Object.hasOwn(values, id)) continue;
    else if (startsFromDefaults && declared !== undefined) values[id] = declared;
    else if (nodeField && isControlValue(fields[nodeField])) values[id] = fields[nodeField];
  }

  const ratio = ratioAskedFor(data);
  if (!isGenerating) return values;
  // An image gets a size from its ratio only if the node holds no modelParameterIntent.
  if (product.nodeKind === 'image' && ratio && data.modelParameterIntent === undefined) {
    return withPictureSize(product, modeId, values, controls, ratio, data.resolution);
  }
  return product.nodeKind === 'video'
    ? modelProductRatioParameters(execution, values, ratio, controls)
    : values;
}

/**
 * A node notes what its media measure where a wish would stand, but for a clip. What its model can't make was none, and
 * neither is the size of a result where the product has a value of its own: each further one would be larger.
 */
function wishesOf(
  data: NodeData,
  controls: readonly ModelControl[],
  hasOwn: (control: ModelControl) => boolean,
): NodeData {
  const { modelParameterIntent: typed = {}, mediaDimensions = {}, assetId } = data;
  // Dimensions that were noted for another asset say nothing about the one that is shown now.
  const shown = mediaDimensions.assetId === assetId ? mediaDimensions : {};
  const isNone = (field: (typeof MEASURED)[number][number]) => {
    const value = data[field];
    // A value with an intent of its own was asked for, so it always stays a wish.
    if (!isControlValue(value) || typed[field] !== undefined) return false;
    // A width equal to the noted one, or with none noted, counts as measured. With 1280 noted, a
    // width of 1024 is a wish, though it is still dropped if the control doesn't take it. A
    // duration always counts as measured.
    const isAsShown = field === 'duration' || (shown[field] ?? value) === value;
    return controls.some(
      (control) =>
        control.nodeField === field && (!takesValue(control, value) || (isAsShown && hasOwn(control))),
    );
  };
  // Only media without metadata of a generation are treated as measured.
  const isMeasured = Boolean(assetId) && data.generatedMediaMetadata === undefined;
  // A new sound is 0 seconds long: that was no wish either.
  const isUnset = (field: (typeof MEASURED)[number][number]) =>
    data[field] === 0 && typed[field] === undefined;
  // One field is enough to drop its group, so a height of 0 takes the width with it. The check for
  // 0 applies without an asset too.
  const none = MEASURED.filter((fields) =>
    fields.some((field) => isUnset(field) || (isMeasured && isNone(field))),
  );
  // A copy with the dropped fields blanked; the node's data stay as they were.
  return { ...data, ...Object.fromEntries(none.flat().map((field) => [field, undefined])) };
}

function withPictureSize(
  { capabilityProfile: profile }: NodeModelProduct,
  modeId: string,
  values: ControlValues,
  controls: readonly ModelControl[],
  ratio: string,
  resolution: unknown,
): ControlValues {
  const width = onlyOne(controls, ({ nodeField }) => nodeField === 'width');
  const height = onlyOne(controls, ({ nodeField }) => nodeField === 'height');
  // Either side that already has a value settles the matter, and the ratio is ignored.
  const isOpen = width && height && values[width.id] === undefined && values[height.id] === undefined;
  if (!isOpen) return values;
  // Checked only once the ratio is really needed, so an unreadable one doesn't fail a run that has
  // its size in pixels.
  if (!sidesOfRatio(ratio)) throw failure('picture_ratio_invalid');
  // With a resolution, width and height are worked out from its longest edge. Without one, only
  // the ratio is passed on.
  const intent = isNonEmptyText(resolution)
    ? { ...mediaRatioDimensions(ratio, mediaResolutionLongestEdge(resolution)) }
    : { aspectRatio: ratio };
  return applyModelParameterIntent(profile, modeId, values, intent).parameters;
}

/** A field of the node that mirrors the setting would win over the stored value, so both say the same. */
export function withParameter(
  selection: ModelProductSelection,
  { id, nodeField }: ModelControl,
  value: ControlValue | undefined,
): JsonObject {
  // The old entry is taken out first, so an undefined value removes the setting entirely and the
  // key does not linger with undefined.
  const { [id]: _, ...others } = selection.parameters;
  const parameters = value === undefined ? others : { ...others, [id]: value };
  return {
    mediaProductSelection: { ...selection, parameters },
    ...(nodeField && { [nodeField]: value }),
  };
}

/** A ratio counts only while nobody has asked for a size in pixels. */
export function withRatio(
  { capabilityProfile }: NodeModelProduct,
  selection: ModelProductSelection,
  ratio: string,
): Stored<NodeData> {
  // Found by the field that they write to, because their ids may be named otherwise. Stored sizes
  // have to go along with the fields: one that stayed would keep withPictureSize from using the
  // new ratio.
  const sizes = controlsOfMode(capabilityProfile, selection.modeId)
    .filter(({ nodeField }) => nodeField === 'width' || nodeField === 'height')
    .map(({ id }) => id);
  const others = Object.entries(selection.parameters).filter(([id]) => !sizes.includes(id));
  return {
    aspectRatio: ratio,
    ratio,
    width: undefined,
    height: undefined,
    mediaProductSelection: { ...selection, parameters: Object.fromEntries(others) },
  };
}
