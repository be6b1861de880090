import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeQrMatrix } from './qr-matrix.ts';
import { readQrMatrix } from './test-qr-reader.ts';

test('whatever is drawn reads as the same text, from the smallest code to the largest', async () => {
  const link = `http://192.168.178.20:4179/?mode=mobile#fabrio-session=${'aB3_-'.repeat(9).slice(0, 43)}`;
  const cases: [text: string, size: number | undefined][] = [
    ['a', 21],
    // Exactly full, and one byte more.
    ['x'.repeat(14), 21],
    ['x'.repeat(15), 25],
    [link, undefined],
    ['手机与桌面 🎬', undefined],
    // The first with a version word, the first with a long count, the one with a spacing of its own, the last.
    ['y'.repeat(122), 45],
    ['y'.repeat(213), 57],
    ['z'.repeat(1500), undefined],
    ['z'.repeat(2331), 177],
  ];
  for (const [text, size] of cases) {
    const matrix = encodeQrMatrix(text);
    if (size) assert.equal(matrix.length, size, `${text.length} bytes`);
    assert.equal(await readQrMatrix(matrix), text);
  }
  assert.throws(() => encodeQrMatrix('z'.repeat(2332)), /qr_text_too_long/);
});
