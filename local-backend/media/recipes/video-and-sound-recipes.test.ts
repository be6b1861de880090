/*
 * Runs the recipes for video and sound on small files that ffmpeg generates, and judges them by
 * what can be read from the results. Except for the one that feeds made-up reports to
 * `gainFromMeasurement`, the tests create their media in a folder from `createTestMedia`, hand a
 * file and settings to the runner, and open the `output` of the returned plans. Probing tells
 * size, length and codecs, while decoded pixels and samples show whether the content is right.
 * Refusals are checked by their message, as that is what tells one failure from another.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { createTestMedia } from '../test-media.ts';
import { gainFromMeasurement } from './audio-loudness.ts';
import { framesOf, mediaProbe, pixelsOf, recipeRunner, samplesOf } from './test-recipe.ts';

/**
 * The fixed seed gives the same noise in every run, so limits on loudness and power can be tight.
 */
const noise = (seconds: number, volume: string) => [
  '-f',
  'lavfi',
  '-i',
  `anoisesrc=d=${seconds}:c=pink:seed=1,volume=${volume}`,
];

// H.264 in yuv420p needs even sides: 161x91 comes out as 162x92 where no size is asked for. With a
// long edge of 64 the other side would be 36.2 and becomes the even 36.
test('a video comes out in its new size, with its sound; odd sides and the sound of cameras are no obstacle', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  const film = media.film('film.mp4');
  const camera = media.make(
    'camera.mov',
    ...['-f', 'lavfi', '-i', 'testsrc=s=161x91:d=0.4:r=10', '-f', 'lavfi', '-i', 'sine=440:d=0.4'],
    ...['-c:v', 'mjpeg', '-c:a', 'pcm_s16le'],
  );
  // The picture is copied and just the sound is changed to AC-3, so this case differs from `film`
  // in its sound and container.
  const cinema = media.make('cinema.mkv', '-i', film, '-c:v', 'copy', '-c:a', 'ac3');
  const cases: [id: string, file: string, settings: object, size: [number, number]][] = [
    ['video.resize', cinema, { longEdge: 64 }, [64, 36]],
    ['video.resize', film, { longEdge: 640 }, [640, 360]],
    ['video.resize', camera, { longEdge: 64 }, [64, 36]],
    ['video.color-adjust', camera, {}, [162, 92]],
    ['video.color-adjust', camera, { colorStyle: 'cool', lutIntensity: 50 }, [162, 92]],
    ['video.watermark', camera, { watermarkText: '水印' }, [162, 92]],
  ];
  for (const [id, file, settings, size] of cases) {
    const [plan] = await run(id, file, settings);
    const { width, height, duration, raw } = await mediaProbe.probe(plan!.output);
    const source = await mediaProbe.probe(file);
    assert.deepEqual([width, height], size, id);
    assert.ok(Math.abs(duration - source.duration) < 0.1, `${id}: ${duration}`);
    // Neither PCM nor AC-3 may remain. The whole report is searched as text, so the position of
    // the sound stream doesn't matter.
    assert.match(JSON.stringify(raw), /"codec_name":"(?:aac|mp3)"/, id);
  }
});

// Four frames at 10 a second are filled up to 24 a second. Interpolation alone tends to end early,
// which 0.4 seconds would show at once; hence the narrow limit of 0.05.
test('a smoother video is as long as its source', async (t) => {
  const media = createTestMedia(t);
  const film = media.make('short.mp4', '-f', 'lavfi', '-i', 'testsrc2=s=64x36:d=0.4:r=10');
  const [plan] = await recipeRunner(media)('video.enhance', film, { resolution: '1080p', fps: 24 });
  const { width, height, duration } = await mediaProbe.probe(plan!.output);
  assert.deepEqual([width, height], [1920, 1080]);
  assert.ok(Math.abs(duration - 0.4) < 0.05, `${duration}`);
  // Written in small letters on purpose: the setting is put into capitals before it is compared.
  await assert.rejects(recipeRunner(media)('video.enhance', film, { resolution: '4k' }), /LIMIT:4K/);
});

