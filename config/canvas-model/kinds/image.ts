/*
 * Describes the image node and its editing variant, which share their first data, their automatic
 * size and their kind of media. Both cards take their size from the media shown, or a waiting size
 * while there is none. validImage keeps the rule for stored images, built on the slot and failure
 * checks that other kinds can use too.
 */
import type { JsonObject } from '../../contracts/json-values.ts';
import { validAssetId } from './asset-fields.ts';
import {
  controlledFileUrl,
  generationFailureInvalid,
  isOneOf,
  isSlot,
  MAX_SLOTS,
  SLOT_STATUS,
} from './data-rules.ts';
import { mediaSize, PENDING_PICTURE_SIZE } from './media-size.ts';
import { type NodeKind, port } from './node-kind.ts';

/**
 * The last two are for the node as a whole; isSlot refuses them in a slot.
 */
const STATUS = [...SLOT_STATUS, 'recoverable_error', 'status_unknown'];

/**
 * A function, so that no two nodes share one slots array.
 */
const newData = () => ({ status: 'idle', slots: [], currentSlotIndex: 0 });

export const imageKind: NodeKind = {
  id: 'image',
  catalog: { label: '图像', category: 'content', acceptsFiles: true, createsAsset: true },
  newData,
  isValidData: validImage,
  size: PENDING_PICTURE_SIZE,
  autoSize: (_, options, node) => mediaSize(node, options) ?? PENDING_PICTURE_SIZE,
  ports: {
    inputs: [port('in_ref_image', '参考图', 'frame'), port('in_source_frame', '来源画面', 'frame')],
    outputs: [port('out_image_slot', '图像', 'frame')],
  },
  media: { kind: 'image' },
  showsGenerations: true,
};

export const imageEditKind: NodeKind = {
  id: 'image_edit',
  catalog: {
    label: '图像编辑',
    category: 'content',
    acceptsFiles: true,
    createsAsset: true,
    showInAddMenu: false,
  },
  newData,
  size: PENDING_PICTURE_SIZE,
  autoSize: imageKind.autoSize,
  media: { kind: 'image' },
};

function validImage(data: JsonObject): boolean {
  const { slots } = data;
  if (!isOneOf(STATUS, data.status) || generationFailureInvalid(data)) return false;
  if (!Array.isArray(slots) || slots.length > MAX_SLOTS) return false;
  // Only a ready slot needs a file address. An empty list passes, as every holds for it.
  if (!slots.every((slot) => isSlot(slot) && (slot.status !== 'ready' || controlledFileUrl(slot.url)))) {
    return false;
  }
  // A ready node needs both its own asset id and a ready slot; with any other status neither is
  // asked for.
  const hasMaterial = validAssetId(data.assetId) && slots.some((slot) => slot.status === 'ready');
  return hasMaterial || data.status !== 'ready';
}
