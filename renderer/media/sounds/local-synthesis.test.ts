/*
 * Checks local synthesis by ear, so to speak: the samples are reduced to a peak for every 20 ms,
 * and the blows among these peaks are counted. Fixed seeds keep the results the same from run to
 * run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DRAWING_SOUND_RATE } from '../../../config/contracts/drawing/drawingSound.ts';
import { synthesizeLocalSoundEffect } from './local-synthesis.ts';

/** How loud each 20 ms are. */
function loudness(sound: Float32Array): number[] {
  const step = DRAWING_SOUND_RATE / 50;
  return Array.from({ length: sound.length / step }, (_, index) =>
    Math.max(...sound.subarray(index * step, (index + 1) * step).map(Math.abs)),
  );
}

/** A blow begins loud and dies away before the next. */
function blows(levels: readonly number[]): number {
  // Two thresholds keep a wavering blow from counting twice: after rising above 40% of the loudest
  // it must fall below 10% before another counts.
  const loudest = Math.max(...levels);
  let count = 0;
  let isDown = true;
  for (const level of levels) {
    if (isDown && level > loudest * 0.4) count += 1;
    if (level > loudest * 0.4) isDown = false;
    else if (level < loudest * 0.1) isDown = true;
  }
  return count;
}

test('rain falls for one half, then a door is shut three times', () => {
  const sound = synthesizeLocalSoundEffect('雨声，然后关门三下', 6, 7);
  const levels = loudness(sound);
  // Six seconds give 300 levels, 150 for each half. The slice leaves out the fades at both ends of
  // the rain.
  const rain = levels.slice(10, 140);
  assert.ok(Math.min(...rain) > 0.05, 'it never stops');
  assert.equal(blows(levels.slice(150)), 3);
  assert.deepEqual(synthesizeLocalSoundEffect('雨声，然后关门三下', 6, 7), sound);
});

test('as many blows are heard as are asked for', () => {
  // Steps without a number make four. Nine is beyond the counts that are understood, so the door
  // is heard once.
  const asked = { 脚步: 4, '关门 2 下': 2, 'door 9 times': 1, 雷声: 1 };
  for (const [description, count] of Object.entries(asked)) {
    assert.equal(blows(loudness(synthesizeLocalSoundEffect(description, 4, 3))), count, description);
  }
  assert.throws(() => synthesizeLocalSoundEffect('敲门', 4, 3), /本机合成支持/);
});
