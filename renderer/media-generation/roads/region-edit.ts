// What a run has to know of an edit that changes only a part of what its node shows.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ComfyRunRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { isFiniteNumber, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { IMAGE_REGION_EDITS } from '../../../config/contracts/media/media-actions.ts';
import { projectNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import type { ControlValue } from '../../../config/contracts/models/model-controls.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';

/**
 * The one video action that is handled here. Both exported functions compare against it, and the
 * projection of its settings is asked for under the same id.
 */
const VIDEO_REPAIR = 'video.erase-subtitle';

/**
 * A node without an action adds nothing to the request, so the result can be spread into one. At
 * most one annotation goes along: an image's or a film's, never both. Any other action sends its
 * id alone.
 */
export function regionEditRequest(
  node: CanvasNode,
): Pick<ComfyRunRequest, 'mediaActionId' | 'imageAnnotation' | 'videoAnnotation'> {
  const { mediaActionId, editorSettings: settings = {} } = dataOf(node);
  if (!mediaActionId) return {};
  const sourceAssetId = currentProjectMediaAssetId(node);
  if (IMAGE_REGION_EDITS.includes(mediaActionId)) {
    // An image edit sends the editor's settings as they are, while those for a film are projected
    // first.
    return { mediaActionId, imageAnnotation: { sourceAssetId, actionId: mediaActionId, settings } };
  }
  if (mediaActionId !== VIDEO_REPAIR) return { mediaActionId };
  return { mediaActionId, videoAnnotation: { sourceAssetId, settings: videoRepairSettings(settings) } };
}

const videoRepairSettings = (settings: JsonObject): JsonObject =>
  projectNativeVideoActionSettings(VIDEO_REPAIR, settings) as JsonObject;

/** The interval that is repaired is the one that was marked; without an end, it lasts as long as the film. */
export function withRepairedInterval(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  { mediaActionId, editorSettings, duration: length }: NodeData,
): ModelProductSelection {
  const { binding } = modelProductBaseTemplate(product.executionProfile, selection.modeId);
  const { startParameterId, durationParameterId } = objectOf(binding?.videoRegionMask);
  // Both parameter ids are needed. If the template lacks either, the caller gets the very
  // selection that he passed in.
  if (mediaActionId !== VIDEO_REPAIR || !startParameterId || !durationParameterId) return selection;
  const { eraseStartTime, eraseEndTime } = editorSettings ?? {};
  // Marked from 2 to 5, the parameters become start 2 and duration 3. With no end and a film of
  // 10, they become 2 and 8. If the length is unknown too, only the start is written.
  const start = isFiniteNumber(eraseStartTime) ? eraseStartTime : 0;
  const end = isFiniteNumber(eraseEndTime) ? eraseEndTime : length;
  const interval: Record<string, ControlValue> = { [String(startParameterId)]: start };
  if (isFiniteNumber(end)) interval[String(durationParameterId)] = end - start;
  // The interval is spread last, so it wins over values chosen earlier for the same two
  // parameters. The given selection isn't changed.
  return { ...selection, parameters: { ...selection.parameters, ...interval } };
}
