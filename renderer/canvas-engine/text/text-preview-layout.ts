// How a text or a table looks on its card, laid out once for every painter.

import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import { TEXT_STYLES, textBlocks, withoutMarks } from '../../../config/canvas-model/kinds/text-headings.ts';
import { textLines } from '../../../config/canvas-model/kinds/text-lines.ts';
import { TEXT_INSET } from '../../../config/canvas-model/kinds/text-measure.ts';
import { listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ShapePainter } from '../raster/shape-painter.ts';

export interface PreviewColours {
  background: string;
  foreground: string;
  heading: string;
  border: string;
}

export type PreviewPainter = Pick<ShapePainter, 'rect' | 'text' | 'measure'>;

/** Where the first line begins. */
const TEXT_TOP = 16.7;
/** From the middle of a line to its baseline, in heights of its letters. */
const BELOW_MIDDLE = 4.8 / 11;
const ROW_HEIGHT = 28;
const { fontSize: PLAIN_SIZE, lineHeight: PLAIN_LINE } = TEXT_STYLES[0]!;

const baselineIn = (fontSize: number, lineHeight: number): number => lineHeight / 2 + BELOW_MIDDLE * fontSize;

/** How many lines of a text without headings its box shows, and where the last of them ends. */
export function previewTextExtent(height: number): { lines: number; end: number } {
  const first = TEXT_TOP + baselineIn(PLAIN_SIZE, PLAIN_LINE);
  const lines = 1 + Math.max(0, Math.floor((height - TEXT_INSET - first) / PLAIN_LINE));
  return { lines, end: TEXT_TOP + lines * PLAIN_LINE };
}

export const fontSizeOf = (font: string): number => Number(/[\d.]+(?=px)/.exec(font)?.[0]);
/** The same letters in another size. */
export const fontOfSize = (font: string, size: number): string => font.replace(/[\d.]+(?=px)/, `${size}`);

export function layoutTextPreview(
  painter: PreviewPainter,
  content: ReadableContent,
  width: number,
  height: number,
  font: string,
  colours: PreviewColours,
): void {
  painter.rect(0, 0, width, height, colours.background);
  if ('text' in content) layoutText(painter, content.text, width, height, font, colours.foreground);
  else layoutTable(painter, [content.columns, ...content.rows], width, height, font, colours);
}

function layoutText(
  painter: PreviewPainter,
  text: string,
  width: number,
  height: number,
  font: string,
  colour: string,
): void {
  const room = width - 2 * TEXT_INSET;
  let top = TEXT_TOP;
  /** A line is drawn once it is known whether the text goes on below it. */
  let draw: ((end: string) => void) | undefined;
  for (const block of textBlocks(text)) {
    const { fontSize, lineHeight } = TEXT_STYLES[block.level]!;
    const own = block.level > 0 ? `600 ${fontOfSize(font, fontSize)}` : font;
    for (const { text: line, rightToLeft } of textLines(
      withoutMarks(block.text),
      room,
      widthsIn(painter, own),
    )) {
      const baseline = top + baselineIn(fontSize, lineHeight);
      if (baseline > height - TEXT_INSET) {
        draw?.('…');
        return;
      }
      draw?.('');
      draw = (end) => painter.text(line + end, TEXT_INSET, baseline, room + 1, own, colour, rightToLeft);
      top += lineHeight;
    }
  }
  draw?.('');
}

/** Each part is measured once. */
function widthsIn(painter: PreviewPainter, font: string): (part: string) => number {
  const widths = new Map<string, number>();
  return (part) => {
    let known = widths.get(part);
    if (known === undefined) {
      known = painter.measure(part, font);
      widths.set(part, known);
    }
    return known;
  };
}

function layoutTable(
  painter: PreviewPainter,
  rows: readonly unknown[],
  width: number,
  height: number,
  font: string,
  { background, foreground, heading, border }: PreviewColours,
): void {
  const room = width - 2 * TEXT_INSET;
  const columns = Math.max(1, listOf(rows[0]).length);
  for (const [index, row] of rows.entries()) {
    const top = TEXT_INSET + ROW_HEIGHT * index;
    if (top + ROW_HEIGHT > height - TEXT_INSET) return;
    painter.rect(TEXT_INSET, top, room, ROW_HEIGHT, index === 0 ? heading : background, 0, border, 1);
    listOf(row)
      .slice(0, columns)
      .forEach((cell, column) => {
        const x = TEXT_INSET + 6 + (column * room) / columns;
        painter.text(textOf(cell), x, top + 18, Math.max(1, room / columns - 12), font, foreground);
      });
  }
}
