// How high a text stands on its card. Cards, drawn overviews and automatic sizes all wrap alike: character by
// character, in lines of 19 units, with 18 units free on each side.
import type { Size } from '../../contracts/canvas-document.ts';

export const TEXT_INSET = 18;
export const TEXT_LINE = 19;
const TEXT_FONT_SIZE = 11;
/** Title row and divider above the text, and the room below it. */
const ABOVE_AND_BELOW = 32 + 2 * TEXT_INSET;

const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/;
const LATIN_WIDTH = 6.2;

export function estimateTextHeight(text: string, width = 350): number {
  return countLines(text, width - 2 * TEXT_INSET) * TEXT_LINE + ABOVE_AND_BELOW;
}

function countLines(text: string, width: number): number {
  let lines = 1;
  let x = 0;
  for (const character of text) {
    if (character === '\n') {
      lines += 1;
      x = 0;
      continue;
    }
    const step = WIDE.test(character) || character.length > 1 ? TEXT_FONT_SIZE : LATIN_WIDTH;
    if (x + step > width) {
      lines += 1;
      x = 0;
    }
    x += step;
  }
  return lines;
}

export const textCardSize = (text: string, width: number, min: number, max: number): Size => ({
  width,
  height: Math.min(max, Math.max(min, estimateTextHeight(text, width))),
});
