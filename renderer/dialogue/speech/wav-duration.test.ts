/*
 * Checks that the length of a WAV is found from its chunks, also with a foreign chunk among them,
 * and that damaged files are refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { wavDurationMs } from './wav-duration.ts';

const wave = drawingSoundWave(new Float32Array(12_000));
/** Of one letter, and the byte that evens it out. */
const NOTE = Uint8Array.from([...'note'].map((letter) => letter.charCodeAt(0)).concat(1, 0, 0, 0, 65, 0));

test('the header of a WAV tells how long it is', async () => {
  // The note goes between format and sound, then after the sound; neither changes the 500 ms. One
  // missing byte is enough to refuse, because the data would reach past the end.
  const cases: [parts: Uint8Array<ArrayBuffer>[], ms: number | undefined][] = [
    [[wave], 500],
    [[wave.subarray(0, 36), NOTE, wave.subarray(36)], 500],
    [[wave, NOTE], 500],
    [[wave.subarray(0, -1)], undefined],
    [[wave.subarray(0, 40)], undefined],
    [[new Uint8Array(100)], undefined],
  ];
  for (const [parts, ms] of cases) {
    const told = wavDurationMs(new Blob(parts));
    if (ms === undefined) await assert.rejects(told, { message: '无法读取生成音频的时长。' });
    else assert.equal(await told, ms);
  }
});
