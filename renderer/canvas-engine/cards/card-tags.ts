// The tags of a node as dots at the end of its title row. The live card has them in the same places.

import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { tagsOf } from '../edits/canvas-tags.ts';
import type { ShapePainter } from '../raster/shape-painter.ts';
import { type CardTheme, groupColour } from './card-theme.ts';

const MOST = 4;
const DOT = 8;
const STEP = 12;
/** The sign of the kind stands beyond them. */
const RIGHT = 35;

export const shownTags = (node: CanvasNode) => tagsOf(node).slice(0, MOST);

/** How much of the title row they take. */
export const tagsWidth = (node: CanvasNode): number => {
  const { length } = shownTags(node);
  return length === 0 ? 0 : length * STEP + RIGHT - DOT;
};

/** On a card whose upper left corner is at this point. */
export function paintTags(
  painter: ShapePainter,
  node: CanvasNode,
  theme: CardTheme,
  x: number,
  y: number,
  width: number,
): void {
  const tags = shownTags(node);
  const first = x + width - RIGHT - (tags.length - 1) * STEP - DOT;
  for (const [index, { color }] of tags.entries()) {
    painter.rect(first + index * STEP, y + 12, DOT, DOT, groupColour(theme, color), DOT / 2);
  }
}
