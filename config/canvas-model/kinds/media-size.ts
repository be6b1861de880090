// How large the media of a node is, and the card that shows it.
import type { CanvasNode, Size } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { ratioAskedFor, sidesOfRatio } from '../../contracts/values/aspect-ratio.ts';
import { computeNodeSize, NODE_SIZE_MAX, NODE_SIZE_MIN } from '../geometry/node-sizing.ts';
import { type AutoSizeOptions, NODE_WIDTH } from './node-kind.ts';

export const PENDING_PICTURE_SIZE: Size = { width: NODE_WIDTH, height: 350 };

const LEGACY_SIZES: readonly Size[] = [
  { width: 320, height: 180 },
  { width: 320, height: 240 },
  { width: 380, height: 300 },
];

/** The size for the media that the node shows; nothing while it has none. */
export function mediaSize(
  node: CanvasNode,
  { mediaWidth, mediaHeight }: AutoSizeOptions = {},
): Size | undefined {
  const data = objectOf(node.data);
  const status = currentMedia(node).slot.status ?? data.status;
  const isPresent =
    status === 'ready' ||
    status === 'completed' ||
    Boolean(data.assetMissing || data.assetId || node.assetId || data.videoUrl || data.finalVideoUrl);
  if (!isPresent) return undefined;
  const pixels =
    pixelSize({ width: mediaWidth, height: mediaHeight }) ?? mediaPixelSize(node) ?? ratioSize(data);
  return computeNodeSize(pixels?.width, pixels?.height) ?? PENDING_PICTURE_SIZE;
}

/** Whether a size can have come from media, with the rules of this version or of an earlier one. */
export function isScaledMediaSize({ width, height }: Size): boolean {
  const [shorter, longer] = width < height ? [width, height] : [height, width];
  return (
    shorter < NODE_SIZE_MIN ||
    longer === NODE_SIZE_MAX ||
    LEGACY_SIZES.some((known) => known.width === width && known.height === height)
  );
}

/** The pixel size of the media that the node shows now. */
export function mediaPixelSize(node: CanvasNode): Size | undefined {
  const data = objectOf(node.data);
  const { slot, assetId } = currentMedia(node);
  const measured = objectOf(data.mediaDimensions);
  const fits =
    (measured.assetId === undefined || measured.assetId === assetId) &&
    (measured.slotId === undefined || measured.slotId === slot.id);
  const metadata = objectOf(data.generatedMediaMetadata);
  return [fits ? measured : {}, slot, metadata, objectOf(metadata.probe), data.probe, data.metadata, data]
    .map(pixelSize)
    .find(Boolean);
}

/** What to store when a card has measured its media; nothing when that is stored already. */
export function mediaDimensionsPatch(
  node: CanvasNode,
  width: number,
  height: number,
): Record<string, unknown> | undefined {
  if (!computeNodeSize(width, height)) return undefined;
  const data = objectOf(node.data);
  const { slot, slots, index, assetId } = currentMedia(node);
  const record = {
    width: Math.round(width),
    height: Math.round(height),
    ...(assetId ? { assetId: String(assetId) } : {}),
    ...(slot.id ? { slotId: String(slot.id) } : {}),
  };
  const stored = objectOf(data.mediaDimensions);
  const keys = ['width', 'height', 'assetId', 'slotId'] as const;
  if (keys.every((key) => stored[key] === (record as Record<string, unknown>)[key])) return undefined;
  if (!slot.id) return { mediaDimensions: record };
  const measuredSlot = { ...slot, width: record.width, height: record.height };
  return { mediaDimensions: record, slots: slots.map((each, at) => (at === index ? measuredSlot : each)) };
}

function currentMedia(node: CanvasNode) {
  const data = objectOf(node.data);
  const slots = listOf(data.slots);
  const index = isFiniteNumber(data.currentSlotIndex) ? Math.max(0, data.currentSlotIndex) : 0;
  const slot = objectOf(slots[index]);
  return { slot, slots, index, assetId: slot.assetId || data.assetId || node.assetId };
}

function pixelSize(value: unknown): Size | undefined {
  if (!isObject(value)) return undefined;
  const { width, height } = value;
  return isFiniteNumber(width) && isFiniteNumber(height) && width > 0 && height > 0
    ? { width, height }
    : undefined;
}

function ratioSize(data: Record<string, unknown>): Size | undefined {
  const sides = sidesOfRatio(ratioAskedFor(data));
  return sides && { width: sides.across, height: sides.down };
}
