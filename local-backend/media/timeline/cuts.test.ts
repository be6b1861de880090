/*
 * Renders timelines with ffmpeg and shrinks every frame of the result to a single grey byte, so
 * that a brightness tells which moment of which source is on screen. The sources are made for
 * this: a film that brightens from frame to frame, a white one, and stills in four greys. Frame
 * counts show whether the length is right, dark frames show a gap between clips, and jumps show
 * where a cut falls.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { buildPlan } from './render-plan.ts';
import { testTimeline } from './test-timeline.ts';

const RATES = [23.976, 24, 25, 29.97, 30, 50, 60];
/** In seconds, back to back: hardly a cut falls on a frame. */
const LENGTHS = [0.7, 0.333, 0.0417, 0.6875, 0.1001, 0.777, 0.05, 0.9];
const SOURCE_RATE = 50;
/** The source gets brighter from frame to frame. */
const brightnessAt = (seconds: number) => 40 + 4 * seconds * SOURCE_RATE;

test('no cut shows what is below, and every clip has its first and its last frame', (t) => {
  const media = createTestMedia(t);
  // The 50 frames run from 40 to 236, so none is as dark as the black below the clips and none is
  // clipped at 255.
  const brighter = `color=black:s=32x18:r=${SOURCE_RATE}:d=1,format=gray,geq=lum='40+4*N'`;
  // FFV1 is lossless, so the film keeps the exact brightness of each frame.
  const film = media.make('film.mkv', '-f', 'lavfi', '-i', brighter, '-c:v', 'ffv1');
  const outputPath = join(media.folder, 'cut.mp4');
  const files = { assetPaths: new Map([['asset:v', film]]), assetFolder: media.folder, outputPath };
  const none = { audioStreams: new Map(), colors: new Map(), temporaryAss: '', temporaryGraph: '' };
  const noFonts = { nativeCaptionFontDirectory: () => '', resolveCaptionFont: () => ({}) as never };

  // Checks what has to hold at every rate, with and without transitions, and returns the frames
  // for closer looks.
  function framesOf(fps: number, transition?: string) {
    let startTime = 0;
    const v1 = LENGTHS.map((duration, index) => {
      // Clips 1, 4 and 7 of the eight get the transition, so that joins with and without one stand
      // side by side.
      const clip = {
        id: `${index}`,
        mediaId: 'v',
        startTime,
        duration,
        ...(index % 3 === 1 && { transition }),
      };
      // After the last clip this is the length of the timeline, 3.5893 s, from which the number of
      // frames is worked out: 86 at 24 frames a second, 215 at 60.
      startTime += duration;
      return clip;
    });
    const size = { fps, width: 32, height: 18 };
    execFileSync('ffmpeg', [
      ...['-v', 'error'],
      ...buildPlan(testTimeline({ v1 }), { ...files, ...none }, size, noFonts).args,
    ]);
    // Scaled to one pixel and written raw in grey, each frame is one byte, so the length of the
    // output is the number of frames.
    const brightness = ['-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'];
    const frames = [...execFileSync('ffmpeg', ['-v', 'error', '-i', outputPath, ...brightness])];
    const told = `${fps} frames a second, ${transition ?? 'cuts'}: ${frames}`;
    assert.equal(frames.length, Math.round(startTime * fps), told);
    // The darkest source frame is 40, so anything near black would be a place that no clip covers.
    assert.ok(Math.min(...frames) > 30, told);
    return { clips: v1, frames, told };
  }

  for (const fps of RATES) {
    const { clips, frames, told } = framesOf(fps);
    // Allows for the source frames that pass during one output frame, one more for rounding, and 6
    // for the encoding. At 24 frames a second that is 4 * (2.08 + 1) + 6, about 18.
    const isNear = (place: number, seconds: number) =>
      Math.abs(frames[place]! - brightnessAt(seconds)) < 4 * (SOURCE_RATE / fps + 1) + 6;
    for (const { id, startTime, duration } of clips) {
      // A cut belongs to the nearest frame. At 24 frames a second clip 1 runs from 0.7 s to 1.033
      // s, which is 16.8 to 24.8, so it owns the frames 17 to 24, and the frame at its end is the
      // next clip's first.
      const [first, end] = [startTime, startTime + duration].map((time) => Math.round(time * fps));
      assert.ok(isNear(first!, 0), `first frame of ${id} at ${told}`);
      assert.ok(isNear(end! - 1, duration - 1 / fps), `last frame of ${id} at ${told}`);
    }
  }
  // A crossfade blends two brightnesses, so here only the number of frames and the absence of dark
  // ones can be checked.
  for (const fps of [24, 29.97]) framesOf(fps, 'crossfade');
});

