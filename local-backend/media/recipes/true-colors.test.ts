// Eight colours go in, and come out of every way that a picture or a film takes.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { shownColors } from '../../assets/film-colors.ts';
import { createTestMedia } from '../test-media.ts';
import { buildPlan } from '../timeline/render-plan.ts';
import { testTimeline } from '../timeline/test-timeline.ts';
import { mediaProbe, pixelsOf, recipeRunner } from './test-recipe.ts';

/**
 * The order matters: bar number `index` is looked for at the same place in each result, so a
 * swapped or mirrored picture fails as well.
 */
const COLORS = [
  [200, 60, 30],
  [128, 128, 128],
  [30, 120, 200],
  [40, 160, 60],
  [240, 200, 40],
  [120, 60, 160],
  [255, 255, 255],
  [16, 16, 16],
];
/**
 * Eight bars of 160 make a card of 1280x720, the size that `timeline` asks for, so the HD film
 * needs no scaling there.
 */
const BAR = 160;
/**
 * The largest difference allowed in a single channel of 0 to 255. It leaves room for rounding
 * between RGB and YUV and for lossy codecs.
 */
const MOST_OFF = 4;
/**
 * `scale` converts the numbers by `matrix`, while `setparams` merely labels the frames. Keeping
 * the two apart makes it possible to write BT.709 or BT.601 numbers into a film that doesn't name
 * them.
 */
const written = (matrix: string, marks: string, range = 'tv') =>
  `scale=out_color_matrix=${matrix}:out_range=${range},format=yuv420p,setparams=range=${range}:${marks}`;
const UNSAID = 'colorspace=unknown:color_primaries=unknown:color_trc=unknown';
const BT709 = 'colorspace=bt709:color_primaries=bt709:color_trc=bt709';
/**
 * So little compression that an error found later comes from the way taken, hardly from the source
 * film.
 */
const H264 = ['-c:v', 'libx264', '-preset', 'ultrafast', '-crf', '4'];

test('colours stay what they are, whichever way they take', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  // The hex text is the colour itself: [200, 60, 30] becomes 0xc83c1e. At 4 frames a second, half
  // a second gives two frames, at 0 and 0.25.
  const bars = COLORS.map(
    (color) => `color=0x${Buffer.from(color).toString('hex')}:s=${BAR}x720:r=4:d=0.5,format=rgb24`,
  );
  const inputs = bars.flatMap((bar) => ['-f', 'lavfi', '-i', bar]);
  const card = (name: string, filter: string, ...form: string[]) =>
    media.make(name, ...inputs, '-filter_complex', `hstack=8,${filter}`, ...form);
  const picture = card('card.png', 'null', '-frames:v', '1');
  const hd = card('hd.mp4', written('bt709', UNSAID), ...H264);
  const sd = card('sd.mp4', `scale=-2:360,${written('bt601', UNSAID)}`, ...H264);
  // 641x361 can't be halved evenly for the colour planes of yuv420p. FFV1 is lossless, so the
  // numbers stay as they were converted.
  const odd = card('odd.mkv', `scale=641:361,${written('bt601', UNSAID)}`, '-c:v', 'ffv1');
  // This film names its colours and uses the full range, so a way that takes each film for limited
  // range would shift its dark and bright bars.
  const recorded = card('page.webm', written('bt709', BT709, 'pc'), '-c:v', 'libvpx', '-b:v', '8M');

  // Runs ffmpeg on the plan directly, without the recipe runner. The colours of the film are found
  // by probing it, as nothing else here tells the plan about them.
  async function timeline(film: string): Promise<string> {
    const output = film.replace(/\.\w+$/, '-cut.mp4');
    const places = {
      assetPaths: new Map([['asset:v', film]]),
      assetFolder: media.folder,
      audioStreams: new Map(),
      colors: new Map([['asset:v', shownColors(await mediaProbe.probe(film))]]),
      temporaryAss: '',
      temporaryGraph: '',
      outputPath: output,
    };
    const noFonts = { nativeCaptionFontDirectory: () => '', resolveCaptionFont: () => ({}) as never };
    const cut = testTimeline({ v1: [{ id: 'one', mediaId: 'v', startTime: 0, duration: 0.5 }] });
    const size = { width: 1280, height: 720, fps: 4 };
    execFileSync('ffmpeg', ['-v', 'error', ...buildPlan(cut, places, size, noFonts).args]);
    return output;
  }
  const recipe = (action: string, settings?: object) => async (file: string) =>
    (await run(action, file, settings))[0]!.output;
  // Needs a runner of its own, because the reference picture has to be known under the id that the
  // settings name.
  const matched = async (film: string) => {
    const match = recipeRunner(media, { 'asset:card': picture });
    return (await match('video.color-adjust', film, { referenceAssetId: 'asset:card' }))[0]!.output;
  };
  const frame = recipe('video.frame', { frameTime: 0.25 });
  const cases: [way: string, file: string, make: (file: string) => Promise<string>][] = [
    ['an HD film that names no colours, in a timeline', hd, timeline],
    ['a frame of it', hd, frame],
    ['the film with a watermark', hd, recipe('video.watermark', { watermarkText: '.' })],
    ['the film, matched to a picture of the same colours', hd, matched],
    ['a small film, in a timeline', sd, timeline],
    ['the small film, enlarged', sd, recipe('video.resize', { longEdge: 1280 })],
    ['a small film with odd sides and a watermark', odd, recipe('video.watermark', { watermarkText: '.' })],
    ['what a browser has recorded, in a timeline', recorded, timeline],
    ['a frame of it', recorded, frame],
    [
      'a cropped picture',
      picture,
      recipe('image.crop', { cropX: 0, cropY: 50, cropWidth: 100, cropHeight: 50 }),
    ],
    ...['jpg', 'gif', 'bmp', 'avif', 'webp'].map((format): (typeof cases)[number] => [
      format,
      picture,
      recipe('image.convert-format', { imageOutputFormat: format }),
    ]),
  ];
  for (const [way, file, make] of cases) {
    const made = await make(file);
    // The label is checked apart from the pixels: films made from BT.601 numbers must come out
    // named BT.709 too, or a player would show them with the wrong matrix.
    if (made.endsWith('.mp4')) {
      const space = ['-select_streams', 'v', '-show_entries', 'stream=color_space', '-of', 'csv=p=0', made];
      assert.equal(
        execFileSync('ffprobe', ['-v', 'error', ...space])
          .toString()
          .trim(),
        'bt709',
        way,
      );
    }
    const { width, height, at } = pixelsOf(made);
    // Measured in the middle of each bar, away from edges that scaling and shared colour samples
    // blur. At a width of 1280 the bars are read at x = 80, 240 and so on up to 1200.
    const shown = COLORS.map((_, index) =>
      at(Math.round(((index + 0.5) * width) / 8), height / 2).slice(0, 3),
    );
    // The worst channel of all bars decides. The inner `at` is the number of the channel and hides
    // the function that reads pixels.
    const off = Math.max(
      ...shown.flatMap((color, index) => color.map((part, at) => Math.abs(part - COLORS[index]![at]!))),
    );
    assert.ok(off <= MOST_OFF, `${way}: ${off} off in ${JSON.stringify(shown)}`);
  }
});

