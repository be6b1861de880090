/*
 * Checks what replaceRange leaves in the samples of a short recording. Each recording is filled
 * with one value, so a changed sample stands out and loudness is easy to reckon. At 1000 frames a
 * second the 8 ms fade is 8 frames long.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { replaceRange } from './replace-range.ts';

const RATE = 1000;
const recording = (value = 16_000, channels = 1) => ({
  samples: new Int16Array(1000 * channels).fill(value),
  channels,
  sampleRate: RATE,
});
const speech = (frames: number, value = 0.5) => [new Float32Array(frames).fill(value)];

test('new words go into their stretch, and nothing else changes', () => {
  const stereo = recording(16_000, 2);
  replaceRange(stereo, { start: 400, end: 600 }, speech(200, -0.4));
  // Frames 400 to 599 of two channels are samples 800 to 1199.
  assert.ok(stereo.samples.every((sample, at) => (at >= 800 && at < 1200 ? true : sample === 16_000)));
  // The first frame of the stretch has weight 0, so the old sound is still whole there.
  assert.deepEqual([...stereo.samples.subarray(800, 802)], [16_000, 16_000]);
  assert.equal(stereo.samples[1000], Math.round(-0.4 * 32_767));
  assert.equal(stereo.samples[1001], stereo.samples[1000]);
});

test('longer speech is said faster, after shorter speech there is silence', () => {
  const rising = [Float32Array.from({ length: 400 }, (_, at) => at / 1000)];
  const fast = recording(32_000);
  replaceRange(fast, { start: 0, end: 200 }, rising);
  // 400 samples in 200 frames are read two at a time: frame 100 takes sample 200, which is 0.2.
  assert.equal(fast.samples[100], Math.round(0.2 * 32_767));
  const short = recording();
  replaceRange(short, { start: 0, end: 200 }, speech(100, 0.3));
  assert.deepEqual([short.samples[99], short.samples[100], short.samples[190]], [9830, 0, 0]);
});

test('new words are as loud as the old ones, unless those were louder', () => {
  const cases: [old: number, spoken: number, heard: number][] = [
    [3277, 0.5, 3277],
    [30_000, 0.5, 16_384],
    [0, 0.5, 16_384],
  ];
  // 3277 is about a tenth of full scale, so speech at 0.5 is multiplied by 0.2. Old silence gives
  // no measure, and the speech keeps its own level.
  for (const [old, spoken, heard] of cases) {
    const { samples, ...more } = recording(old);
    replaceRange({ samples, ...more }, { start: 100, end: 300 }, speech(200, spoken));
    assert.ok(Math.abs(samples[200]! - heard) < 3, `${old}: ${samples[200]} instead of ${heard}`);
  }
});
