// What the tools of pictures, videos and sounds promise, over HTTP: the results stand on the canvas as measured files.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import type { ImportKind } from '../config/contracts/asset-operations.ts';
import { mediaProbe, pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;

before(async () => {
  host = await startTestMediaServer();
});
after(async () => {
  await host.server.stop();
  host.remove();
});

const open = () => host.open();
/**
 * Hands on just the source, the part that a transform request needs to name its project, node and
 * asset.
 */
const imported = async (kind: ImportKind, path: string) => (await host.imported(kind, path)).source;

/**
 * Settings may be left out; the tool then works with its own, as the crop below does.
 */
const transform = (source: object, actionId: string, settings?: object): Promise<Answer> =>
  host.server.ask('/api/media/transform', { ...source, actionId, settings });

/**
 * One frame of a test pattern, kept as RGB so that its pixels can be compared exactly with those
 * of a result.
 */
const picture = (name: string, size: string) =>
  host.media.make(name, '-f', 'lavfi', '-i', `testsrc=s=${size}`, '-frames:v', '1', '-pix_fmt', 'rgb24');

test('a crop is a new node with exactly the pixels that were framed', async () => {
  const file = picture('odd.png', '1001x501');
  const source = await imported('image', file);
  // Without settings the crop leaves a tenth free on each side. Of 1001 by 501 that is an offset
  // of 100 and 50 and a size of 800 by 400, with the fractions dropped.
  const { ok, error, nodeId, outputPath } = await transform(source, 'image.crop');
  assert.ok(ok, error);
  const [result, original] = [pixelsOf(outputPath), pixelsOf(file)];
  assert.deepEqual([result.width, result.height], [800, 400]);
  // The four corners and a point inside: a frame that is off by one pixel, or a scaled result,
  // would show at one of them.
  for (const [x, y] of [
    [0, 0],
    [799, 0],
    [0, 399],
    [799, 399],
    [333, 222],
  ] as const) {
    assert.deepEqual(result.at(x, y), original.at(x + 100, y + 50));
  }
  const { document } = await open();
  assert.ok(document.nodes.some(({ id }: Answer) => id === nodeId));
  const shown = document.nodes.find(({ id }: Answer) => id === source.sourceNodeId);
  assert.equal(shown.data.assetId ?? shown.assetId, source.assetId, 'the source stays');

  const upright = await transform(await imported('image', host.media.portraitPhoto()), 'image.crop');
  const { width, height } = pixelsOf(upright.outputPath);
  // The same share of a portrait photo: 200 by 400 becomes 160 by 320, and the answer has to
  // report the sides in this order too.
  assert.deepEqual([width, height], [160, 320]);
  const { sourceDimensions, outputDimensions } = upright.transform;
  assert.deepEqual(
    [sourceDimensions, outputDimensions],
    [
      { width: 200, height: 400 },
      { width, height },
    ],
  );
});

test('what is made of a film doesn’t say where a phone has taken it', async () => {
  const { media } = host;
  const place = ['-metadata', 'location=+52.5200+013.4050/', '-metadata', 'title=Long Lane 12'];
  // The streams are copied as they are; just the place and the title are added, as a phone might
  // write them.
  const film = media.make('phone.mp4', '-i', media.film('plain.mp4'), '-c', 'copy', ...place);
  const source = await imported('video', film);
  for (const actionId of ['video.resize', 'video.audio-separate']) {
    // A tool with one result gives outputPath and one with several gives outputs. The default
    // turns the first form into the second, so the loop below serves both.
    const { outputPath, outputs = [{ outputPath }], error } = await transform(source, actionId);
    assert.ok(outputs[0].outputPath, error);
    for (const made of outputs)
      assert.doesNotMatch(readFileSync(made.outputPath, 'latin1'), /Long Lane|52\.52/);
  }
});

test('a grid split makes a picture of each cell, or nothing at all', async () => {
  const source = await imported('image', picture('small.png', '10x10'));
  const { outputs, error } = await transform(source, 'image.grid-split', { columns: 3, rows: 1 });
  assert.deepEqual(
    outputs?.map(({ outputPath }: Answer) => pixelsOf(outputPath).width),
    [3, 3, 4],
    error,
  );
  const { revision } = await open();
  // Regions count in ten-thousandths of the picture, so the two strips are its upper and its lower
  // half.
  const strip = (index: number) => ({ x: 0, y: index * 5000, width: 10000, height: 5000 });
  const sliceRegions = [
    { ...strip(0), columns: 10, rows: 10 },
    { ...strip(1), columns: 1, rows: 1 },
  ];
  const refused = await transform(source, 'image.grid-split', { sliceRegions });
  assert.match(refused.error, /当前切片方案超过资产单批 100 项上限/);
  // Refused as a whole: not even the cells that would have fitted are on the canvas.
  assert.equal((await open()).revision, revision);
});

test('settings that a video tool does not take are refused by name', async () => {
  const film = await imported('video', host.media.film('film.mp4', { silent: true }));
  // These corners run from one to the opposite one and cross in the middle. In plain the second
  // and third are exchanged, which makes them clockwise, so the check of the corners is passed and
  // the missing effect is what remains to be refused.
  const quad = [
    [0, 0],
    [1, 1],
    [1, 0],
    [0, 1],
  ];
  const target = {
    id: 'a',
    label: '车',
    mode: 'plane',
    keyframes: [{ time: 0, quad }],
    layers: [{ type: 'blur' }],
  };
  const plain = {
    ...target,
    keyframes: [{ time: 0, quad: [quad[0], quad[2], quad[1], quad[3]] }],
    layers: [],
  };
  const tracking = (targets: object[]) => ({ trackingRecipe: { version: 1, targets } });
  // Each case has one thing wrong, and the error has to point at it: a value, a misspelt key, a
  // region that was not given, crossed corners, a target without effects, a film without sound.
  const cases: [actionId: string, settings: object, error: RegExp][] = [
    ['video.resize', { longEdge: 2561 }, /:longEdge;/],
    ['video.resize', { longedge: 640 }, /:longedge;/],
    ['video.erase-subtitle', { eraseMode: 'inpaint' }, /:eraseRegionX;/],
    ['video.track-composite', tracking([target]), /^四角必须顺时针排列，且不能交叉或重叠。$/],
    ['video.track-composite', tracking([plain]), /^请添加局部效果或启用防抖\/主体跟随/],
    ['video.audio-separate', {}, /^MEDIA_TRANSFORM_NO_AUDIO_STREAM$/],
  ];
  const { revision } = await open();
  for (const [actionId, settings, error] of cases) {
    assert.match((await transform(film, actionId, settings)).error, error);
  }
  // Six refusals and no new revision: the settings are checked before anything reaches the canvas.
  assert.equal((await open()).revision, revision);
  const frame = await transform(film, 'video.frame', { position: 'first' });
  const shown = (await open()).document.nodes.find(({ id }: Answer) => id === frame.nodeId);
  // The card is 350 wide, and 350 × 9 / 16 is 196.875, rounded to 197.
  assert.deepEqual(shown.size, { width: 350, height: 197 }, 'its card has the shape of the frame');
});

test('a tiled watermark has the marks of its preview in the video', async () => {
  const black = host.media.make('black.mp4', '-f', 'lavfi', '-i', 'color=black:s=1920x1080:d=0.1:r=10');
  const look = {
    watermarkText: '██',
    watermarkColor: '#ffffff',
    watermarkLayout: 'tile',
    watermarkSpacing: 120,
  };
  const { outputPath, error } = await transform(await imported('video', black), 'video.watermark', look);
  assert.ok(outputPath, error);
  const { at } = pixelsOf(outputPath);
  let marks = 0;
  // The middles of the marks lie 336 apart across, from 168 to 1848, and 186 apart down, from 93
  // to 1023. That makes 6 columns of 6, so 36 bright points.
  for (let x = 168; x < 1920; x += 336) {
    for (let y = 93; y < 1080; y += 186) marks += at(x, y)[0]! > 128 ? 1 : 0;
  }
  // The point at 336, 186 lies halfway between four marks and has to stay dark. The limits of 128
  // and 40 leave room for what the video's compression changes.
  assert.deepEqual([marks, at(336, 186)[0]! < 40], [36, true]);
});

test('a grey picture is lighter and still grey', async () => {
  const grey = await imported('image', host.media.picture('grey.png', 'color=gray:s=40x20'));
  const { outputPath, error } = await transform(grey, 'image.color-adjust', {
    brightness: 20,
    lutIntensity: 0,
  });
  assert.ok(outputPath, error);
  const [red, green, blue] = pixelsOf(outputPath).at(3, 3) as [number, number, number];
  // The grey starts at 128 in each channel, so more than 150 is a real gain. Equal channels show
  // that no colour has crept in.
  assert.ok(red > 150 && red === green && green === blue, `${[red, green, blue]}`);
});

test('a quiet voice comes out at the usual loudness, silence not at all', async () => {
  // Two seconds of noise, turned down by 16 dB. The fixed seed makes it the same noise in each
  // run.
  const pink = ['-f', 'lavfi', '-i', 'anoisesrc=d=2:c=pink:seed=1,volume=-16dB'];
  const quiet = await transform(
    await imported('audio', host.media.make('quiet.wav', ...pink)),
    'audio.normalize',
  );
  assert.ok(quiet.ok, quiet.error);
  const { duration } = await mediaProbe.probe(quiet.outputPath);
  // The length has to stay within a hundredth of a second. A plain WAV header takes 44 bytes, so a
  // larger file holds sound as well.
  assert.ok(Math.abs(duration - 2) < 0.01 && readFileSync(quiet.outputPath).length > 44);
  const silence = await imported(
    'audio',
    host.media.make('silence.wav', '-f', 'lavfi', '-i', 'anullsrc=d=1'),
  );
  // A second of pure silence has no loudness from which a gain could be reckoned, so the tool
  // refuses it by name.
  assert.equal((await transform(silence, 'audio.normalize')).error, 'AUDIO_NORMALIZE_NO_MEASURABLE_AUDIO');
});
