/*
 * Runs lists of edits through applyAnchoredDocumentTextEdits and compares what comes back. The
 * first test is a table: `applied` boils an answer down to the new text, or to one word per edit
 * when the list was refused, so that a case fits in a few lines. The second test looks at the
 * receipts instead, whose offsets and undo anchors the table leaves out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AnchoredTextEdit, applyAnchoredDocumentTextEdits } from './anchored-text-edits.ts';

/** The new text, or the status or reason of each edit. */
function applied(content: string, ...edits: Partial<AnchoredTextEdit>[]): string | string[] {
  // Ids e0, e1 and so on keep the edits of a case apart, unless it sets `annotationId` itself.
  // Without a replacement of its own an edit deletes its passage.
  const list = edits.map((edit, index) => ({ annotationId: `e${index}`, replacement: '', ...edit }));
  const answer = applyAnchoredDocumentTextEdits(content, list);
  if (answer.ok) return answer.content;
  assert.equal(answer.content, content);
  // One entry per edit, in list order. Here 'applied' marks an edit with no conflict of its own;
  // the text is still the old one because another edit failed.
  return answer.results.map((result) => (result.status === 'conflict' ? result.reason : result.status));
}

test('an edit goes where its passage and context are, or nowhere', () => {
  const cases: [string | string[], string, ...Partial<AnchoredTextEdit>[]][] = [
    ['text', 'text'],
    [['ambiguous'], 'aaaa', { exact: 'aa' }],
    ['aXa', 'aaaa', { exact: 'aa', occurrence: 1, replacement: 'X' }],
    [['ambiguous'], 'ab ab', { exact: 'b', prefix: 'a' }],
    ['ab aX', 'ab ab', { exact: 'b', prefix: 'a', occurrence: 1, replacement: 'X' }],
    [['not_found'], 'ab', { exact: 'b', prefix: 'a ' }],
    // The start of the text stands before no prefix, however short.
    [['not_found'], 'aab', { exact: 'a', prefix: 'aab' }],
    ['X', 'b', { exact: 'b', occurrence: 5, replacement: 'X' }],
    [['not_found'], 'bb', { exact: 'b', occurrence: 5 }],
    // Insertions.
    [['not_found'], 'xy', { replacement: 'A' }],
    ['xABy', 'xy', { prefix: 'x', replacement: 'A' }, { prefix: 'x', suffix: 'y', replacement: 'B' }],
    ['Axy', 'xy', { suffix: 'x', replacement: 'A' }],
    [
      'I1J',
      'abc',
      { suffix: 'a', replacement: 'I' },
      { exact: 'abc', replacement: '1' },
      { prefix: 'c', replacement: 'J' },
    ],
    [['overlap', 'overlap'], 'abc', { prefix: 'a', replacement: 'I' }, { exact: 'abc', replacement: '1' }],
    // Spans.
    ['12', 'abcde', { exact: 'de', replacement: '2' }, { exact: 'abc', replacement: '1' }],
    [['overlap', 'overlap'], 'abcde', { exact: 'abc' }, { exact: 'cde' }],
    [
      ['overlap', 'applied', 'overlap', 'applied'],
      'abcdef',
      { exact: 'abcd' },
      { exact: 'e' },
      { exact: 'bc' },
      { exact: 'f' },
    ],
    // Ids.
    [
      ['duplicate_id', 'duplicate_id', 'applied'],
      'abc',
      { annotationId: 'n', exact: 'a' },
      { annotationId: 'n', targetIndex: 0, exact: 'b' },
      { exact: 'c' },
    ],
    ['c', 'abc', { annotationId: 'n', exact: 'a' }, { annotationId: 'n', targetIndex: 1, exact: 'b' }],
  ];
  for (const [expected, content, ...edits] of cases) {
    assert.deepEqual(applied(content, ...edits), expected, JSON.stringify([content, edits]));
  }
});

test('a receipt tells where the replacement stands', () => {
  // The edits are listed against their order in the text, but the receipts come back in text
  // order. Replacing `two` by `three` adds two characters, so the passage at 15 to 18 in the old
  // text leaves its empty replacement at 17. The emoji counts as two UTF-16 units.
  const answer = applyAnchoredDocumentTextEdits('one\r\ntwo\r\nthree 😀 two', [
    { annotationId: 'b', exact: ' 😀', replacement: '' },
    { annotationId: 'a', targetIndex: 2, exact: 'two', occurrence: 0, replacement: 'three' },
  ]);
  assert.deepEqual(answer.ok && answer.applied, [
    {
      annotationId: 'a',
      targetIndex: 2,
      originalText: 'two',
      replacement: 'three',
      newStart: 5,
      newEnd: 10,
      startLine: 2,
      reversePrefix: 'one\r\n',
      reverseSuffix: '\r\nthree two',
      reverseOccurrence: 0,
    },
    {
      annotationId: 'b',
      originalText: ' 😀',
      replacement: '',
      newStart: 17,
      newEnd: 17,
      startLine: 3,
      reversePrefix: 'one\r\nthree\r\nthree',
      reverseSuffix: ' two',
    },
  ]);
});
