/*
 * Checks the validation of a dialogue mix against small WAV files built in memory, and the rule
 * for which texts may be previewed as speech. Each refused mix differs in a take or in the file's
 * bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { speechPreviewTextValid, validateAudioDialogueMix } from './audio-dialogue.ts';

/** So many samples of silence. */
function wave(frames: number, change: (view: DataView) => void = () => {}): Uint8Array {
  // A header of 44 bytes, then two for each mono sample of 16 bits: 150 frames make 344 bytes.
  const bytes = new Uint8Array(44 + 2 * frames);
  const view = new DataView(bytes.buffer);
  for (const [at, mark] of [
    [0, 'RIFF'],
    [8, 'WAVE'],
    [12, 'fmt '],
    [36, 'data'],
  ] as const) {
    bytes.set(new TextEncoder().encode(mark), at);
  }
  // RIFF counts what follows its first eight bytes. WAV numbers are little-endian, hence `true`.
  view.setUint32(4, bytes.length - 8, true);
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, 24_000, true);
  view.setUint16(34, 16, true);
  view.setUint32(40, 2 * frames, true);
  // Runs last, so that a case can overwrite a field of the finished header.
  change(view);
  return bytes;
}

test('a mix says where each line lies in it', () => {
  const take = (id: string, start: number, frames: number) => ({
    id,
    signature: 'a'.repeat(64),
    start,
    frames,
  });
  const refused = { message: 'AUDIO_DIALOGUE_MIX_INVALID' };
  const side = [take('a', 0, 100), take('b', 100, 50)];
  assert.deepEqual(validateAudioDialogueMix({ takes: side, more: 1 }, wave(150)), { takes: side });
  // The second take starts at 50, before the first ends at 100: this passes only with `true` as
  // third argument.
  const over = { takes: [take('a', 0, 100), take('b', 50, 50)] };
  assert.throws(() => validateAudioDialogueMix(over, wave(150)), refused);
  assert.equal(validateAudioDialogueMix(over, wave(150), true).takes.length, 2);
  // All run with overlaps allowed, so that none is refused for that. 343 bytes are one short of
  // the 344 that 150 frames need.
  const wrong: [takes: object[], bytes: Uint8Array][] = [
    [[take('a', 0, 151)], wave(150)],
    [[take('a', 0, 1), take('a', 1, 1)], wave(150)],
    [[], wave(150)],
    [[take('a', 0, 1)], wave(0)],
    [[take('a', 0, 1)], wave(150).subarray(0, 343)],
    [[take('a', 0, 1)], wave(150, (view) => view.setUint16(22, 2, true))],
    [[take('a', 0, 1)], wave(150, (view) => view.setUint32(24, 44_100, true))],
  ];
  for (const [takes, bytes] of wrong) {
    assert.throws(() => validateAudioDialogueMix({ takes }, bytes, true), refused);
  }
});

test('only what is spoken counts for a preview', () => {
  const speech = 'a'.repeat(180);
  // With directions taken, '[轻声] ' doesn't count towards the 180 characters; otherwise it makes
  // them 185. Sixty directions alone are refused, one passes.
  const cases: [prompt: string, takesDirections: boolean, isValid: boolean][] = [
    [speech, false, true],
    [`${speech}a`, true, false],
    [`[轻声] ${speech}`, true, true],
    [`[轻声] ${speech}`, false, false],
    ['[a] '.repeat(60), true, false],
    ['[a]', true, true],
    [' ', true, false],
  ];
  for (const [prompt, takes, isValid] of cases) assert.equal(speechPreviewTextValid(prompt, takes), isValid);
});
