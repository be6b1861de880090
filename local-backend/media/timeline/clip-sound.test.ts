/*
 * Renders small timelines of generated 440 Hz tones with ffmpeg and measures how loud the result
 * is at chosen places. Each test gives its tracks to one helper, which makes the media, builds the
 * audio plan, runs it and hands back a function from a place in the file to the peak there. The
 * tests then compare peaks of the same file, or of two files that differ in one effect, so hardly
 * any of them depends on an absolute level.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { withFade, withQuieting } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { createTestMedia } from '../test-media.ts';
import { type SourceFiles, sourcesOf } from './export-sources.ts';
import { buildAudioPlan } from './render-plan.ts';
import { testTimeline } from './test-timeline.ts';

/** Tells how loud a part of the mixed sound gets, of a voice of one channel and music of two. */
async function mixed(t: TestContext, tracks: Parameters<typeof testTimeline>[0]) {
  const media = createTestMedia(t);
  const paths: Record<string, string> = {
    'asset:a-voice': media.make('voice.wav', '-f', 'lavfi', '-i', 'sine=440:d=1'),
    'asset:a-music': media.make(
      'music.wav',
      ...['-f', 'lavfi', '-i', 'sine=440:d=4', '-af', 'pan=stereo|c0=c0|c1=c0'],
    ),
  };
  const files = {
    repository: { getAsset: async (_: string, assetId: string) => ({ assetId, artifactPath: assetId }) },
    storage: { resolveAsset: (_: string, assetId: string) => paths[assetId] },
    mediaProbe: createMediaProbeService(),
  } as unknown as SourceFiles;
  const timeline = testTimeline(tracks);
  const outputPath = join(media.folder, 'mixed.wav');
  const places = { assetFolder: media.folder, temporaryAss: '', temporaryGraph: '', outputPath };
  const plan = buildAudioPlan(timeline, { ...places, ...(await sourcesOf(files, 'p', timeline, 'wav')) });
  execFileSync('ffmpeg', ['-v', 'error', ...plan.args]);
  const bytes = readFileSync(outputPath);
  return (part: number) => {
    // A part from 0 to 1 of the whole file becomes an even byte offset, since a 16-bit sample
    // takes two bytes and an odd start would read halves of two samples. The 4000 bytes after it
    // must exist, or the read throws.
    const middle = 2 * Math.floor((bytes.length * part) / 2);
    return Math.max(...Array.from({ length: 2000 }, (_, index) => bytes.readInt16LE(middle + 2 * index)));
  };
}

test('a voice of one channel stays as loud as it was beside music of two', async (t) => {
  const peakIn = await mixed(t, {
    a1: [{ mediaId: 'a-voice', startTime: 0, duration: 1 }],
    a2: [{ mediaId: 'a-music', startTime: 1, duration: 1 }],
  });
  // The timeline lasts 2 s, so 0.25 lies 0.5 s into the voice and 0.75 lies 0.5 s into the music.
  const [voice, music] = [peakIn(0.25), peakIn(0.75)];
  assert.ok(Math.abs(voice / music - 1) < 0.05, `${voice} beside ${music}`);
});

test('a sound that fades ends in silence', async (t) => {
  const peakIn = await mixed(t, {
    a1: [{ mediaId: 'a-music', startTime: 1, duration: 3, effects: withFade([], 'fade-out', 2) }],
  });
  // The clip runs from 1 s to 4 s and fades over its last 2 s. The three places are 1.6 s, before
  // the fade, 3 s, halfway through it, and 3.92 s, just before its end.
  const [whole, half, end] = [peakIn(0.4), peakIn(0.75), peakIn(0.98)];
  assert.ok(Math.abs(half / whole - 0.5) < 0.05 && end < 0.06 * whole, `${whole}, ${half}, ${end}`);
});

test('a reversed sound begins with its clip', async (t) => {
  const peakIn = await mixed(t, { a1: [{ mediaId: 'a-music', startTime: 2, duration: 2, reverse: true }] });
  // The clip starts at 2 s of 4, so 1.2 s has to be pure silence and 3 s has to sound.
  const [before, heard] = [peakIn(0.3), peakIn(0.75)];
  assert.ok(before === 0 && heard > 1000, `${before}, then ${heard}`);
});

test('music that makes room is quieter while somebody speaks, and then as loud as before', async (t) => {
  const loudness = async (effects: object[]) => {
    const peakIn = await mixed(t, {
      a1: [{ mediaId: 'a-voice', startTime: 0, duration: 1 }],
      a2: [{ mediaId: 'a-music', startTime: 0, duration: 4, effects }],
    });
    // At 0.8 s both tones sound, at 3.6 s the voice has long ended.
    return [peakIn(0.2), peakIn(0.9)];
  };
  const [together, alone] = await loudness([]);
  const [quieter, after] = await loudness(withQuieting([], true));
  // Both tones have the same pitch and start together, so their peaks add up, and what the music
  // lacks alone is the share of the voice.
  const voice = together! - alone!;
  assert.ok(quieter! - voice < 0.6 * alone!, `${quieter! - voice} in place of ${alone}`);
  assert.ok(Math.abs(after! / alone! - 1) < 0.1, `${after} in place of ${alone}`);
});
