/*
 * Checks the placing of tone labels on plain numbers, with no page to measure. One test crowds a
 * single line of text and looks for overlaps and labels outside the editor; the other checks that
 * lanes start afresh on a new line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { layoutToneLabels, type ToneAnchor } from './tone-label-layout.ts';

const at = (x: number, width = 60, more: Partial<ToneAnchor> = {}): ToneAnchor => ({
  x,
  top: 0,
  width,
  blanks: 0,
  ...more,
});

test('labels of one line of text take two lanes, and never lie over one another', () => {
  const many = [at(0), at(20), at(45), at(90), at(100, 200), at(300), at(500, 24), at(590)];
  const placed = layoutToneLabels(many, 620, 120);
  for (const lane of [true, false]) {
    const row = placed.filter(({ isUpper }) => isUpper === lane);
    row.slice(1).forEach(({ left }, index) => {
      assert.ok(left >= row[index]!.left + row[index]!.width, `${left}`);
    });
  }
  // Without this, a layout that pushed everything along the lower lane would pass too.
  assert.ok(placed.some(({ isUpper }) => isUpper));
  assert.ok(placed.every(({ left, width }) => left >= 0 && width >= 1 && left + width <= 620));
  assert.equal(layoutToneLabels([at(100, 300)], 620, 120)[0]!.width <= 120, true);
});

test('each line of text begins with free lanes', () => {
  // Both want left 95 and width 60. Were the lanes carried over, the lower one would be taken up
  // to 160 and the second label would go to the upper lane.
  const [first, second] = layoutToneLabels([at(100), at(100, 60, { top: 40 })], 620, 120);
  assert.deepEqual(second, first);
});
