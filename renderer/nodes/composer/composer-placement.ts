// Where the composer of a card stands: below it, else beside it, and on it only where nothing else is free.
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { type FloatingRect, overlaps, placeFloatingRect } from '../frame/floating-rect.ts';

const GAP = 12;
const MARGIN = 8;

export interface ComposerSurroundings {
  card: FloatingRect;
  /** Of the card; above it or below it. */
  toolbar?: FloatingRect;
  /** What else lies on the canvas. */
  others: readonly FloatingRect[];
  /** What the controls of the canvas leave free. */
  bounds: FloatingRect;
}

/** All places are those inside the canvas. */
export function composerPlace(
  composer: Size,
  { card, toolbar = card, others, bounds }: ComposerSurroundings,
): { left: number; top: number } {
  const top = Math.min(card.top, toolbar.top);
  const bottom = Math.max(card.top + card.height, toolbar.top + toolbar.height);
  const wanted = {
    ...composer,
    left: card.left + (card.width - composer.width) / 2,
    top: bottom + GAP,
  };
  const subject = { ...card, top, height: bottom - top };
  const { x, y } = placeFloatingRect(wanted, bounds, [subject, ...others], MARGIN, true);
  const lowest = bounds.top + bounds.height - MARGIN - composer.height;
  const place = {
    left: Math.round(wanted.left + x),
    top: Math.round(Math.max(bounds.top + MARGIN, Math.min(wanted.top + y, lowest))),
  };
  // On the card, but not under what lies beside it.
  const covering = others.find((other) => overlaps({ ...composer, ...place }, other));
  const beside = covering && covering.left - MARGIN - composer.width;
  return beside !== undefined && beside >= bounds.left + MARGIN ? { ...place, left: beside } : place;
}
