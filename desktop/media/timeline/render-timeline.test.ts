/*
 * Renders small generated films through the whole timeline and measures what comes out. The first
 * test checks length, reported effects and loudness at chosen moments, each lying in a stretch
 * where only one source should be heard. The second makes renders fail at different stages and
 * looks at the failure codes and at what is left in the export folder.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { failureOf } from '../../../config/contracts/failure.ts';
import { renderTimeline } from './render-timeline.ts';
import { createTestRendering, loudnessAt } from './test-rendering.ts';

test('clips lie where they belong, however long their files are, and keep their loudness beside added sounds', async (t) => {
  const rendering = createTestRendering(t);
  const { media } = rendering;
  // Shorter than the 5 s that the first clip asks for, so the length of the result shows whether
  // the real picture was measured.
  const short = media.film('short.mp4', { seconds: 0.6 });
  const silent = media.film('silent.mp4', { seconds: 2, size: '101x200', silent: true });
  const music = media.make('music.wav', '-f', 'lavfi', '-i', 'sine=880:d=0.2');
  // The second clip takes 1.6 s of its source, which last 0.8 s at speed 2. It plays from 0.6, and
  // its crossfade into the third clip runs from 1.1 to 1.4.
  const { outputPath, probe, ignoredEffects } = await renderTimeline(rendering, {
    clips: [
      { videoUrl: short, duration: 5, title: 'one', effects: [{ type: 'posterize' }, { type: 'melt' }] },
      { videoUrl: silent, cropStart: 0.4, cropEnd: 2, transition: 'crossfade', speed: 2 },
      { videoUrl: short, duration: 0.6 },
    ],
    audioClips: [
      { audioUrl: silent, duration: 1 },
      { audioUrl: music, duration: 0.2, startTime: 0.9, volume: 0.5 },
    ],
  });
  // 0.6 and 0.8 and 0.6, less a transition of 0.3.
  const length = Number(probe.format?.duration);
  assert.ok(Math.abs(length - 1.7) < 0.1, `${length} s`);
  // Only melt is reported, so posterize was recognized.
  assert.deepEqual(ignoredEffects, [{ clip: 'one', effect: 'melt' }]);
  const alone = loudnessAt(short, 0.2);
  assert.ok(
    Math.abs(loudnessAt(outputPath, 0.2) - alone) < 0.5,
    'the sound of the film is as loud as before',
  );
  // At 1.45 the crossfade is over and the third clip is heard alone.
  assert.ok(Math.abs(loudnessAt(outputPath, 1.45) - alone) < 0.5);
  // 0.7 lies in the silent clip and before the music, which starts at 0.9.
  assert.ok(loudnessAt(outputPath, 0.7) < alone - 20, 'nothing is heard in the silent clip');
  // Half the amplitude is about 6 dB less, so the music is expected that far below the sound of
  // the short film.
  const music6dBDown = loudnessAt(outputPath, 0.95) - (alone - 6);
  assert.ok(Math.abs(music6dBDown) < 1, `but the music, at half its volume: ${music6dBDown} dB`);
});

test('a render that fails leaves nothing behind', async (t) => {
  const { media, ...rendering } = createTestRendering(t);
  const clip = { videoUrl: media.film('a.mp4', { seconds: 0.1 }), duration: 0.1 };
  // What is given comes last in the object and can therefore replace the valid clips.
  const failing = (given: object) =>
    renderTimeline(rendering, { clips: [clip], ...given }).then(
      () => assert.fail('it was rendered'),
      (error) => failureOf(error).code,
    );
  // Overlays are counted after the main track is rendered, so a work folder did exist and the
  // empty export folder proves that it was removed.
  assert.equal(await failing({ overlays: Array(21).fill(clip) }), 'timeline_overlays_limit');
  assert.deepEqual(readdirSync(rendering.exportFolder), []);
  // The first clip is valid, which shows that a later one is checked as well.
  assert.equal(await failing({ clips: [clip, { ...clip, duration: 3601 }] }), 'timeline_clip_length_invalid');
  assert.equal(await failing({ clips: [{ ...clip, videoUrl: 'a.mp4' }] }), 'local_media_file_invalid');
});
