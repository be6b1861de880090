// What is on record of an order to a cloud provider: from before it leaves until its card knows what became of it.
import { number, type Of, optional, record, text } from '../schema.ts';

/** The card that something is ordered for, and the name of the order. */
export const ORDER_PLACE = record({ orderId: text, projectId: text, canvasId: text, nodeId: text });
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
