// The order in which the keyboard goes from card to card.
import { inReadingOrder } from '../../../config/canvas-model/edits/tidy-layout.ts';
import type { CanvasScene } from './canvas-scene.ts';

const orders = new WeakMap<CanvasScene, readonly string[]>();

/** The card after or before the given one, the first or last where none is given; nothing beyond the ends. */
export function neighbouringCard(
  scene: CanvasScene,
  from: string | undefined,
  step: 1 | -1,
): string | undefined {
  let order = orders.get(scene);
  if (!order) {
    const cards = scene.cards.map(({ node, left, top }) => ({ id: node.id, at: { x: left, y: top } }));
    order = inReadingOrder(cards).map(({ id }) => id);
    orders.set(scene, order);
  }
  const at = from === undefined ? -1 : order.indexOf(from);
  if (at < 0) return order.at(step === 1 ? 0 : -1);
  return order[at + step];
}
