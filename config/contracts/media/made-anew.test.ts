/*
 * Feeds isHeicPhoto the first bytes of several files and checks which count as a phone's photo.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isHeicPhoto } from './made-anew.ts';

test('a phone’s photo and an AVIF picture that begin alike are told apart', () => {
  // In the fourth row the box is 0x18 = 24 bytes long, so the "avif" behind it is no brand.
  for (const [head, expected] of [
    ['\0\0\0\x18ftypmif1\0\0\0\0mif1heic', true],
    ['\0\0\0\x1cftypmif1\0\0\0\0mif1avifmiaf', false],
    ['\0\0\0\x18ftypheic\0\0\0\0mif1heic', true],
    ['\0\0\0\x18ftypheic\0\0\0\0mif1heicavif', true],
    ['\x89PNG\r\n\x1a\n', false],
    ['', false],
  ] as const) {
    // In the middle of others, as bytes of a file often are.
    assert.equal(isHeicPhoto(Buffer.from(`....${head}`, 'latin1').subarray(4)), expected, head);
  }
});
