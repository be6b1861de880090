// The results that an image or video node holds side by side, one of which it shows.
import { isFiniteNumber, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaSlot, NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';

export type SlotPatch = Stored<NodeData>;

/**
 * `slotStatus` lets these pass from a slot to its node and turns whatever else it gets into
 * `idle`.
 */
const KNOWN_STATUS = ['ready', 'queued', 'generating', 'error'];

/**
 * Null means that there is no slot at this index and nothing to write. The slot's status is taken
 * over as it stands, not passed through `slotStatus` as for videos.
 */
export function selectImageSlot(slots: readonly MediaSlot[], index: number): SlotPatch | null {
  const slot = slotAt(slots, index);
  return slot && { currentSlotIndex: index, ...imageState(slot, slot.status) };
}

/**
 * Works on a copy and leaves the given list alone. When the last slot goes, `slot` is undefined,
 * and the patch becomes an empty list with index 0, status `idle`, progress 0 and no asset.
 */
export function removeImageSlot(
  slots: readonly MediaSlot[],
  current: number,
  removed: number,
): SlotPatch | null {
  if (!slotAt(slots, removed)) return null;
  const remaining = slots.toSpliced(removed, 1);
  const currentSlotIndex = indexAfterRemoval(current, removed, remaining.length);
  const slot = remaining[currentSlotIndex];
  return { slots: remaining, currentSlotIndex, ...imageState(slot, slotStatus(slot?.status)) };
}

/**
 * Copies the playable fields of the slot up to the node. Progress is 100 for a ready slot and 0
 * for any other, queued ones included.
 */
export function selectVideoSlot(slots: readonly MediaSlot[], index: number): SlotPatch | null {
  const slot = slotAt(slots, index);
  if (!slot) return null;
  return {
    currentSlotIndex: index,
    status: slotStatus(slot.status),
    progress: slot.status === 'ready' ? 100 : 0,
    videoUrl: slot.url || undefined,
    assetId: slot.assetId,
    duration: slot.duration,
  };
}

export function removeVideoSlot(
  slots: readonly MediaSlot[],
  current: number,
  removed: number,
): SlotPatch | null {
  if (!slotAt(slots, removed)) return null;
  const remaining = slots.toSpliced(removed, 1);
  // An empty list needs its own patch: `selectVideoSlot` would answer null, and spreading null
  // adds no fields, so nothing would reset the node's old video.
  if (remaining.length === 0) {
    return {
      slots: [],
      currentSlotIndex: 0,
      status: 'idle',
      progress: 0,
      videoUrl: undefined,
      assetId: undefined,
    };
  }
  return {
    slots: remaining,
    ...selectVideoSlot(remaining, indexAfterRemoval(current, removed, remaining.length)),
  };
}

/** As they are stored, for who takes some out and writes the others back. */
export const storedSlots = ({ slots }: Stored<NodeData>): MediaSlot[] =>
  listOf(slots).map((slot) => objectOf(slot) as MediaSlot);

/** Older video nodes hold one video and no list; it counts as their only slot. */
export function videoSlotsOf(data: NodeData): { slots: readonly MediaSlot[]; index: number } {
  const { slots = [], currentSlotIndex = 0, status, videoUrl = '', assetId, duration } = data;
  if (slots.length > 0) {
    // A stored index may lie outside the list, so it is clamped: with three slots, 7 becomes 2 and
    // -1 becomes 0.
    return { slots, index: Math.min(Math.max(0, currentSlotIndex), slots.length - 1) };
  }
  const isReady = status === 'ready' || status === 'completed';
  // Without a URL the video still counts if the node says it is ready; a URL under another status
  // becomes a slot marked `error`.
  if (!videoUrl && !isReady) return { slots: [], index: 0 };
  const slot = {
    id: 'legacy-video',
    round: 1,
    status: isReady ? 'ready' : 'error',
    url: videoUrl,
    assetId,
    duration: isFiniteNumber(duration) ? duration : undefined,
  };
  return { slots: [slot], index: 0 };
}

/** The node goes on showing what it showed, or when that is gone the slot in its place. */
function indexAfterRemoval(current: number, removed: number, remaining: number): number {
  // Removing 1 while 3 is shown gives 2, the same slot one place further left. Removing the shown
  // slot 2 of three leaves two, so min(2, 1) gives 1. With none left the result is 0, not -1.
  return removed < current ? current - 1 : Math.max(0, Math.min(current, remaining - 1));
}

function slotAt(slots: readonly MediaSlot[], index: number): MediaSlot | null {
  // Fractions and NaN are refused by the integer test; a negative or too large index finds no
  // element and gives null as well.
  return (Number.isInteger(index) && slots[index]) || null;
}

const slotStatus = (status: unknown): string =>
  KNOWN_STATUS.includes(status as string) ? (status as string) : 'idle';

function imageState(slot: MediaSlot | undefined, status: unknown): SlotPatch {
  // Progress follows the slot's own status, not the `status` argument, which may already have been
  // turned into `idle`.
  const progress = slot?.status === 'ready' ? 100 : slot?.status === 'queued' ? 2 : 0;
  return { status, progress, assetId: slot?.assetId };
}
