/*
 * Checks that accents from white and black to mid tones and pure hues get a companion at a
 * contrast of 4.5 or more, and how greys and text that is no colour are treated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accentOppositeColor, contrastRatio, parseHexColor } from './colors.ts';

test('the companion of an accent can be told apart from it', () => {
  for (const accent of ['#ffffff', '#000000', '#6d6cff', '#d9d2c4', '#25658a', '#ff0000', '#00ff00']) {
    const companion = accentOppositeColor(accent);
    assert.ok(
      contrastRatio(parseHexColor(accent)!, parseHexColor(companion)!) >= 4.5,
      `${accent} ${companion}`,
    );
  }
  assert.equal(accentOppositeColor('red'), '#ffffff');
  const [red, green, blue] = parseHexColor(accentOppositeColor('#303030'))!;
  // A grey has saturation 0, so turning its hue leaves a grey.
  assert.ok(red === green && green === blue);
});
