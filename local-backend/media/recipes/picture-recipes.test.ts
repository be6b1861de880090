/*
 * Runs picture actions with real ffmpeg on small generated files and judges them by the pixels
 * that come out. Each test makes its own media folder, lets `recipeRunner` plan and carry out an
 * action by its id, and reads the output through `pixelsOf`. Where nothing lossy is involved the
 * pixels must be equal; elsewhere a tolerance or a threshold takes in what compression and
 * rounding change. Refused settings are checked by the code or text of their error.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deflateSync } from 'node:zlib';
import { nativeImageActionSettingsDefinition } from '../../../config/contracts/media/image-action-settings.ts';
import { chunk, createTestMedia, type TestMedia } from '../test-media.ts';
import { pixelsOf, recipeRunner } from './test-recipe.ts';

/**
 * `rgb24` keeps a full colour for each pixel. With colours shared between neighbours, the exact
 * comparisons after a crop or a turn would fail.
 */
const PATTERN = ['-f', 'lavfi', '-i', 'testsrc2=s=40x20', '-frames:v', '1', '-pix_fmt', 'rgb24'];
const plainPicture = (media: TestMedia, name: string, color: string, size = '40x20') =>
  media.picture(name, `color=${color}:s=${size},format=rgba`);

test('a picture is cropped, turned and mirrored to the pixel', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  const file = media.make('pattern.png', ...PATTERN);
  const source = pixelsOf(file);
  // `from` tells which source pixel must be seen at a place in the result. Turned with the default
  // settings, (0, 0) shows (0, 19): the lower left corner has come to the upper left, a quarter
  // turn clockwise. At -90 it shows (39, 0), the upper right one. The default crop keeps 32x16 of
  // 40x20 from the middle, hence the offsets (40-32)/2 = 4 and (20-16)/2 = 2.
  const cases: [
    id: string,
    settings: object,
    size: number[],
    from: (x: number, y: number) => [number, number],
  ][] = [
    ['image.crop', {}, [32, 16], (x, y) => [x + 4, y + 2]],
    ['image.rotate', {}, [20, 40], (x, y) => [y, 19 - x]],
    ['image.rotate', { rotateAngle: -90 }, [20, 40], (x, y) => [39 - y, x]],
    ['image.rotate', { rotateAngle: 180 }, [40, 20], (x, y) => [39 - x, 19 - y]],
    ['image.flip', {}, [40, 20], (x, y) => [39 - x, y]],
    ['image.flip', { flipAxis: 'vertical' }, [40, 20], (x, y) => [x, 19 - y]],
  ];
  for (const [id, settings, size, from] of cases) {
    const [plan] = await run(id, file, settings);
    const result = pixelsOf(plan!.output);
    assert.deepEqual([result.width, result.height], size, id);
    for (let x = 0; x < result.width; x += 3) {
      for (let y = 0; y < result.height; y += 3)
        assert.deepEqual(result.at(x, y), source.at(...from(x, y)), id);
    }
  }
  // A tilted picture needs a larger frame: (40 + 20) / √2 is about 42.4, so 43 on both sides. The
  // corners that the picture doesn't reach have opacity 0.
  const [tilted] = await run('image.rotate', file, { rotateAngle: 45 });
  const { width, height, at } = pixelsOf(tilted!.output);
  assert.deepEqual([width, height, at(0, 0)[3]], [43, 43, 0]);
});

test('a photo taken upright is cropped as people see it', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  const cropped = async (format: 'jpg' | 'png' | 'avif' | 'webp') =>
    pixelsOf((await run('image.crop', media.portraitPhoto(format)))[0]!.output);
  // The JPEG's crop is the measure for the PNG and the AVIF below.
  const photo = await cropped('jpg');
  assert.deepEqual([photo.width, photo.height], [160, 320]);
  for (const format of ['png', 'avif'] as const) {
    const { width, height, at } = await cropped(format);
    assert.deepEqual([width, height], [160, 320], format);
    for (const [x, y] of [
      [20, 20],
      [140, 20],
      [20, 300],
      [80, 160],
    ] as const) {
      // The formats compress differently, so a channel may be up to 23 away from the JPEG's. A
      // picture turned the wrong way would show other colours at these points.
      const isSame = at(x, y).every((value, channel) => Math.abs(value - photo.at(x, y)[channel]!) < 24);
      assert.ok(isSame, `${format} ${x} ${y}: ${at(x, y)} and ${photo.at(x, y)}`);
    }
  }
  // The same crop with its sides exchanged: no turn is applied to a WebP.
  const { width, height } = await cropped('webp');
  assert.deepEqual([width, height], [320, 160], 'browsers show a WebP as it is stored');
});