test('what was removed from a picture is gone in every format', async (t) => {
  const media = createTestMedia(t);
  // Red with no opacity: a format that just dropped the alpha channel would bring the red back,
  // and its lowest channel would be 0 instead of nearly 255.
  const cut = media.picture('cut.png', 'color=red@0:s=32x32,format=rgba');
  for (const imageOutputFormat of ['jpg', 'gif', 'bmp', 'avif']) {
    const [plan] = await recipeRunner(media)('image.convert-format', cut, { imageOutputFormat });
    const color = pixelsOf(plan!.output).at(16, 16);
    assert.ok(Math.min(...color) > 250, `${imageOutputFormat}: ${color}`);
  }
});

test('what is brighter than the screen still has its steps', async (t) => {
  const media = createTestMedia(t);
  // From the light of a white paper to ten times as much.
  const steps = [0.58, 0.66, 0.74, 0.82].map((level) => Math.round(64 + level * 876));
  // Built from the last step inwards, so that the first condition that holds wins: levels 572,
  // 642, 712 and 782 for X below 32, 64, 96 and 128. In 10 bits of limited range, black is 64 and
  // white 940.
  const ramp = steps.reduceRight(
    (rest, level, index) => `if(lt(X,${32 * (index + 1)}),${level},${rest})`,
    '0',
  );
  const film = media.make(
    'hdr.mkv',
    ...[
      '-f',
      'lavfi',
      '-i',
      `color=black:s=128x32:r=4:d=1,format=yuv420p10le,geq=lum='${ramp}':cb=512:cr=512`,
    ],
    ...[
      '-vf',
      'setparams=range=tv:colorspace=bt2020nc:color_primaries=bt2020:color_trc=smpte2084',
      '-c:v',
      'ffv1',
    ],
  );
  const [plan] = await recipeRunner(media)('video.frame', film, { frameTime: 0 });
  // The ramp is grey, so one channel is enough. The middles of the bars are at x = 16, 48, 80 and
  // 112.
  const shown = steps.map((_, index) => pixelsOf(plan!.output).at(32 * index + 16, 16)[0]!);
  // Cutting off everything above screen white would make neighbouring steps equal; each must be
  // more than 8 levels brighter than the one before.
  assert.ok(
    shown.every((level, index) => index === 0 || level > shown[index - 1]! + 8),
    `${shown}`,
  );
});
