/*
 * Checks that reading stored appearance falls back field by field, and that a custom colour gets
 * text that can be read on it. The `read` helper hands over a fixed string in place of storage, so
 * no browser is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  customAccentProperties,
  customSurfaceProperties,
  DEFAULT_APPEARANCE,
  readAppearancePreferences,
} from './appearance.ts';
import { contrastRatio, parseHexColor, readableForeground } from './colors.ts';

const read = (stored: string | null) =>
  readAppearancePreferences(DEFAULT_APPEARANCE, { getItem: () => stored });

test('each stored choice is taken only when it is one of those offered', () => {
  // 'DARK' and '#abc' fall back to the defaults, `x` is dropped, and '#ABCDEF' comes back in lower
  // case.
  const stored = {
    theme: 'DARK',
    language: 'en',
    customAccentColor: '#ABCDEF',
    customBackgroundColor: '#abc',
    x: 1,
  };
  assert.deepEqual(read(JSON.stringify(stored)), {
    ...DEFAULT_APPEARANCE,
    language: 'en',
    customAccentColor: '#abcdef',
  });
  // Nothing stored and 'null' both parse to null, '{' fails to parse, and '3' parses but has no
  // fields.
  for (const damaged of [null, 'null', '{', '3']) assert.deepEqual(read(damaged), DEFAULT_APPEARANCE);
});

test('custom colours bring readable text with them', () => {
  const custom = { ...DEFAULT_APPEARANCE, customBackgroundColor: '#102030', customAccentColor: '#ffee00' };
  assert.partialDeepStrictEqual(customSurfaceProperties(custom), {
    '--background': '#102030',
    '--foreground': '#ffffff',
  });
  assert.equal(customSurfaceProperties(DEFAULT_APPEARANCE), undefined);
  assert.equal(customAccentProperties(custom), undefined);
  assert.partialDeepStrictEqual(customAccentProperties({ ...custom, accentTheme: 'custom' }), {
    '--accent': '#ffee00',
    '--primary-foreground': '#000000',
  });
  for (const color of ['#808080', '#777777', '#ff0000']) {
    const text = readableForeground(color);
    assert.ok(contrastRatio(parseHexColor(color)!, parseHexColor(text)!) >= 4.5, color);
  }
});
