/*
 * Checks line breaking in captions in two ways. The first test lets ffmpeg draw one long caption
 * onto black, through the script used for exports and through the filter used for drawing into a
 * film, and looks at which columns are lit. The second compares subtitle files as text, before and
 * after breaking.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { createCaptionFonts } from '../timeline/caption-fonts.ts';
import { createAss } from '../timeline/caption-script.ts';
import { testTimeline } from '../timeline/test-timeline.ts';
import { withBrokenCaptions } from './caption-lines.ts';
import { filterPath } from './filter-text.ts';
import { pixelsOf } from './test-recipe.ts';
import { subtitleFilter } from './video-subtitles.ts';

/**
 * Far wider than the narrow picture below, and without a blank at which ffmpeg could break it.
 */
const LONG = '国'.repeat(29);

test('a long Chinese caption is seen whole, in exports and in films that it is drawn into', async (t) => {
  const media = createTestMedia(t);
  const place = (name: string) => join(media.folder, name);
  const fonts = createCaptionFonts();
  const [width, height] = [180, 320];
  const { items } = testTimeline({ t1: [{ startTime: 0, duration: 1, subtitle: LONG }] });
  const script = place('captions.ass');
  writeFileSync(script, createAss(items, width * 4, height * 4, fonts));
  const source = { asset: {}, file: '', width, height } as never;
  const filters = {
    export: `subtitles=filename='${filterPath(script)}':fontsdir='${fonts.nativeCaptionFontDirectory()}'`,
    drawn: await subtitleFilter({ source, place }, `1\n00:00:00,000 --> 00:00:01,000\n${LONG}`),
  };
  for (const [name, filter] of Object.entries(filters)) {
    const black = ['-f', 'lavfi', '-i', `color=black:s=${width}x${height}`];
    const { at } = pixelsOf(media.make(`${name}.png`, ...black, '-frames:v', '1', '-vf', filter));
    // A column is lit if any of its pixels is clearly brighter than the black ground.
    const isLit = (x: number) =>
      Array.from({ length: height }, (_, y) => at(x, y)[0]!).some((red) => red > 60);
    const lit = Array.from({ length: width }, (_, x) => x).filter(isLit);
    // Light in the outermost columns would mean that letters run over the edge. With no light at
    // all, the comparison with undefined fails as well.
    assert.ok(lit[0]! > 1 && lit.at(-1)! < width - 2, `${name}: ${lit[0]} to ${lit.at(-1)}`);
    // Guards against a caption that fits because it is tiny or mostly lost.
    assert.ok(lit.length > width / 2, `${name}: ${lit.length} columns`);
  }
});

test('captions break evenly, between words and never before a mark; all else in their file stays', () => {
  const cases: [given: string, broken: string][] = [
    ['今天天气很好，我们去公园走走', '今天天气很好，\n我们去公园走走'],
    ['他说：“早上好”。', '他说：“早上好”。'],
    ['我在用 Fabrio 剪辑一部短片', '我在用 Fabrio\n剪辑一部短片'],
    [
      '<font color="#fff">今天天气很好，我们去公园走走</font>',
      '<font color="#fff">今天天气很好，\n我们去公园走走</font>',
    ],
    ['An English line is left to the one who draws it', 'An English line is left to the one who draws it'],
  ];
  // The number, the timing and the second caption surround each case, so equality also shows that
  // they stay untouched.
  const file = (text: string) =>
    `1\n00:00:01,000 --> 00:00:02,000\n${text}\n\n2\n00:00:03,000 --> 00:00:04,000\n好`;
  // With room for 10, the 14 characters of the first case become two lines of 7.
  for (const [given, broken] of cases) assert.equal(withBrokenCaptions(file(given), 10), file(broken));
});
