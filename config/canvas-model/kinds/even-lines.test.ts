/*
 * Checks with one title that balancedLines breaks by the width function it is given, here half a
 * unit a letter, and not by filling the first line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { balancedLines } from './even-lines.ts';

test('a title breaks where its lines are most alike in true width, as it does in the exported film', () => {
  const lines = ['aaaaaaaaaaaaaaaaaaaa', 'bbbbb ccccccccccccccccccc'];
  const halfAsWide = (text: string) => text.length / 2;
  assert.deepEqual(balancedLines(lines.join(' '), 20, halfAsWide), lines);
});
