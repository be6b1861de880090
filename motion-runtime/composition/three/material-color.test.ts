/*
 * Runs colour texts through materialColor and compares the whole result strictly, with the
 * expected transparent flag worked out from the expected opacity.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { materialColor } from './material-color.ts';

test('a colour is taken apart into what 3D materials read', () => {
  const cases: [string, string, number][] = [
    [' #0f08 ', '#00ff00', 0x88 / 255],
    ['#FFCC00', '#FFCC00', 1],
    ['#11223300', '#112233', 0],
    ['transparent', '#000000', 0],
    ['rgba(10, 20, 30, 0.5)', 'rgb(10,20,30)', 0.5],
    ['rgb(10 20 30 / 50%)', 'rgb(10,20,30)', 0.5],
    ['rgb(10, 20, 30)', 'rgb(10, 20, 30)', 1],
    ['rgba(1, 2, 3, 150%)', 'rgb(1,2,3)', 1],
    ['tomato', 'tomato', 1],
  ];
  for (const [text, color, opacity] of cases) {
    // The text is given as the message, so a failure names its case.
    assert.deepEqual(materialColor(text), { color, opacity, transparent: opacity < 1 }, text);
  }
});
