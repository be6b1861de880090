/*
 * Checks how a picture is cut into cells, which cutting plans are refused, and how one cell is
 * picked out for replacement. Sizes that don't divide evenly are used on purpose, since they show
 * which cell gets the pixel left over. Refusals are told apart by a piece of their message, so a
 * change of wording there reaches these cases too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  imageGridReplacementRegion,
  imageGridSplitRegions,
  normalizeImageGridReplacementSettings,
} from './image-grid-split.ts';

/**
 * Two regions side by side that meet at 5000 and together reach 10000 both ways. They leave out
 * `rows`, and the cells expected below then lie in one row.
 */
const HALVES = [
  { x: 0, y: 0, width: 5000, height: 10000, columns: 2 },
  { x: 5000, y: 0, width: 5000, height: 10000, columns: 2 },
];

test('the cells of a split cover the picture without a gap', () => {
  const cells = imageGridSplitRegions(10, 10, { columns: 3, rows: 1 });
  assert.deepEqual(
    cells.map(({ x, width, height }) => [x, width, height]),
    [
      [0, 3, 10],
      [3, 3, 10],
      [6, 4, 10],
    ],
  );
  // The regions meet at floor(5000 * 101 / 10000) = 50, so the sections are 50 and 51 pixels wide.
  // The second one is cut at 50 + floor(51 / 2) = 75, which leaves 26 for its last cell.
  const sections = imageGridSplitRegions(101, 4, { sliceRegions: HALVES });
  assert.deepEqual(
    sections.map(({ section, row, column, x, width }) => [section, row, column, x, width]),
    [
      [1, 1, 1, 0, 25],
      [1, 1, 2, 25, 25],
      [2, 1, 1, 50, 25],
      [2, 1, 2, 75, 26],
    ],
  );
  assert.throws(
    () => imageGridSplitRegions(2, 2, { columns: 3 }),
    /^Error: IMAGE_GRID_SPLIT_DIMENSIONS_INVALID$/,
  );
});

test('a plan that does not hold is refused, naming what is wrong', () => {
  // Strips of full width, stacked without a gap: 100 of them reach exactly 10000.
  const strips = (count: number, cells: object) =>
    Array.from({ length: count }, (_, index) => ({
      x: 0,
      y: index * 100,
      width: 10000,
      height: 100,
      ...cells,
    }));
  // 100 strips of two columns would give 200 cells, so it isn't enough to keep the number of
  // regions down.
  const cases: [regions: unknown, field: string][] = [
    [[], 'sliceRegions;'],
    [strips(101, {}), '100 项上限'],
    [strips(100, { columns: 2 }), '100 项上限'],
    [[{ ...HALVES[0], section: 1 }], 'sliceRegions[0];'],
    [[{ ...HALVES[0], x: 0.5 }], 'sliceRegions[0].x;'],
    [[HALVES[0], { ...HALVES[1], columns: 11 }], 'sliceRegions[1].columns;'],
    [[HALVES[0], { ...HALVES[1], x: 4999 }], 'sliceRegions overlap;'],
    [[HALVES[0]], 'sliceRegions must cover the whole image;'],
  ];
  for (const [sliceRegions, field] of cases) {
    assert.throws(
      () => imageGridSplitRegions(100, 100, { sliceRegions }),
      (error: Error & { code?: string }) =>
        error.code === 'NATIVE_IMAGE_ACTION_SETTINGS_INVALID' && error.message.includes(field),
      field,
    );
  }
  // Exactly 100 cells are still accepted.
  assert.equal(imageGridSplitRegions(100, 100, { sliceRegions: strips(100, {}) }).length, 100);
});

test('one cell can be replaced, and only one that is there', () => {
  const settings = { annotationMode: 'replace-asset', replacementAssetId: 'asset:a', replacementColumns: 2 };
  const cell = { ...settings, replacementRows: 2, replacementRow: 2, replacementColumn: 1 };
  // The boundary lies at floor(101 / 2) = 50, so the lower row begins there and is 51 high, while
  // the left column is 50 wide.
  const { x, y, width, height } = imageGridReplacementRegion(101, 101, cell);
  assert.deepEqual([x, y, width, height], [0, 50, 50, 51]);
  assert.deepEqual(normalizeImageGridReplacementSettings({ ...cell, brush: 3 }, true), cell);
  // In turn: a foreign setting without `project`, a row below 1, row 3 of 2, and an id of 121
  // characters.
  for (const wrong of [
    { brush: 3 },
    { replacementRow: 0 },
    { replacementRow: 3 },
    { replacementAssetId: `a${'b'.repeat(120)}` },
  ]) {
    assert.throws(
      () => normalizeImageGridReplacementSettings({ ...cell, ...wrong }),
      /请选择当前工程的替换图片/,
    );
  }
});
