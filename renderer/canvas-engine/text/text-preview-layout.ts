// How a text or a table looks on its card, laid out once for every painter.

import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import { type TextLine, textLines } from '../../../config/canvas-model/kinds/text-lines.ts';
import { TEXT_INSET, TEXT_LINE } from '../../../config/canvas-model/kinds/text-measure.ts';
import { listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ShapePainter } from '../raster/shape-painter.ts';

export interface PreviewColours {
  background: string;
  foreground: string;
  heading: string;
  border: string;
}

export type PreviewPainter = Pick<ShapePainter, 'rect' | 'text' | 'measure'>;

const FIRST_BASELINE = 31;
const ROW_HEIGHT = 28;
/** From a baseline to the end of its line. */
const BELOW_BASELINE = 4.7;

/** How many lines of a text its box shows, and where the last of them ends. */
export function previewTextExtent(height: number): { lines: number; end: number } {
  const more = Math.max(0, Math.floor((height - TEXT_INSET - FIRST_BASELINE) / TEXT_LINE));
  return { lines: more + 1, end: FIRST_BASELINE + more * TEXT_LINE + BELOW_BASELINE };
}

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
  const widths = new Map<string, number>();
  const widthOf = (part: string): number => {
    let known = widths.get(part);
    if (known === undefined) {
      known = painter.measure(part, font);
      widths.set(part, known);
    }
    return known;
  };
  if (FIRST_BASELINE > height - TEXT_INSET) return;
  const { lines } = previewTextExtent(height);
  const found: TextLine[] = [];
  for (const line of textLines(text, room, widthOf)) {
    found.push(line);
    if (found.length > lines) break;
  }
  found.slice(0, lines).forEach(({ text: line, rightToLeft }, index) => {
    const goesOn = index === lines - 1 && found.length > lines;
    const baseline = FIRST_BASELINE + index * TEXT_LINE;
    painter.text(goesOn ? `${line}…` : line, TEXT_INSET, baseline, room + 1, font, colour, rightToLeft);
  });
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
