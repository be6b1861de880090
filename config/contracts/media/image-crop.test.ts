/*
 * Checks the crop arithmetic from percentages to whole pixels and back, together with dragging and
 * with crops that are asked for in words. Most cases turn settings into a pixel rectangle with
 * `imageCropRectangle` and compare that, so they hold whatever fractions the settings carry in
 * between. The strict settings check is run too, since the percentages made here have to pass it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeNativeImageActionSettings } from './image-action-settings.ts';
import {
  cropRectangleSettings,
  imageCropRectangle,
  type Rectangle,
  resizeImageCrop,
  saidCrop,
} from './image-crop.ts';

const WHOLE = { cropX: 0, cropY: 0, cropWidth: 100, cropHeight: 100 };

test('a crop cuts these pixels', () => {
  // Empty settings leave a tenth free on each side. A ratio shrinks that frame around its centre:
  // 800×400 becomes 400×400, and x moves from 100 to 300. At least one pixel is left, even with
  // `cropX` at 100.
  const cases: [width: number, height: number, settings: object, pixels: number[]][] = [
    [1000, 500, {}, [100, 50, 800, 400]],
    [1001, 501, {}, [100, 50, 800, 400]],
    [1000, 500, { cropAspect: '1:1' }, [300, 50, 400, 400]],
    [1920, 1080, { ...WHOLE, cropAspect: '16:9' }, [0, 0, 1920, 1080]],
    [1000, 500, { cropAspect: '0:1' }, [100, 50, 800, 400]],
    [1, 1, {}, [0, 0, 1, 1]],
    [3, 3, { cropX: 100 }, [2, 0, 1, 2]],
  ];
  for (const [width, height, settings, pixels] of cases) {
    const { x, y, width: across, height: down } = imageCropRectangle(width, height, { ...settings });
    assert.deepEqual([x, y, across, down], pixels, JSON.stringify([width, height, settings]));
  }
  assert.throws(() => imageCropRectangle(1.5, 2), /^Error: IMAGE_CROP_DIMENSIONS_REQUIRED$/);
  assert.throws(
    () => imageCropRectangle(5, 5, { cropWidth: 'abc' }),
    /^Error: IMAGE_CROP_RECTANGLE_INVALID$/,
  );
});

test('every rectangle of whole pixels comes back from its percentages, and they pass the strict check', () => {
  for (const [width, height] of [
    [7, 5],
    [1001, 333],
    [4093, 2999],
  ] as const) {
    // The remainders keep each rectangle inside the picture and at least one pixel large. For 7×5
    // and index 1: x = 37 % 7 = 2, y = 53 % 5 = 3, width = 5 - 11 % 5 = 4, height = 1 + 1 % 2 = 2.
    for (let index = 0; index < 400; index += 1) {
      const x = (index * 37) % width;
      const y = (index * 53) % height;
      const rectangle: Rectangle = {
        x,
        y,
        width: width - x - ((index * 11) % (width - x)),
        height: 1 + (index % (height - y)),
      };
      const settings = { ...cropRectangleSettings(rectangle, width, height), cropAspect: 'free' };
      // It throws if rounding pushes a sum of percentages above 100, so no assertion is needed.
      normalizeNativeImageActionSettings('image.crop', settings);
      assert.deepEqual(imageCropRectangle(width, height, settings), rectangle);
    }
  }
});

test('a corner dragged far out of the picture stops at the edge and keeps its shape', () => {
  const size = { width: 1920, height: 1080 };
  const start = { cropX: 10, cropY: 10, cropWidth: 50, cropHeight: 50, cropAspect: '16:9' };
  const dragged = resizeImageCrop(start, size, 'se', 5000, 900);
  const { x, y, width, height } = imageCropRectangle(size.width, size.height, dragged);
  // From the corner at 192, 108 there are 1728 pixels to the right and 972 down, which is 16:9
  // again, so both edges are reached together.
  assert.deepEqual([x, y, width, height], [192, 108, 1728, 972]);
  assert.deepEqual(imageCropRectangle(size.width, size.height, JSON.parse(JSON.stringify(dragged))), {
    x,
    y,
    width,
    height,
  });
  const settled = resizeImageCrop(dragged, size, 'move', 0, 0);
  assert.ok(Math.abs(settled.cropWidth - dragged.cropWidth) < 1e-9, 'opened again, it does not move');
});

test('an edge dragged leaves the opposite one where it is, and a move keeps the size', () => {
  const size = { width: 1000, height: 500 };
  // The right edge stays at 900: x goes from 100 to 150 and the width from 800 to 750. The
  // vertical part of the drag has no effect on a side edge.
  const left = imageCropRectangle(1000, 500, resizeImageCrop({}, size, 'w', 50, 999));
  assert.deepEqual(left, { x: 150, y: 50, width: 750, height: 400 });
  const right = imageCropRectangle(1000, 500, resizeImageCrop({}, size, 'e', 5000, 0));
  assert.deepEqual(right, { x: 100, y: 50, width: 900, height: 400 });
  const moved = imageCropRectangle(1000, 500, resizeImageCrop({}, size, 'move', -5000, 5000));
  assert.deepEqual(moved, { x: 0, y: 100, width: 800, height: 400 });
});

test('a square that somebody asks for is the largest one of the picture', () => {
  // Here the missing members stand for the whole picture, without the free tenth: the square is
  // 600 wide at x = (1000 - 600) / 2, and `cropX` 50 leaves the right half.
  const cut = (settings: object) => imageCropRectangle(1000, 600, saidCrop({ ...settings }));
  assert.deepEqual(cut({ cropAspect: '1:1' }), { x: 200, y: 0, width: 600, height: 600 });
  assert.deepEqual(cut({ cropX: 50 }), { x: 500, y: 0, width: 500, height: 600 });
});
