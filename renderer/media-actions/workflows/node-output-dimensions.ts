// How many pixels a node will produce.
import {
  type Dimensions,
  mediaRatioDimensions,
  mediaResolutionLongestEdge,
} from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isPositiveWhole,
  type JsonObject,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAskedFor, sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import { buildStoryboardPlan, storyboardSheetSize } from '../storyboard/storyboard-plan.ts';
import { workflowRatioDimensions } from './workflow-sizes.ts';

const USUAL = { video: { ratio: '16:9', edge: 576 }, other: { ratio: '1:1', edge: 512 } } as const;

/**
 * Tries three sources in order: a size set on the node, then the sheet size of a storyboard, then
 * a ratio combined with a longest edge. The first that gives a size ends the search; a half or
 * malformed one throws instead of falling through.
 */
export function nodeOutputDimensions(
  data: NodeData,
  kind: string,
  workflowId = '',
  source?: Partial<Dimensions>,
): Dimensions {
  const { width, height } = data;
  if (isGiven(width) !== isGiven(height)) throw failure('MEDIA_SIZE_INCOMPLETE');
  if (isGiven(width)) {
    if (!isFiniteNumber(width) || !isFiniteNumber(height)) throw failure('media_size_invalid');
    return { width, height };
  }
  const { editorSettings: settings = {} } = data;
  if (data.mediaActionId === 'image.storyboard-grid') {
    const sheet = storyboardSize(data, settings);
    if (sheet) return sheet;
  }
  const ratio = ratioOf(data, settings, kind, source);
  const edge = longestEdge(data, settings, kind);
  // Sizes that belong to the workflow go before the general calculation from ratio and edge.
  return workflowRatioDimensions(workflowId, ratio, edge) ?? mediaRatioDimensions(ratio, edge);
}

/**
 * An emptied field counts as not given, but 0 does, so a plain truth test would not do here.
 */
const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

const usualOf = (kind: string) => (kind === 'video' ? USUAL.video : USUAL.other);

/**
 * Undefined means that nothing fixes the sheet, and the caller goes on with the ratio. A complete
 * plan in the settings goes before the size in the product selection.
 */
function storyboardSize(data: NodeData, settings: JsonObject): Dimensions | undefined {
  const { storyboardCellRatio, storyboardOutputWidth, storyboardOutputHeight } = settings;
  if (storyboardCellRatio && storyboardOutputWidth && storyboardOutputHeight) {
    return storyboardSheetSize(buildStoryboardPlan(settings));
  }
  const { productId, parameters = {} } = data.mediaProductSelection ?? {};
  const chosen = data.mediaRoute?.productId;
  const { width, height } = parameters;
  // A size chosen for another product is ignored: if the route names product "a" and the selection
  // belongs to "b", its width and height don't count.
  if ((!isGiven(width) && !isGiven(height)) || (chosen && chosen !== productId)) return undefined;
  if (!isPositiveWhole(width) || !isPositiveWhole(height)) {
    throw failure('storyboard_product_size_invalid');
  }
  return { width, height };
}

function ratioOf(
  data: NodeData,
  settings: JsonObject,
  kind: string,
  source: Partial<Dimensions> = {},
): string {
  switch (data.mediaActionId) {
    case 'image.panorama':
      return requireRatio(settings.panoramaAspect ?? '2:1');
    case 'image.storyboard-grid':
      return requireRatio(settings.storyboardRatio ?? '16:9');
    case 'image.enhance':
      // An enhanced picture keeps its shape: a source of 800 by 600 gives "800:600". If either
      // side is unknown or not positive, the case falls out of the switch to the general ratio
      // below.
      if (Number(source.width) > 0 && Number(source.height) > 0) return `${source.width}:${source.height}`;
  }
  return ratioAskedFor(data) || usualOf(kind).ratio;
}

/**
 * Throws on a ratio that can't be read as two sides, so a bad setting stops here instead of
 * turning into a wrong size.
 */
function requireRatio(ratio: unknown): string {
  if (!sidesOfRatio(ratio)) throw failure('picture_ratio_invalid');
  return String(ratio);
}

/**
 * Enhancement and panorama follow the chosen resolution, "2K" if none is set; other actions use
 * the usual edge, 576 for video and 512 otherwise.
 */
function longestEdge(data: NodeData, settings: JsonObject, kind: string): number {
  const isScaled = data.mediaActionId === 'image.enhance' || data.mediaActionId === 'image.panorama';
  return isScaled ? mediaResolutionLongestEdge(textOf(settings.resolution) || '2K') : usualOf(kind).edge;
}