test('the last frame is the last one that can be decoded', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  // The sound goes on for a while after the last picture.
  const filmOf = (seconds: number, container = 'mp4') =>
    media.filmOfColors(`${seconds}.${container}`, ['red', 'lime'], seconds);
  const film = filmOf(1.4);
  // Comparing two channels of one pixel is enough to tell the colours apart, whatever the encoder
  // did to their exact values.
  const taken = async (settings: object, file = film) => {
    const [plan] = await run('video.frame', file, settings);
    const [red, green] = pixelsOf(plan!.output).at(9, 9);
    return red! > green! ? 'red' : 'green';
  };
  assert.deepEqual(
    [await taken({ position: 'last' }), await taken({ position: 'first' }), await taken({ frameTime: 0.7 })],
    ['green', 'red', 'green'],
  );
  // No frame begins at 1.2 any more, so the first attempt leaves no file and the recipe goes on
  // with earlier times, counted back from the end of the picture.
  assert.equal(await taken({ frameTime: 1.2 }), 'green', 'what stands on the screen while the sound goes on');
  // 9 seconds lie beyond the film itself. There are no earlier times to try then, and the first
  // error comes through unchanged.
  await assert.rejects(taken({ frameTime: 9 }), /MEDIA_TRANSFORM_OUTPUT_MISSING/);
  const tagged = filmOf(4.5, 'mkv');
  for (const long of [filmOf(4.5), tagged]) {
    assert.deepEqual(
      [await taken({ position: 'last' }, long), await taken({ frameTime: 4.2 }, long)],
      ['green', 'green'],
    );
  }
  // What was written into a pipe doesn't tell where its picture ends.
  const piped = join(media.folder, 'piped.mkv');
  // Writing to standard output keeps the muxer from going back to fill in lengths at the end. The
  // streams themselves are copied and stay the same.
  const copy = ['-v', 'error', '-i', tagged, '-c', 'copy', '-f', 'matroska', '-'];
  writeFileSync(piped, execFileSync('ffmpeg', copy));
  // For a picture longer than 2 seconds the search never goes back to time 0. It gives up with an
  // error where it would otherwise have returned a red frame.
  await assert.rejects(
    taken({ frameTime: 4.2 }, piped),
    /MEDIA_TRANSFORM_FRAME_UNDECODABLE/,
    'the first picture is not the one in sight',
  );
});

test('a region is filled from around it, only while it should be', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  // The white square covers 40 to 60 and the region 30 to 70, so the pixels around the region are
  // all black and filling it in must turn the centre black.
  const box = 'color=black:s=100x100:d=1:r=10,drawbox=x=40:y=40:w=20:h=20:color=white:t=fill';
  const film = media.make('box.mp4', '-f', 'lavfi', '-i', box);
  const region = { eraseRegionX: 30, eraseRegionY: 30, eraseRegionWidth: 40, eraseRegionHeight: 40 };
  const time = { eraseStartTime: 0.5, eraseEndTime: 1 };
  const [plan] = await run('video.erase-subtitle', film, { eraseMode: 'region', ...region, ...time });
  const brightness = async (at: number) => pixelsOf(plan!.output, at).at(50, 50)[0]!;
  // Before 0.5 the square has to be untouched, after it gone. This catches a filter that ignores
  // its times as well as one that does nothing.
  assert.ok((await brightness(0.2)) > 200);
  assert.ok((await brightness(0.7)) < 40);
  // Without a mode the recipe looks for a subtitle track, which this film doesn't have.
  await assert.rejects(run('video.erase-subtitle', film), /视频没有独立字幕轨/);
  // A region that is not given must be refused here; the default area of the region mode is no
  // substitute.
  await assert.rejects(run('video.erase-subtitle', film, { eraseMode: 'inpaint' }), /:eraseRegionX;/);
});

test('the subtitle track of a camera’s film is removed, whatever its sound', async (t) => {
  const media = createTestMedia(t);
  const lines = join(media.folder, 'lines.srt');
  writeFileSync(lines, '1\n00:00:00,000 --> 00:00:00,300\nHello\n');
  const inputs = ['-f', 'lavfi', '-i', 'testsrc=s=64x36:d=0.4:r=10', '-f', 'lavfi', '-i', 'sine=440:d=0.4'];
  const codecs = ['-c:v', 'libx264', '-c:a', 'pcm_s16le'];
  // Each container takes its own kind of subtitle codec, so the same lines are stored as mov_text
  // in one and as SubRip in the other.
  for (const [name, subtitles] of [
    ['camera.mov', 'mov_text'],
    ['camera.mkv', 'srt'],
  ] as const) {
    const film = media.make(name, ...inputs, '-i', lines, ...codecs, '-c:s', subtitles);
    const [plan] = await recipeRunner(media)('video.erase-subtitle', film);
    const { raw } = await mediaProbe.probe(plan!.output);
    const kinds = listOf(raw.streams).map((stream) => objectOf(stream).codec_type);
    assert.deepEqual(kinds, ['video', 'audio'], name);
    // Equal frames show that the picture was copied. Encoding it again would change pixels even at
    // high quality.
    assert.deepEqual(framesOf(plan!.output), framesOf(film), 'the picture is the same');
  }
});

test('a film is parted into its sound and a silent film', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  // The order of the plans is part of the result: the sound comes first, the silent film second.
  const [sound, silent] = await run('video.audio-separate', media.film('film.mp4'));
  assert.equal((await mediaProbe.probe(sound!.output)).mediaType, 'audio');
  assert.doesNotMatch(JSON.stringify((await mediaProbe.probe(silent!.output)).raw), /"codec_type":"audio"/);
  // The pattern is anchored at both ends, so the message must be this code and nothing around it.
  await assert.rejects(
    run('video.audio-separate', media.film('silent.mp4', { silent: true })),
    /^Error: MEDIA_TRANSFORM_NO_AUDIO_STREAM$/,
  );
});

