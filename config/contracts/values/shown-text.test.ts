/*
 * Checks both sides of each limit: ordinary long texts must come back unchanged or count as
 * readable, and extreme ones must be cut, broken into lines or reported as tangled.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTangled, readableText } from './shown-text.ts';

test('a long answer is read whole, and only endless accents on one letter are cut', () => {
  const answer = 'Ça été très long: ที่นี่ กิ่ง 👩‍👩‍👧 שָׁלוֹם e\u0301\u0323\n'.repeat(20_000);
  assert.equal(readableText(answer), answer);
  const accents = '\u0301'.repeat(500_000);
  assert.equal(readableText(`${answer}e${accents} and on`), `${answer}e${accents.slice(0, 64)} and on`);
});

test('a line without end is broken where its letters would take hours to draw, and no letter is lost', () => {
  // One line of some 80,000 signs, but "é" still counts as Latin, so it isn't broken.
  const code = `{"a":"${'x,"é'.repeat(20_000)}"}`;
  assert.equal(readableText(code), code);
  for (const words of ['ا ب ج ', '한국 ', '中文，', '镜头', '👩‍👧']) {
    const line = words.repeat(Math.ceil(100_000 / words.length));
    const read = readableText(`${code}\n${line}`);
    assert.equal(read.replaceAll('\n', ''), code + line);
    // Pieces are counted in code points, up to about 1500, and length in UTF-16 units, of which an
    // emoji takes two: hence 3000. The first line is the unbroken code.
    assert.ok(
      read
        .split('\n')
        .slice(1)
        .every(({ length }) => length <= 3000),
      words,
    );
  }
});

test('only a text that would hold up its reader for long isn’t read for marks', () => {
  const answer = '# Shots\n\n> - **One**: a [page](https://a.test), `a_b`\n> - two_\n\n---\n\n'.repeat(2000);
  const divided = `a\n${'-'.repeat(500)}\n${'\n'.repeat(50_000)}${' '.repeat(50_000)}b`;
  for (const text of ['', answer, divided]) assert.equal(isTangled(text), false);
  for (const part of ['*a_', '[a]', '~a~\n', '>', '+ ', '1. '])
    assert.equal(isTangled(part.repeat(5000)), true, part);
  // Seven marks in each of 10,000 paragraphs make an effort of only 490,000, far below 4000
  // squared. The length decides: 690,000 signs are more than 500,000.
  assert.equal(isTangled(answer.repeat(5)), true);
});
