/*
 * Checks the subtitle script first as text and then as ffmpeg draws it. One test gives createAss a
 * font lookup of its own and compares whole lines, so a change to the style fields or their order
 * shows there. The other uses the application's own font catalog and needs an ffmpeg that can draw
 * subtitles, as it reads from the log which faces were picked.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCaptionFonts } from './caption-fonts.ts';
import { createAss } from './caption-script.ts';
import { testTimeline } from './test-timeline.ts';

test('captions are written with their colours, times and line ends', () => {
  // Without latinFamily and latinSize the text is written without font tags.
  const resolveCaptionFont = (_: unknown, assSize: number) => ({ family: 'A', assFamily: 'A', assSize });
  // The second caption would end at 59.996 - 80, below zero, which is written as 0:00:00.00; its
  // three-digit colour isn't read and becomes white.
  const captions = [
    { startTime: 3725.5, duration: 1, subtitle: 'a{b}\r\nc', subtitleStyle: { color: '#ff8800' } },
    { startTime: 59.996, duration: -80, title: 'x\\y', subtitleStyle: { color: '#FFF', position: 'top' } },
  ];
  const { items } = testTimeline({ t1: captions });
  const lines = createAss(items, 1000, 500, { resolveCaptionFont }).split('\n');
  const style = (colour: string, place: string) =>
    `A,48,${colour},&H000000FF,&H00101010,&H80000000,0,0,0,0,100,100,0,0,1,3,1,${place},1`;
  assert.equal(lines[9], `Style: Caption0,${style('&H000088FF', '2,80,80,90')}`);
  assert.equal(lines[10], `Style: Caption1,${style('&H00FFFFFF', '8,80,80,60')}`);
  assert.deepEqual(lines.slice(14), [
    'Dialogue: 0,1:02:05.50,1:02:06.50,Caption0,,0,0,0,,a\\{b\\}\\Nc',
    'Dialogue: 0,0:00:60.00,0:00:00.00,Caption1,,0,0,0,,x\\Ny',
  ]);
});

test('every face that can be chosen comes along, with one for its Latin letters', (t) => {
  const fonts = createCaptionFonts();
  const { families } = fonts.readFontCatalog();
  assert.equal(Object.keys(families).length, 5);
  // Each caption has a tenth of a second to itself, so the five fill the half second of black film
  // below and every face gets drawn.
  const captions = Object.keys(families).map((fontFamily, index) => ({
    startTime: index / 10,
    duration: 0.1,
    subtitle: '你好 Hi',
    subtitleStyle: { fontFamily },
  }));
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-captions-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const script = join(folder, 'all.ass');
  writeFileSync(script, createAss(testTimeline({ t1: captions }).items, 640, 360, fonts));
  const filter = `subtitles=filename=${script}:fontsdir='${fonts.nativeCaptionFontDirectory()}'`;
  const input = ['-f', 'lavfi', '-i', 'color=black:s=640x360:r=20:d=0.5'];
  const { stderr } = spawnSync('ffmpeg', ['-v', 'verbose', ...input, '-vf', filter, '-f', 'null', '-'], {
    encoding: 'utf8',
  });
  const chosen = [...stderr.matchAll(/fontselect: \((.+?), \d+, \d+\) -> ([^,\s]+)/g)];
  const wanted = Object.values(families).flatMap(({ nativeFamily, latin }) => [
    nativeFamily,
    latin!.nativeFamily,
  ]);
  // Names are compared by letters and digits alone, since the face found may be spelt with hyphens
  // or carry a weight after the family.
  const bare = (name: string) => name.replaceAll(/[^a-z0-9]/gi, '').toLowerCase();
  for (const family of wanted) {
    const found = chosen.find(([, asked]) => asked === family)?.[2] ?? 'nothing';
    assert.ok(bare(found).startsWith(bare(family)), `${family} was drawn with ${found}`);
  }
  const unknown = fonts.resolveCaptionFont('A,B{c}', 30);
  assert.deepEqual(unknown, { family: 'ABc', assFamily: 'ABc', assSize: 30 });
  assert.equal(fonts.resolveCaptionFont('', 100).assSize, 144.8);
});
