/*
 * Checks that headings and strong words lose their marks while `from` still points at their
 * letters in the original text, that toggling a heading twice restores the text, and that height
 * estimates allow for headings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { strongParts, textBlocks, toggledHeading, withoutMarks } from './text-headings.ts';
import { estimateTextHeight } from './text-measure.ts';

test('Headings stand apart without their marks, and each letter is found again in the text', () => {
  // "#no heading" has no blank after its sign and stays plain; the final line break leaves an
  // empty last block.
  const text = '# Mood\n\ncalm\n#no heading\n\n##   Light \n### x\n';
  const blocks = [...textBlocks(text)];
  assert.deepEqual(
    blocks.map((block) => [block.level, block.text]),
    [
      [1, 'Mood'],
      [0, '\ncalm\n#no heading\n'],
      [2, 'Light '],
      [3, 'x'],
      [0, ''],
    ],
  );
  for (const block of blocks) assert.ok(text.startsWith(block.text, block.from));
  assert.deepEqual([...textBlocks('')], [{ text: '', level: 0, from: 0 }]);
});

test('One tool makes the first line a heading and plain again', () => {
  for (const text of ['', 'Light', 'Light\n# Dark']) {
    assert.equal(toggledHeading(toggledHeading(text)), text);
  }
});

test('A card has room for its headings', () => {
  // A first-level heading line is 36 high and a plain one 19, hence 17.
  assert.equal(estimateTextHeight('# a\nb') - estimateTextHeight('a\nb'), 17);
  assert.ok(estimateTextHeight(`# ${'word '.repeat(10)}`) > estimateTextHeight('word '.repeat(10)) + 50);
});

test('Strong words lose their marks, and each letter is found again in the text', () => {
  // Marks with blanks just inside them, or with a line break between them, are not strong and stay
  // in the text.
  const text = '**Day 1** by train, 2 ** 3, a ** b ** c, **Day\n2** and **all**';
  const parts = strongParts(text);
  assert.deepEqual(
    parts.filter(({ isStrong }) => isStrong).map((part) => part.text),
    ['Day 1', 'all'],
  );
  for (const part of parts) assert.ok(text.startsWith(part.text, part.from));
  assert.equal(parts.map((part) => part.text).join(''), withoutMarks(text));
});
