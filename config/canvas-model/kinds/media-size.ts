// How large the media of a node is, and the card that shows it.
import type { CanvasNode, Size } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { dataOf, type MediaSlot, type NodeData, type Stored } from '../../contracts/node-data/node-data.ts';
import { ratioAskedFor, sidesOfRatio } from '../../contracts/values/aspect-ratio.ts';
import { computeNodeSize } from '../geometry/node-sizing.ts';
import { type AutoSizeOptions, NODE_WIDTH } from './node-kind.ts';

export const PENDING_PICTURE_SIZE: Size = { width: NODE_WIDTH, height: 350 };

/**
 * For each side: 100 by 50 may grow to 400 by 200.
 */
const MOST_ENLARGED = 4;

/** The size for the media that the node shows; nothing while it has none. */
export function mediaSize(
  node: CanvasNode,
  { mediaWidth, mediaHeight }: AutoSizeOptions = {},
): Size | undefined {
  const data = dataOf(node);
  // The current slot outranks the node, so a ready slot counts even while the node itself has
  // another status.
  const status = currentMedia(node).slot.status ?? data.status;
  const isPresent =
    status === 'ready' ||
    status === 'completed' ||
    Boolean(data.assetMissing || data.assetId || node.assetId || data.videoUrl || data.finalVideoUrl);
  if (!isPresent) return undefined;
  // What the caller has just measured comes first, then what is stored, and the ratio asked for
  // only when no pixels are known.
  const pixels =
    pixelSize({ width: mediaWidth, height: mediaHeight }) ?? mediaPixelSize(node) ?? ratioSize(data);
  // Media that is there but of unknown size still gets a card, the same as a waiting picture.
  return computeNodeSize(pixels?.width, pixels?.height) ?? PENDING_PICTURE_SIZE;
}

/** The pixel size of the media that the node shows now. */
export function mediaPixelSize(node: CanvasNode): Size | undefined {
  const data = dataOf(node);
  const { slot, assetId } = currentMedia(node);
  const measured = data.mediaDimensions ?? {};
  // A stored measurement may belong to an earlier picture. One taken for slot `a` is passed over
  // while slot `b` is shown; an id it doesn't name is no obstacle.
  const fits =
    (measured.assetId === undefined || measured.assetId === assetId) &&
    (measured.slotId === undefined || measured.slotId === slot.id);
  const metadata = data.generatedMediaMetadata;
  // From the closest source to the most general; the first with two usable sides wins, and sides
  // are never mixed from two sources.
  return [fits ? measured : {}, slot, metadata, metadata?.probe, data.probe, data.metadata, data]
    .map(pixelSize)
    .find(Boolean);
}

/** A small picture is shown no larger than this: further on there are only squares to see. */
export function largestPicture(node: CanvasNode): Size | undefined {
  const pixels = mediaPixelSize(node);
  return pixels && { width: pixels.width * MOST_ENLARGED, height: pixels.height * MOST_ENLARGED };
}

/** What to store when a card has measured its media; nothing when that is stored already. */
export function mediaDimensionsPatch(
  node: CanvasNode,
  width: number,
  height: number,
): Stored<NodeData> | undefined {
  // Sides that give no card size are not worth storing.
  if (!computeNodeSize(width, height)) return undefined;
  const { slot, index, assetId } = currentMedia(node);
  // Empty ids are left out, because mediaPixelSize would compare them, while a missing one fits
  // any media.
  const mediaDimensions: NonNullable<NodeData['mediaDimensions']> = {
    width: Math.round(width),
    height: Math.round(height),
    ...(assetId && { assetId }),
    ...(slot.id && { slotId: slot.id }),
  };
  const { mediaDimensions: known = {} } = dataOf(node);
  const keys = ['width', 'height', 'assetId', 'slotId'] as const;
  // The ids count as well: the same size in another slot is stored anew. Nothing is returned for
  // an unchanged measurement, so measuring again causes no further change.
  if (keys.every((key) => known[key] === mediaDimensions[key])) return undefined;
  // Without a slot id the size is kept for the node alone and the slots stay out of the patch.
  if (!slot.id) return { mediaDimensions };
  const size = { width: mediaDimensions.width, height: mediaDimensions.height };
  // The patch carries the whole list; only the slot at the current index gets the size, and the
  // others pass through as they are.
  const slots = listOf(node.data.slots).map((each, at) =>
    at === index ? { ...objectOf(each), ...size } : each,
  );
  return { mediaDimensions, slots };
}

function currentMedia(node: CanvasNode) {
  const { slots = [], currentSlotIndex = 0, assetId } = dataOf(node);
  // A negative index means the first slot. One past the end gives an empty slot, and the asset id
  // then comes from the data or the node.
  const index = Math.max(0, currentSlotIndex);
  const slot: Partial<MediaSlot> = slots[index] ?? {};
  return { slot, index, assetId: slot.assetId || assetId || node.assetId };
}

/**
 * Both sides must be finite and above zero. Otherwise nothing is returned, so that the next source
 * can be tried.
 */
function pixelSize(value: unknown): Size | undefined {
  if (!isObject(value)) return undefined;
  const { width, height } = value;
  return isFiniteNumber(width) && isFiniteNumber(height) && width > 0 && height > 0
    ? { width, height }
    : undefined;
}

function ratioSize(data: NodeData): Size | undefined {
  // These are the sides of a ratio, not pixels, which is why mediaPixelSize doesn't use them.
  const sides = sidesOfRatio(ratioAskedFor(data));
  return sides && { width: sides.across, height: sides.down };
}
