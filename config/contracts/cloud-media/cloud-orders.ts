// What is on record of an order to a cloud provider: from before it leaves until its card knows what became of it.
import { number, type Of, object, optional, record, text } from '../schema.ts';

/**
 * A part of a picture, or of one that is being extended, which a service paints by itself. What it answers is put there: the frame
 * is measured in pixels of the picture, and may reach beyond it.
 */
export const PAINTED_PART = record({
  assetId: text,
  actionId: text,
  settings: object,
  frame: record({ x: number, y: number, width: number, height: number }),
});
export type PaintedPart = Of<typeof PAINTED_PART>;

/** The card that something is ordered for, and the name of the order. */
export const ORDER_PLACE = record({
  orderId: text,
  projectId: text,
  canvasId: text,
  nodeId: text,
  /** Where only a part was ordered. */
  part: optional(PAINTED_PART),
});
export type OrderPlace = Of<typeof ORDER_PLACE>;

export const CLOUD_ORDER = record({
  ...ORDER_PLACE.members,
  providerId: text,
  modelId: text,
  kind: text,
  createdAt: text,
  /** When it was first found to be too old. */
  oldSince: optional(number),
});
export type CloudOrder = Of<typeof CLOUD_ORDER>;

export const ORDER_QUERY = record({ orderId: text });

/**
 * The order has left, and what the provider made of it is not known. With any other failure nothing was ordered, or the
 * provider has said that its task has ended.
 */
export const ORDER_UNCONFIRMED = 'media_provider_order_unconfirmed';
/** What a service has painted of a picture couldn't be put into it, and lies beside it. */
export const PART_ALONE = 'painted_part_alone';
