// Which shape a model is asked for at a node that shows a picture already. What that one measures stands where a wish would
// stand, and models refuse ratios that they don't know.
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import type { GenerationOperation } from '../../../config/contracts/models/generation-operations.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import {
  mediaAspectRatio,
  nearestRatio,
  UNMEASURED_RATIO,
  USUAL_RATIOS,
} from '../../../config/contracts/values/aspect-ratio.ts';

const ANY_SIDE = { smallest: 1, largest: Infinity };

/** The data of the node, with the shape that is really wanted. `side` is how long one can be that is asked for. */
export function askedShape(
  node: CanvasNode,
  operation: GenerationOperation,
  { ratios = USUAL_RATIOS, side = ANY_SIDE }: { ratios?: readonly string[]; side?: typeof ANY_SIDE } = {},
): NodeData {
  const data = dataOf(node);
  const intent = data.modelParameterIntent ?? {};
  const isTyped = ['width', 'height', 'aspectRatio', 'ratio'].some((name) => intent[name] !== undefined);
  if (!data.assetId || isTyped) return data;
  const shown = mediaPixelSize(node);
  const unsized = { width: undefined, height: undefined };
  if (operation === 'edit') {
    if (!shown || mediaActionSpec(data.mediaActionId)?.reshapes) return data;
    const isAskable = (length: unknown) => Number(length) >= side.smallest && Number(length) <= side.largest;
    const isSized = isAskable(data.width) && isAskable(data.height);
    const own = mediaAspectRatio(shown.width, shown.height) ?? '';
    // Beside a size the ratio may be missing, and a model that takes no sizes keeps that of the picture.
    const aspectRatio = ratios.includes(own) ? own : isSized ? undefined : nearestRatio(shown, ratios);
    return { ...data, aspectRatio, ratio: aspectRatio, ...(!isSized && unsized) };
  }
  const isChosen = data.ratio !== undefined || data.aspectRatio !== UNMEASURED_RATIO;
  const isMeasured = data.width === shown?.width && data.height === shown?.height;
  if (!shown || (isChosen && !isMeasured)) return data;
  const ratio = nearestRatio(shown, ratios);
  return { ...data, aspectRatio: ratio, ratio, ...unsized };
}
