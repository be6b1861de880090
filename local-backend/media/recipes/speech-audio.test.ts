/*
 * Sends one film, whose sound starts a second after its picture, along three ways: speech for
 * recognisers, the separated sound, and the export of a timeline. In each resulting file the tone
 * must begin at about 1 s.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { buildAudioPlan } from '../timeline/render-plan.ts';
import { testTimeline } from '../timeline/test-timeline.ts';
import { speechAudioArgs } from './speech-audio.ts';
import { recipeRunner, samplesOf } from './test-recipe.ts';

test('a sound that begins later than its film is heard at the same time wherever it goes', async (t) => {
  const media = createTestMedia(t);
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=64x36:d=2:r=10'];
  // `-itsoffset` applies to the input after it, so the sine alone is delayed.
  const sound = ['-itsoffset', '1', '-f', 'lavfi', '-i', 'sine=440:d=1:r=48000'];
  const film = media.make('late.mp4', ...picture, ...sound, '-map', '0:v', '-map', '1:a');
  const speech = join(media.folder, 'speech.wav');
  execFileSync('ffmpeg', speechAudioArgs(film, speech));
  const [separated] = await recipeRunner(media)('video.audio-separate', film);
  const timeline = testTimeline({ v1: [{ mediaId: 'v', startTime: 0, duration: 2 }] });
  const exported = join(media.folder, 'timeline.wav');
  const { args } = buildAudioPlan(timeline, {
    assetPaths: new Map([['asset:v', film]]),
    assetFolder: media.folder,
    audioStreams: new Map([['asset:v', 1]]),
    colors: new Map(),
    temporaryAss: '',
    temporaryGraph: '',
    outputPath: exported,
  });
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  const rates = { [speech]: 16_000, [separated!.output]: 48_000, [exported]: 48_000 };
  for (const [file, rate] of Object.entries(rates)) {
    // The first sample louder than 1000, divided by the rate, gives seconds: number 16,000 at 16
    // kHz is 1 s. In a silent file `findIndex` gives -1, which fails below as well.
    const begins = samplesOf(file).findIndex((sample) => Math.abs(sample) > 1000) / rate;
    assert.ok(Math.abs(begins - 1) < 0.06, `${file}: ${begins} s`);
  }
});
