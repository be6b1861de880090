/*
 * Checks the length, start and mixing of the cue track, then the exact bytes of WAV files.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type DrawingCue,
  defaultDrawingScene,
  drawingSoundPcm,
  drawingSoundWave,
} from '../drawingAnimation.ts';

const trackOf = (...cues: DrawingCue[]) => drawingSoundPcm({ ...defaultDrawingScene(), cues });

test('a cue sounds from its moment on and ends with the drawing', () => {
  assert.equal(trackOf(), undefined);
  const track = trackOf({ kind: 'chime', time: 0.5, gain: 1 })!;
  // 72 frames at 24 per second are 3 seconds, or 72,000 samples, and one more.
  assert.equal(track.length, 72_001);
  const sounding = track.findIndex((sample) => sample !== 0);
  // The envelope is zero at the cue's first sample, 12,000.
  assert.equal(sounding, 12_001, 'it rises from nothing');
  assert.ok(track.subarray(12_000 + 7680).every((sample) => sample === 0));

  const late = trackOf({ kind: 'land', time: 2.95, gain: 1 }, { kind: 'burst', time: 3, gain: 1 })!;
  assert.equal(late.length, 72_001);
  // The burst has room for a single sample, which is zero, so this one belongs to the land cue,
  // cut off at the end.
  assert.notEqual(late[72_000], 0);
  // 0.7 frames round up to one whole frame: 24,000 / 7 + 1, cut to 3429.
  assert.equal(
    drawingSoundPcm({
      ...defaultDrawingScene(),
      fps: 7,
      duration: 0.1,
      cues: [{ kind: 'jump', time: 0, gain: 1 }],
    })!.length,
    3429,
  );
});

test('two cues at once add up, within full scale', () => {
  const chime: DrawingCue = { kind: 'chime', time: 0, gain: 1 };
  const one = trackOf(chime)!;
  const two = trackOf(chime, chime)!;
  const loudest = one.reduce((most, sample) => Math.max(most, sample), 0);
  // One chime must stay below full scale, or its samples would already be clamped and doubling
  // them would prove nothing.
  assert.ok(loudest > 0.6 && loudest < 1);
  for (const [index, sample] of one.entries()) {
    assert.equal(two[index], Math.min(Math.max(2 * sample, -1), 1));
  }
});

test('a sound becomes a WAV file that says what it holds', () => {
  // Full scale is 32767 both ways, so -1 becomes 01 80 and 0.5 rounds up to 16384, 00 40.
  const wave = Buffer.from(drawingSoundWave([0, 1, -1, 0.5], { sampleRate: 44_100, channels: 2 }));
  assert.equal(
    wave.toString('hex'),
    Buffer.concat([
      Buffer.from('RIFF\x2c\0\0\0WAVEfmt \x10\0\0\0\x01\0\x02\0', 'latin1'),
      Buffer.from('44ac000010b1020004001000', 'hex'),
      Buffer.from('data\x08\0\0\0', 'latin1'),
      Buffer.from('0000ff7f01800040', 'hex'),
    ]).toString('hex'),
  );
  const track = Buffer.from(drawingSoundWave(new Float32Array(72_001)));
  assert.deepEqual(
    [track.length, track.readUInt32LE(4), track.readUInt32LE(24), track.readUInt32LE(40)],
    [144_046, 144_038, 24_000, 144_002],
  );
});
