/*
 * Pins the grain to exact bytes and checks its limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { drawingPaperPixels } from './drawing-paper.ts';

const paper = 'warm-grain';

test('the grain is the same wherever it is made', () => {
  assert.equal(drawingPaperPixels({ width: 64, height: 64, background: '#808080' }), undefined);
  assert.deepEqual(
    [...drawingPaperPixels({ width: 2, height: 2, background: '#808080', paper })!],
    [121, 121, 121, 136, 136, 136, 120, 120, 120, 111, 111, 111],
  );
  // The grain shifts a channel by at most 29.5, so 255 stays at 225 or above and 0 at 30 or below.
  const white = drawingPaperPixels({ width: 64, height: 64, background: '#ffff00', paper })!;
  for (let at = 0; at < white.length; at += 3)
    assert.ok(white[at]! >= 225 && white[at + 2]! <= 30, 'nothing wraps');
});