test('a picture splits into cells that make it up again', async (t) => {
  const media = createTestMedia(t);
  const file = media.make('pattern.png', ...PATTERN);
  const source = pixelsOf(file);
  const plans = await recipeRunner(media)('image.grid-split', file, { columns: 3, rows: 2 });
  // The cells come row by row: 3 columns by 2 rows give 6 plans, from `r1c1` to `r2c3`.
  assert.deepEqual([plans.length, plans[0]!.suffix, plans.at(-1)!.suffix], [6, 'r1c1', 'r2c3']);
  for (const { output, provenance, metadata } of plans) {
    // 40 pixels don't divide by 3, so the cells can't all be equally wide. Each one's place and
    // size are therefore taken from its own provenance, and two opposite corners are compared with
    // the source there.
    const { x, y, width, height, columns } = provenance!.gridSplit as Record<string, number>;
    const cell = pixelsOf(output);
    assert.deepEqual([cell.width, cell.height, columns], [width, height, 3]);
    assert.deepEqual(metadata, { width, height });
    assert.deepEqual(cell.at(0, 0), source.at(x!, y!));
    assert.deepEqual(cell.at(width! - 1, height! - 1), source.at(x! + width! - 1, y! + height! - 1));
  }
});

test('every format holds the picture', async (t) => {
  const media = createTestMedia(t);
  const file = plainPicture(media, 'red.png', 'red');
  for (const imageOutputFormat of ['png', 'jpg', 'webp', 'avif', 'bmp', 'gif']) {
    const [plan] = await recipeRunner(media)('image.convert-format', file, { imageOutputFormat });
    // Thresholds instead of pure red, since some of these formats are lossy.
    const [red, green, blue] = pixelsOf(plan!.output).at(20, 10) as [number, number, number];
    assert.ok(red > 240 && green < 16 && blue < 16, imageOutputFormat);
    assert.equal(plan!.extension, `.${imageOutputFormat}`);
  }
});

test('a picture keeps the profile of its colours as a WebP', async (t) => {
  const media = createTestMedia(t);
  // An ICC profile names its colour space at byte 16, here `RGB `; the rest is filler. Its length
  // is odd, and a RIFF file such as a WebP pads chunks of odd length to an even one.
  const profile = Buffer.alloc(131, 'x');
  profile.write('RGB ', 16);
  for (const opacity of [1, 0.5]) {
    const file = plainPicture(media, `${opacity}.png`, `red@${opacity}`);
    const stored = readFileSync(file);
    // An `iCCP` chunk holds a name, a zero byte that ends it, a zero for the compression method,
    // and the deflated profile.
    const packed = chunk('iCCP', Buffer.concat([Buffer.from('P3\0\0'), deflateSync(profile)]));
    // The first 33 bytes are the PNG signature (8) and the IHDR chunk (4 + 4 + 13 + 4 = 25). The
    // profile has to follow here, ahead of the image data.
    writeFileSync(file, Buffer.concat([stored.subarray(0, 33), packed, stored.subarray(33)]));
    const [plan] = await recipeRunner(media)('image.convert-format', file, { imageOutputFormat: 'webp' });
    // A WebP stores the profile uncompressed, so its bytes can be looked for as they are.
    assert.ok(readFileSync(plan!.output).includes(profile));
    const { width, height, at } = pixelsOf(plan!.output);
    // Equal pixels, opacity included: this conversion may lose nothing, even where the picture is
    // half transparent.
    assert.deepEqual([width, height, at(20, 10)], [40, 20, pixelsOf(file).at(20, 10)]);
  }
});

