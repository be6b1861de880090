/*
 * Checks `editedTitle` with drafts that need trimming, equal the old title, are blank, hold a line
 * feed, or reach or pass the length limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { editedTitle } from './title-text.ts';

test('only a new and valid title is saved', () => {
  const edit = { before: 'café', current: 'café', maxLength: 10 };
  const cases: [draft: string, saved: string | undefined][] = [
    [' 新的 ', '新的'],
    ['cafe\u0301 ', undefined],
    ['  ', undefined],
    ['a\nb', undefined],
    ['x'.repeat(11), undefined],
    ['x'.repeat(10), 'x'.repeat(10)],
  ];
  for (const [draft, saved] of cases) assert.equal(editedTitle(draft, edit), saved, JSON.stringify(draft));
});
