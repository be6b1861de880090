/*
 * Burns one long caption in Chinese and English into a white film, then finds the dark box behind
 * the words in the pixels to check that it wrapped and stayed inside the frame.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pixelsOf } from '../../../local-backend/media/recipes/test-recipe.ts';
import { burnCaptions } from './captions.ts';
import { HEIGHT, WIDTH } from './film-form.ts';
import { createTestRendering } from './test-rendering.ts';

test('a long caption stands in the film whole', async (t) => {
  const { media, tools, fonts } = createTestRendering(t);
  const white = media.make('white.mp4', '-f', 'lavfi', '-i', `color=white:s=${WIDTH}x${HEIGHT}:d=0.1:r=10`);
  const long = '今天天气很好，我们一起去公园里散步，顺便拍几张照片留作纪念吧！And then we all go home.';
  const caption = { text: long, startTime: 0, duration: 1, subtitleStyle: { fontSizePx: 60 } };
  const film = await burnCaptions(white, [caption], { tools, folder: media.folder, fonts });
  const { at } = pixelsOf(film);
  // The box behind the words is as wide and as high as they are.
  const isDark = (x: number, y: number) => at(x, y)[0]! < 200;
  // Row 972 is sampled because a caption without a position stands near the bottom edge.
  const columns = Array.from({ length: WIDTH }, (_, x) => x).filter((x) => isDark(x, HEIGHT * 0.9));
  const rows = Array.from({ length: HEIGHT }, (_, y) => y).filter((y) => isDark(WIDTH / 2, y));
  assert.ok(columns.length > WIDTH / 2 && columns[0]! > 10 && columns.at(-1)! < WIDTH - 10, `${columns[0]}`);
  // At a font size of 60, one line and its border of 10 on each side couldn't darken more than 120
  // rows, so the text must have wrapped.
  assert.ok(rows.at(-1)! - rows[0]! > 120 && rows.at(-1)! < HEIGHT - 10, `${rows[0]} to ${rows.at(-1)}`);
});