test('grey stays grey when it is made lighter; a look colours it as much as was asked for', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  const grey = plainPicture(media, 'grey.png', '0x202020@0.5');
  const adjusted = async (settings: object) => {
    const [plan] = await run('image.color-adjust', grey, settings);
    return pixelsOf(plan!.output).at(20, 10) as [number, number, number, number];
  };
  // With `lutIntensity` 0 no look takes part. The grey of 32 must rise above 80 with its three
  // channels still equal, or the brightness would tint it.
  const [red, green, blue, opacity] = await adjusted({ brightness: 20, lutIntensity: 0 });
  assert.ok(red > 80 && red === green && green === blue, `${[red, green, blue]}`);
  assert.equal(opacity, pixelsOf(grey).at(20, 10)[3], 'transparency stays');
  const warm = await adjusted({});
  const half = await adjusted({ lutIntensity: 50 });
  const cool = await adjusted({ colorStyle: 'cool' });
  // The warm look raises red over blue. At half intensity both must lie between the full look's
  // values, with red still ahead.
  assert.ok(warm[0] > half[0] && half[0] > half[2] && half[2] > warm[2], `${warm} ${half}`);
  assert.ok(cool[2] > cool[0]);
  // A little of a look is nearer to the picture than to the look.
  const little = await adjusted({ lutIntensity: 20 });
  assert.ok(half[0] - little[0] > 2 && little[0] > little[2], `${little} ${half}`);
});

test('every slider goes to both its ends', async (t) => {
  const media = createTestMedia(t);
  const grey = plainPicture(media, 'grey.png', 'gray');
  const sliders = nativeImageActionSettingsDefinition('image.color-adjust')!.controls;
  for (const end of ['minimum', 'maximum'] as const) {
    // Controls without such an end, choices for instance, are left out. Nothing is compared
    // afterwards: the test fails if ffmpeg or the recipe refuses the extreme values.
    const numbers = sliders.filter((control) => control[end] !== undefined);
    const settings = Object.fromEntries(numbers.map((control) => [control.id, control[end]]));
    await recipeRunner(media)('image.color-adjust', grey, settings);
  }
});

test('a colour table is applied from a folder with any name, and one of the project only in the state that was chosen', async (t) => {
  const media = createTestMedia(t);
  // Colon, brackets and space: the first two have a meaning in ffmpeg's filter syntax, so the path
  // must be escaped to be found.
  const cube = join(media.folder, 'swap: [a].cube');
  // In a .cube file red changes fastest. The second row is thus the answer to pure red, and `0 0
  // 1` makes it blue.
  const corners = ['0 0 0', '0 0 1', '0 1 0', '0 1 1', '1 0 0', '1 0 1', '1 1 0', '1 1 1'];
  writeFileSync(cube, `LUT_3D_SIZE 2\n${corners.join('\n')}\n`);
  const run = recipeRunner(media, { 'asset:cube': cube });
  const red = plainPicture(media, 'red.png', 'red');
  // `prepare` runs no action here; it gives access to `readAsset`, whose digest is the one the
  // recipe will compare.
  const { asset } = (await (await run.prepare('image.color-adjust', red)).readAsset('asset:cube'))!;
  const chosen = { lutAssetId: 'asset:cube', lutAssetSha256: asset.sha256 };
  const [plan] = await run('image.color-adjust', red, chosen);
  assert.deepEqual(pixelsOf(plan!.output).at(5, 5), [0, 0, 255, 255], 'red and blue change places');
  // 64 zeros have the form of a digest but don't match the file; `none` further down hasn't even
  // the form. The two end in different errors.
  await assert.rejects(
    run('image.color-adjust', red, { ...chosen, lutAssetSha256: '0'.repeat(64) }),
    /MEDIA_COLOR_LUT_IDENTITY_MISMATCH/,
  );
  await assert.rejects(run('image.color-adjust', red, { lutData: 'nothing' }), /MEDIA_TRANSFORM_LUT_INVALID/);
  await assert.rejects(
    run('image.color-adjust', red, { ...chosen, lutAssetSha256: 'none' }),
    /MEDIA_COLOR_LUT_REFERENCE_INVALID/,
  );
});

