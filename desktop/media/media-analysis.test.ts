/*
 * Checks the media analysis from two sides. Silence reports are read from made-up text, without
 * starting ffmpeg; frames, waveforms, silences and probes run on small files that are made on the
 * spot. Both tests with real files get their maker of media and their analysis from
 * createTestRendering.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { listOf, objectOf } from '../../config/contracts/json-values.ts';
import { readSilences } from './media-analysis.ts';
import { createTestRendering } from './timeline/test-rendering.ts';

test('what ffmpeg reports as silence is told in seconds of the file', () => {
  const report = (start: string, end: string) =>
    `[silencedetect] silence_start: ${start}\r\nsize=N/A\n[silencedetect] silence_end: ${end} | silence_duration: 1\n`;
  // The piece begins at 10 in the file and the padding is 0.25, so 10 + 1 + 0.25 gives 11.25 and
  // 10 + 2.5 - 0.25 gives 12.25.
  assert.deepEqual(readSilences(report('1', '2.5'), 10, 0.25), [
    { fromSec: 11.25, toSec: 12.25, durationSec: 1 },
  ]);
  assert.deepEqual(readSilences(report('1', '1.5'), 0, 0.25), [], 'nothing is left of a short one');
  assert.equal(readSilences(report('4.5e-05', '9'), 0, 0.1)[0]!.toSec, 8.9);
  assert.ok(readSilences(report('4.5e-05', '9'), 0, 0.1)[0]!.fromSec < 0.11);
  assert.deepEqual(readSilences(report('-0.01', '2'), 0, 0.1), []);
});

test('pictures that are taken at the same moment are all there', async (t) => {
  const { media, analysis } = createTestRendering(t);
  const film = media.film('a.mp4', { seconds: 1 });
  // All four start before the first is done, so they ask for their output names at nearly the same
  // time.
  const frames = await Promise.all(
    [0, 0.3, 0.6, 0.9].map((atSec) => analysis.captureMediaFrame({ input: pathToFileURL(film).href, atSec })),
  );
  // Compares contents, not names: had one capture overwritten another, fewer than four different
  // pictures would be left.
  assert.equal(new Set(frames.map(({ outputPath }) => readFileSync(outputPath, 'hex'))).size, 4);
  await assert.rejects(analysis.captureMediaFrame({ input: film, atSec: 5 }), /合成帧|decode|Output|frame/);

  const sounds = ['sine=d=1', 'anullsrc=d=1'].map((source, index) =>
    media.make(`${index}.wav`, '-f', 'lavfi', '-i', source),
  );
  // The width 160.4 is rounded to 160; the height isn't given, so its usual 160 applies.
  const drawn = await Promise.all(sounds.map((input) => analysis.renderWaveform({ input, width: 160.4 })));
  assert.deepEqual(
    drawn.map(({ width, height }) => [width, height]),
    [
      [160, 160],
      [160, 160],
    ],
  );
  assert.notEqual(drawn[0]!.dataUrl, drawn[1]!.dataUrl);

  // The sound is mute from 1 to 2. Read from 0.5 on, ffmpeg reports about 0.5 to 1.5; adding the
  // 0.5 again and taking off the usual padding of 0.1 gives 1.1 to 1.9.
  const { ranges } = await analysis.analyzeSilences({
    videoUrl: media.make(
      'gap.wav',
      '-f',
      'lavfi',
      '-i',
      'sine=d=3',
      '-af',
      "volume=0:enable='between(t,1,2)'",
    ),
    cropStart: 0.5,
  });
  assert.deepEqual(
    ranges.map(({ fromSec, toSec }) => [fromSec.toFixed(1), toSec.toFixed(1)]),
    [['1.1', '1.9']],
  );
  const other = join(media.folder, 'list.m3u8');
  await assert.rejects(analysis.probeMedia(other), { code: 'local_media_file_invalid' });
});

test('a file is read itself, also where ffmpeg would take its path for a series', async (t) => {
  const { media, analysis } = createTestRendering(t);
  const red = media.picture('red.png', 'color=red:s=96x54');
  const film = media.film('film.mp4', { size: '96x54', silent: true });
  // This is the one that ffmpeg finds first for the name of the next one.
  media.picture('shot 500.png', 'color=blue:s=96x54');
  // Leaves out the paths, which differ between a copy and its original; stream and picture must be
  // equal.
  const shown = async (input: string) => {
    const probed = await analysis.probeMedia(input);
    const { outputPath } = await analysis.captureMediaFrame({ input });
    return {
      stream: objectOf(listOf(objectOf(probed).streams)[0]),
      picture: readFileSync(outputPath, 'hex'),
    };
  };
  const names: [name: string, original: string][] = [
    ['shot 50%d.png', red],
    ['shot %03d.webp', red],
    ['100%done/red.png', red],
    ['cut %[a].png', red],
    ['take %d.mp4', film],
  ];
  for (const [name, original] of names) {
    const path = join(media.folder, name);
    mkdirSync(dirname(path), { recursive: true });
    copyFileSync(original, path);
    assert.deepEqual(await shown(path), await shown(original), name);
  }
});
