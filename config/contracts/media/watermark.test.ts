/*
 * Checks where watermarks land and how image settings are brought into bounds, using exact pixels.
 * The tiled cases compare the number of marks and the first one, which together pin down the steps
 * and the start of the grid. The single cases go through a helper that also makes sure no tiles
 * come back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  mediaWatermarkPlacement,
  normalizeImageWatermarkSettings,
  normalizeVideoWatermarkSettings,
} from './watermark.ts';

test('a tiled watermark covers the picture', () => {
  // In the first case a spacing of 120 gives steps of 336 and 186. Columns run from 168 to 1848
  // and rows from 93 to 1023, six of each, so 36 marks.
  const cases: [settings: object, size: [number, number], marks: number, first: [number, number]][] = [
    [normalizeVideoWatermarkSettings(), [1920, 1080], 36, [168, 93]],
    [{ watermarkLayout: 'tile' }, [1920, 1080], 72, [110, 65]],
    [
      { watermarkLayout: 'tile', watermarkSpacing: 120, watermarkX: 25, watermarkY: 50 },
      [1000, 500],
      9,
      [250, 64],
    ],
    [{ watermarkLayout: 'tile' }, [100, 100], 1, [50, 50]],
  ];
  for (const [settings, [width, height], marks, first] of cases) {
    const { positions } = mediaWatermarkPlacement({ ...settings }, { width, height });
    assert.deepEqual([positions.length, positions[0]], [marks, { x: first[0], y: first[1] }]);
  }
});

test('a single watermark stands at its edge, or where it was put', () => {
  const size = { width: 400, height: 200 };
  const at = (settings: object) => {
    const { anchor, alignment, positions } = mediaWatermarkPlacement({ ...settings }, size);
    assert.deepEqual(positions, []);
    return [anchor.x, anchor.y, anchor.alignX, anchor.alignY, alignment];
  };
  // An unknown position falls back to the bottom right: 400 − 28 = 372 and 200 − 28 = 172.
  assert.deepEqual(at({ watermarkPosition: 'xx' }), [372, 172, 1, 1, 3]);
  assert.deepEqual(at({ watermarkPosition: 'mc', watermarkPadding: 1000 }), [200, 100, 0.5, 0.5, 5]);
  assert.deepEqual(at({ watermarkPosition: 'tl', watermarkPadding: -5 }), [0, 0, 0, 0, 7]);
  // A free place centres the mark on its point, while the alignment still comes from the position.
  assert.deepEqual(at({ watermarkX: 100, watermarkY: 0 }), [400, 0, 0.5, 0.5, 3]);
  assert.throws(() => at({ watermarkX: 50 }), /请同时设置/);
  assert.throws(() => at({ watermarkX: '50', watermarkY: 50 }), /请同时设置/);
  assert.throws(() => mediaWatermarkPlacement({}, { width: 12.5, height: 3 }), /水印源素材尺寸无效/);
});

test('the look of a watermark on a picture is brought into bounds', () => {
  // Each value lies outside its bounds or can't be used: 950 comes down to 900, and 4 goes up to
  // 8.
  const settings = { watermarkFont: ' ', watermarkWeight: 950, watermarkColor: 'red', watermarkSize: 4 };
  assert.deepEqual(normalizeImageWatermarkSettings({ ...settings, watermarkOpacity: -10, other: 1 }), {
    watermarkFont: 'sans',
    watermarkWeight: '900',
    watermarkColor: '#ffffff',
    watermarkSize: 8,
    watermarkOpacity: 0,
    other: 1,
  });
});
