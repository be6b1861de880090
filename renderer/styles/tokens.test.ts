/*
 * Checks the theme colors in tokens.css as text, without a browser. The custom properties of each
 * theme are gathered into a map, and the tests compare the names of both maps and measure contrast
 * against the canvas background.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { contrastRatio, parseHexColor } from '../settings/colors.ts';

const sheet = readFileSync(new URL('./tokens.css', import.meta.url), 'utf8');

/** The values that hold for a theme, the later block over the earlier one. */
function theme(selector: string): Map<string, string> {
  // A selector list counts when one of its parts ends with the theme's selector.
  const blocks = [...sheet.matchAll(/^([^{}@]+)\{([^{}]*)\}/gm)].filter(([, selectors]) =>
    selectors!.split(',').some((each) => each.trim().endsWith(selector)),
  );
  const values = blocks.flatMap(([, , body]) => [...body!.matchAll(/(--[\w-]+):\s*([^;]+);/g)]);
  // A repeated name keeps its last value, as Map overwrites earlier entries.
  return new Map(values.map(([, name, value]) => [name!, value!]));
}

const themes = { light: theme('[data-theme="light"]'), dark: theme('[data-theme="dark"]') };

test('every themed value has a light and a dark side', () => {
  assert.deepEqual([...themes.dark.keys()].sort(), [...themes.light.keys()].sort());
});

test('ports, active edges and the selection can be seen on the canvas', () => {
  for (const [name, values] of Object.entries(themes)) {
    const canvas = parseHexColor(values.get('--canvas-bg')!)!;
    const drawn = [...values].filter(([token]) =>
      /^--port-|^--canvas-(selection-border|edge-active)/.test(token),
    );
    // The fixed count makes a renamed or added token fail here instead of going unmeasured.
    assert.equal(drawn.length, 14);
    for (const [token, value] of drawn) {
      const ratio = contrastRatio(parseHexColor(value)!, canvas);
      assert.ok(ratio >= 3, `${token} in ${name}: ${ratio.toFixed(2)}`);
    }
  }
});
