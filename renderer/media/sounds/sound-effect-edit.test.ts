/*
 * Checks how an edit is kept within its limits and what is then heard of it. The rendering test
 * reads the samples back out of the WAV, so cut, gain, fade and clipping are checked together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changedSoundEffectEdit, movedEdge, renderSoundEffectEdit } from './sound-effect-edit.ts';

const request = { description: '', seconds: 1, mode: 'local', loop: false, influence: 0 } as const;
const whole = { start: 0, end: 10, gain: 0, fadeIn: 3, fadeOut: 0 };

test('fades fit into what is left of a sound, and its edges never pass each other', () => {
  // A fade takes at most half the stretch and at most three seconds: half of 8 would be 4, so 3
  // stays.
  for (const [end, fadeIn] of [
    [8, 3],
    [4, 2],
    [1, 0.5],
  ] as const) {
    assert.equal(changedSoundEffectEdit(whole, { end }).fadeIn, fadeIn);
  }
  assert.deepEqual(movedEdge({ start: 2, end: 4 }, 'start', 9, 10), { start: 3.95 });
  assert.deepEqual(movedEdge({ start: 2, end: 4 }, 'end', 99, 10), { end: 10 });
});

test('what is heard of a sound is cut, as loud as asked, and never beyond full scale', async () => {
  const channels = [new Float32Array(100).fill(0.5), new Float32Array(100).fill(-0.25)];
  const sample = { id: 's', request, sampleRate: 100, channels };
  // This gain is a factor of three: 0.5 would become 1.5 and is held at 1, while -0.25 becomes
  // -0.75.
  const edit = { start: 0.2, end: 0.6, gain: 20 * Math.log10(3), fadeIn: 0.1, fadeOut: 0 };
  const { blob, seconds } = renderSoundEffectEdit(sample, edit);
  // Skips the 44 bytes of the WAV header.
  const samples = new Int16Array(await blob.slice(44).arrayBuffer());
  assert.deepEqual([seconds, samples.length], [0.4, 80]);
  const at = (frame: number) => [...samples.subarray(frame * 2, frame * 2 + 2)].map((each) => each / 32_767);
  assert.deepEqual(at(0), [0, 0]);
  assert.deepEqual(
    at(39).map((each) => Number(each.toFixed(3))),
    [1, -0.75],
  );
  // An end before the start still leaves one frame, 0.01 seconds at this rate.
  assert.equal(renderSoundEffectEdit(sample, { ...edit, end: 0 }).seconds, 0.01);
});
