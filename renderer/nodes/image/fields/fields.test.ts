/*
 * Checks the pixel arithmetic behind two tools: typed crop sizes, and the movable lines of a split
 * grid. The crop test goes from pixels to settings and back, so rounding errors on either way
 * would show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeNativeImageActionSettings } from '../../../../config/contracts/media/image-action-settings.ts';
import { imageCropRectangle } from '../../../../config/contracts/media/image-crop.ts';
import { cropOfSize } from './crop-size.ts';
import { moveSliceDivider, sliceDividers, sliceGrid } from './slice-regions.ts';

test('a crop has exactly the size that was typed', () => {
  const image = { width: 4000, height: 3000 };
  const cut = (settings: object, wanted: object) => {
    const { width, height } = imageCropRectangle(4000, 3000, cropOfSize({ ...settings }, image, wanted));
    return [width, height];
  };
  const fixed = { cropAspect: '16:9', cropX: 0, cropY: 0, cropWidth: 100, cropHeight: 100 };
  // Neighbouring odd and even widths, because the size has to survive the conversion to the stored
  // form and back.
  for (const width of [999, 1000, 1001, 1920]) assert.equal(cut(fixed, { width })[0], width);
  assert.deepEqual(cut(fixed, { height: 1080 }), [1920, 1080]);
  // With no fixed shape the height is untouched: 2400 is what empty settings give for a height of
  // 3000.
  assert.deepEqual(cut({}, { width: 7 }), [7, 2400]);
});

test('a line of the grid moves everything that touches it, and never leaves a gap', () => {
  const scale = 10_000;
  let regions = sliceGrid(3, 2, scale);
  const dividers = sliceDividers(regions);
  assert.deepEqual(
    dividers.map(({ axis, place, before, after }) => [axis, place, before, after]),
    [
      ['horizontal', 5000, [0, 1, 2], [3, 4, 5]],
      ['vertical', 3333, [0, 3], [1, 4]],
      ['vertical', 6667, [1, 4], [2, 5]],
    ],
  );
  // The target lies far outside, so the line stops one unit before the end: 9999 above and 1 below
  // still add up to 10000.
  regions = moveSliceDivider(regions, dividers[0]!, 99_999);
  assert.deepEqual([regions[0]!.height, regions[5]!.y, regions[5]!.height], [9999, 9999, 1]);
  // The line at 3333 is stopped by the next one at 6667, which leaves the middle column one unit.
  regions = moveSliceDivider(regions, dividers[1]!, 9000);
  assert.equal(regions[0]!.width, 6666);
  // Passes by not throwing: the moved regions must still be accepted as settings.
  normalizeNativeImageActionSettings('image.grid-split', { sliceRegions: regions });
  // A pixel of a picture that is 40 wide.
  const columns = sliceGrid(3, 1, scale);
  // 10000 units over 40 pixels make 250 units a pixel, the least a column may keep.
  const pushed = moveSliceDivider(columns, sliceDividers(columns)[0]!, 0, 250);
  assert.deepEqual([pushed[0]!.width, pushed[1]!.x], [250, 250]);
  // Each column is 100 units wide, less than the 250 asked for, so the line cannot move and the
  // grid stays as it was.
  const thin = sliceGrid(30, 1, 3000);
  assert.deepEqual(moveSliceDivider(thin, sliceDividers(thin)[0]!, 0, 250), thin);
});
