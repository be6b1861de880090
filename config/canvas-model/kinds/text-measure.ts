// How high a text stands on its card. Cards, drawn overviews and automatic sizes all break their lines alike, with 18
// units free on each side.
import type { Size } from '../../contracts/canvas-document.ts';
import { TEXT_STYLES, textBlocks, withoutMarks } from './text-headings.ts';
import { textLines } from './text-lines.ts';

export const TEXT_INSET = 18;
const TEXT_FONT_SIZE = 11;
/** Headings are set in heavier letters. */
const HEADING_WIDTH = 1.06;
/** Title row and divider above the text, and the room below it. */
const ABOVE_AND_BELOW = 32 + 2 * TEXT_INSET;

const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/;
const LATIN_WIDTH = 6.2;
/** No card grows that high. */
const MOST_LINES = 1000;

export function estimateTextHeight(text: string, width = 350): number {
  let lines = 0;
  let height = ABOVE_AND_BELOW;
  for (const block of textBlocks(text)) {
    const { fontSize, lineHeight } = TEXT_STYLES[block.level]!;
    const larger = (fontSize / TEXT_FONT_SIZE) * (block.level > 0 ? HEADING_WIDTH : 1);
    for (const _line of textLines(
      withoutMarks(block.text),
      (width - 2 * TEXT_INSET) / larger,
      estimatedWidth,
    )) {
      height += lineHeight;
      lines += 1;
      if (lines === MOST_LINES) return height;
    }
  }
  return height;
}

function estimatedWidth(part: string): number {
  let width = 0;
  for (const character of part) {
    width += WIDE.test(character) || character.length > 1 ? TEXT_FONT_SIZE : LATIN_WIDTH;
  }
  return width;
}

/** In heights of the letters. */
export const estimatedEms = (text: string): number => estimatedWidth(text) / TEXT_FONT_SIZE;

export const textCardSize = (text: string, width: number, min: number, max: number): Size => ({
  width,
  height: Math.min(max, Math.max(min, estimateTextHeight(text, width))),
});