test('a film of a single frame is seen, however short that frame is', (t) => {
  const media = createTestMedia(t);
  const plain = media.picture('plain.mp4', 'color=white:s=32x18:r=60');
  // Copies the stream as it is and only adds a place to the tags, which the export must not carry
  // on.
  const film = media.make('one.mp4', '-i', plain, '-c', 'copy', '-metadata', 'location=+52.5200+013.4050/');
  const outputPath = join(media.folder, 'cut.mp4');
  const files = { assetPaths: new Map([['asset:v', film]]), assetFolder: media.folder, outputPath };
  const none = { audioStreams: new Map(), colors: new Map(), temporaryAss: '', temporaryGraph: '' };
  const noFonts = { nativeCaptionFontDirectory: () => '', resolveCaptionFont: () => ({}) as never };
  const timeline = testTimeline({ v1: [{ id: 'one', mediaId: 'v', startTime: 0, duration: 0.5 }] });
  const { args } = buildPlan(timeline, { ...files, ...none }, { fps: 24, width: 32, height: 18 }, noFonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  const brightness = ['-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'];
  const frames = [...execFileSync('ffmpeg', ['-v', 'error', '-i', outputPath, ...brightness])];
  // Half a second at 24 frames is 12 frames. Each must be nearly white, so the one frame of the
  // source has to be held for the whole clip.
  assert.ok(frames.length === 12 && Math.min(...frames) > 230, `${frames}`);
  const tags = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format_tags', outputPath]);
  assert.ok(!tags.includes('+52.52'), 'whoever sees it isn’t told where it was taken');
});

test('beside a transition every other cut stays on its frame, whatever the pace of its sources', (t) => {
  const media = createTestMedia(t);
  const outputPath = join(media.folder, 'cut.mp4');
  // The greys are 16, 80, 144 and 208. Each step is 64, so a hard cut clearly exceeds the 30 asked
  // for below.
  const assetPaths = new Map(
    ['10', '50', '90', 'd0'].map((grey, index) => [
      `asset:i${index}`,
      media.picture(`${index}.png`, `color=0x${grey.repeat(3)}:s=32x18`),
    ]),
  );
  const files = { assetPaths, assetFolder: media.folder, outputPath };
  const none = { audioStreams: new Map(), colors: new Map(), temporaryAss: '', temporaryGraph: '' };
  const noFonts = { nativeCaptionFontDirectory: () => '', resolveCaptionFont: () => ({}) as never };
  // Each still lasts 12 frames, which puts the joins at the frames 12, 24 and 36.
  const v1 = [0, 0.5, 1, 1.5].map((startTime, index) => ({
    id: `${index}`,
    mediaId: `i${index}`,
    startTime,
    duration: 0.5,
    ...(index === 2 && { transition: 'crossfade' }),
  }));
  const size = { fps: 24, width: 32, height: 18 };
  const { args } = buildPlan(testTimeline({ v1 }), { ...files, ...none }, size, noFonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  const brightness = ['-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'];
  const frames = [...execFileSync('ffmpeg', ['-v', 'error', '-i', outputPath, ...brightness])];
  const isCut = (place: number) => frames[place]! - frames[place - 1]! > 30;
  // The crossfade of clip 2 belongs to its end, so the cut into that clip at frame 24 has to stay
  // hard. Nothing is asked of frame 36, where it blends into clip 3.
  assert.deepEqual([isCut(12), isCut(24)], [true, true], `${frames}`);
});