test('a quiet recording is lifted to the usual loudness, a very quiet one no further than is good', async (t) => {
  const media = createTestMedia(t);
  const run = recipeRunner(media);
  // The second run serves as a meter: what it measures as its input is the loudness that the first
  // run produced.
  const measured = async (file: string) => {
    const [plan] = await run('audio.normalize', file);
    const [again] = await run('audio.normalize', plan!.output);
    const loudness = (of: typeof plan) => of!.provenance!.loudness as { inputLufs: number; gainDb: number };
    return {
      before: loudness(plan).inputLufs,
      gain: loudness(plan).gainDb,
      after: loudness(again).inputLufs,
    };
  };
  const quiet = await measured(media.make('quiet.wav', ...noise(2, '-16dB')));
  // The aim is -18 LUFS, and the source must be well below it, or the test would prove little.
  assert.ok(quiet.before < -25 && Math.abs(quiet.after + 18) < 0.5, JSON.stringify(quiet));
  const faint = await measured(media.make('faint.wav', ...noise(2, '-40dB')));
  // At this level more than 18 dB would be needed. The gain stops at exactly 18, and the result is
  // louder by that much, still short of the aim.
  assert.ok(faint.gain === 18 && Math.abs(faint.after - faint.before - 18) < 0.5, JSON.stringify(faint));
  const silence = media.make('silence.wav', '-f', 'lavfi', '-i', 'anullsrc=d=1');
  await assert.rejects(run('audio.normalize', silence), /^Error: AUDIO_NORMALIZE_NO_MEASURABLE_AUDIO$/);
});

test('the gain keeps below the ceiling', () => {
  // Two blocks, as other JSON may stand before the measurement: the values of the last one must
  // count.
  const report = (lufs: number, peak: number) =>
    `{ "input_i" : "-1", "input_tp" : "0" } {\n"input_i" : "${lufs}", "input_tp" : "${peak}" }`;
  // The aim is -18, so -30 needs 12. At -40 it would be 22, but a peak of -10 may rise by just
  // 8.95, to -1.05. At -50 the 32 needed are cut to 18, or to `most` if given. Lowering a loud
  // recording by 8 doesn't count as limited.
  const cases: [lufs: number, peak: number, most: number | undefined, gain: number, limited: boolean][] = [
    [-30, -20, undefined, 12, false],
    [-40, -10, undefined, 8.95, true],
    [-50, -40, undefined, 18, true],
    [-50, -40, 30, 30, true],
    [-10, -0.5, undefined, -8, false],
  ];
  for (const [lufs, peak, most, gain, limited] of cases) {
    const { gainDb, gainLimited } = gainFromMeasurement(report(lufs, peak), most);
    // Rounding removes the remains of floating-point arithmetic before the strict comparison.
    assert.deepEqual([Number(gainDb.toFixed(6)), gainLimited], [gain, limited]);
  }
});

test('less noise, and not a sample more or less', async (t) => {
  const media = createTestMedia(t);
  const noisy = media.make('noisy.wav', ...noise(1.5, '-30dB'), '-ar', '22050');
  const [plan] = await recipeRunner(media)('audio.denoise', noisy);
  const [before, after] = [samplesOf(noisy), samplesOf(plan!.output)];
  // The sum of squares is comparable because both recordings have the same number of samples. It
  // is added up as an ordinary number, so it doesn't overflow the 16 bits of a sample.
  const power = (samples: Int16Array) => samples.reduce((sum, sample) => sum + sample * sample, 0);
  assert.equal(after.length, before.length);
  assert.ok(power(after) < power(before) * 0.8);
});

test('a voice is changed in speed and pitch', async (t) => {
  const media = createTestMedia(t);
  const tone = media.make('tone.wav', '-f', 'lavfi', '-i', 'sine=220:d=2', '-ar', '16000');
  const [plan] = await recipeRunner(media)('audio.voice-adjust', tone, { speed: 2, pitch: 12 });
  const samples = samplesOf(plan!.output);
  // Two seconds at double speed leave one, which is 16,000 samples.
  assert.ok(Math.abs(samples.length / 16_000 - 1) < 0.1, `${samples.length}`);
  // Half a second from the middle, away from the start and end, where the filters may not have
  // settled.
  const middle = samples.subarray(4000, 12_000);
  const crossings = middle.filter((sample, index) => index > 0 && sample >= 0 && middle[index - 1]! < 0);
  // One rise through zero is one period, so half a second of 440 Hz has 220 of them. Twelve
  // semitones are an octave, from 220 to 440.
  assert.ok(Math.abs(crossings.length * 2 - 440) < 20, `${crossings.length * 2} Hz`);
});
