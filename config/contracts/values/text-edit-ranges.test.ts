/*
 * Puts the ranges that canvasTextEditRanges answers into "abcd" one by one, and compares the text,
 * or the message of the error, with what each case expects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvasTextEditRanges } from './text-edit-ranges.ts';

function edit(text: string, edits: unknown): string {
  try {
    const ranges = canvasTextEditRanges(text.length, edits);
    // Each range is cut from the text already edited, without correcting its place. That works
    // only because the ranges come from the end to the start.
    return ranges.reduce(
      (edited, { start, end, text: put }) => edited.slice(0, start) + put + edited.slice(end),
      text,
    );
  } catch (error) {
    return (error as Error).message;
  }
}

test('edits apply to the text they were made for, or not at all', () => {
  const insertion = { start: 2, end: 2, text: 'X' };
  const replacement = { start: 2, end: 3, text: 'Y' };
  const invalid = 'canvas_text_edit_range_invalid';
  // Edits with the same start keep their given order, and a later one lands before an earlier: A,
  // then B at 2 gives "abBAcd". So a replacement of 2 to 3 may precede an insertion at 2, but not
  // follow it: the insertion lowers the bound to 2, and the end 3 lies beyond it.
  const cases: [string, unknown[]][] = [
    [
      'Xcd!',
      [
        { start: 0, end: 2, text: 'X' },
        { start: 4, end: 4, text: '!' },
      ],
    ],
    ['abYX', [{ start: '3', end: 4, text: 'X' }, replacement]],
    ['abd', [{ start: 2, end: 3 }]],
    [
      'abBAcd',
      [
        { ...insertion, text: 'A' },
        { ...insertion, text: 'B' },
      ],
    ],
    ['abXYd', [replacement, insertion]],
    [invalid, [insertion, replacement]],
    [invalid, [{ start: 1, end: 3 }, replacement]],
    [invalid, [{ start: 4, end: 5 }]],
    [invalid, [{ start: 2.5, end: 3 }]],
    [invalid, [{ start: -1, end: 3 }]],
    [invalid, [{ end: 3 }]],
    [invalid, [null]],
    ['canvas_text_edits_invalid', []],
    ['canvas_text_edits_invalid', Array(101).fill(insertion)],
  ];
  for (const [result, edits] of cases) assert.equal(edit('abcd', edits), result, JSON.stringify(edits));
});
