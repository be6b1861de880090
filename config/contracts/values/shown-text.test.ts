import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readableText } from './shown-text.ts';

test('a long answer is read whole, and only endless accents on one letter are cut', () => {
  const answer = 'Ça été très long: ที่นี่ กิ่ง 👩‍👩‍👧 שָׁלוֹם e\u0301\u0323 '.repeat(20_000);
  assert.equal(readableText(answer), answer);
  const accents = '\u0301'.repeat(500_000);
  assert.equal(readableText(`${answer}e${accents} and on`), `${answer}e${accents.slice(0, 64)} and on`);
});
