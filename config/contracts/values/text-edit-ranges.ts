// A batch of range edits to one text, checked as a whole before any of them is applied.
import { objectOf } from '../json-values.ts';

export interface TextEditRange {
  start: number;
  end: number;
  text: string;
}

const MAX_EDITS = 100;

/** Answers the edits from the end of the text to its start: in this order none moves the place of another. */
export function canvasTextEditRanges(textLength: number, edits: unknown): TextEditRange[] {
  if (!Array.isArray(edits) || edits.length < 1 || edits.length > MAX_EDITS) {
    throw new Error('canvas_text_edits_invalid');
  }
  const ranges = edits.map((edit) => {
    const { start, end, text } = objectOf(edit);
    return { start: Number(start), end: Number(end), text: String(text ?? '') };
  });
  ranges.sort((a, b) => b.start - a.start);
  let bound = textLength;
  for (const { start, end } of ranges) {
    const isRange = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end >= start;
    if (!isRange || end > bound) throw new Error('canvas_text_edit_range_invalid');
    bound = start;
  }
  return ranges;
}