test('a picture takes on the colours of another one', async (t) => {
  const media = createTestMedia(t);
  const blue = plainPicture(media, 'blue.png', '0x203080');
  const run = recipeRunner(media, { 'asset:blue': blue });
  const sand = plainPicture(media, 'sand.png', '0xc0a060');
  const [plan] = await run('image.color-adjust', sand, { referenceAssetId: 'asset:blue' });
  const matched = pixelsOf(plan!.output).at(5, 5);
  const wanted = pixelsOf(blue).at(5, 5);
  // Both pictures are of one colour, so the match has to arrive at the reference's colour itself,
  // within 3 for rounding.
  assert.ok(
    matched.every((value, channel) => Math.abs(value - wanted[channel]!) <= 3),
    `${matched} ${wanted}`,
  );
  assert.equal((plan!.provenance!.colorMatch as { algorithm: string }).algorithm, 'reinhard-log-lms-v1');
  const picture = ['-f', 'lavfi', '-i', 'color=0xc0a060:s=64x64:d=1:r=10'];
  const film = media.make('film.mp4', ...picture);
  const song = media.make('song.mp4', ...picture, '-f', 'lavfi', '-i', 'sine=440:d=5');
  // Both times lie where no frame begins any more: the film ends at 1 s, and the song's picture
  // ends at 1 s while its sound goes on to 5 s. The match must still find a frame. Blue starts at
  // 0x60 and the reference has 0x80, so more than 0x70 shows that the grading happened.
  for (const [file, matchFrameTime] of [[film, 1] as const, [song, 4.5] as const]) {
    const atItsEnd = { referenceAssetId: 'asset:blue', matchFrameTime };
    const [, , graded] = pixelsOf((await run('video.color-adjust', file, atItsEnd))[0]!.output).at(5, 5);
    assert.ok(graded! > 0x70, `${matchFrameTime}: ${graded}`);
  }
  // A reference and a look can't be combined; the action refuses instead of choosing one.
  const twice = { referenceAssetId: 'asset:blue', colorStyle: 'warm' };
  await assert.rejects(run('image.color-adjust', sand, twice), /请单独使用参考调色/);
});

test('a watermark is drawn where its preview shows it', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  const black = plainPicture(media, 'black.png', 'black', '800x400');
  // Answers a question about the result: is the watermark's light seen at this point of the black
  // picture?
  const lit = async (settings: object) => {
    const [plan] = await run('image.watermark', black, {
      watermarkText: '███',
      watermarkSize: 40,
      watermarkOpacity: 100,
      ...settings,
    });
    const { at } = pixelsOf(plan!.output);
    return (x: number, y: number) => at(x, y)[0]! > 128;
  };
  // The position is in percent of the picture: 25 of 800 and 50 of 400 both give 200. The mirrored
  // point at 600 must stay dark.
  const free = await lit({ watermarkX: 25, watermarkY: 50 });
  assert.deepEqual([free(200, 200), free(600, 200)], [true, false]);
  const corner = await lit({ watermarkPosition: 'br' });
  assert.deepEqual([corner(750, 352), corner(50, 50)], [true, false]);
  const blue = { watermarkText: '███', watermarkSize: 40, watermarkColor: '#336699' };
  const clear = plainPicture(media, 'clear.png', 'white@0', '800x400');
  // Stored as grey alone, this picture has no room for colour; the blue comes out right if it is
  // converted before the text is drawn.
  const grey = ['-f', 'lavfi', '-i', 'color=white:s=800x400', '-frames:v', '1', '-pix_fmt', 'gray'];
  // `#336699` is 51, 102, 153. Half of it over white gives (51+255)/2 = 153, (102+255)/2 = 178.5,
  // so 179, and (153+255)/2 = 204. Over full transparency the colour stays and the opacity is
  // halved to 127.
  const cases: [file: string, opacity: number, seen: number[]][] = [
    [clear, 100, [51, 102, 153, 255]],
    [clear, 50, [51, 102, 153, 127]],
    [media.make('white.png', ...grey), 50, [153, 179, 204, 255]],
    [media.make('white.jpg', ...grey), 50, [153, 179, 204, 255]],
  ];
  for (const [file, watermarkOpacity, seen] of cases) {
    const placed = { ...blue, watermarkOpacity, watermarkX: 25, watermarkY: 50 };
    const color = pixelsOf((await run('image.watermark', file, placed))[0]!.output).at(200, 200);
    const isSame = color.every((value, channel) => Math.abs(value - seen[channel]!) <= 2);
    assert.ok(isSame, `${file} ${watermarkOpacity}: ${color}`);
  }
  const tiled = await lit({ watermarkLayout: 'tile' });
  // The third point lies exactly midway between the first two, in a gap of the pattern.
  assert.deepEqual([tiled(168, 93), tiled(504, 279), tiled(336, 186)], [true, true, false]);
});
