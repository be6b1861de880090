import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  dialogueSentences,
  speechPreviewTextValid,
  validAudioDialogueDraft,
  validateAudioDialogueMix,
} from './audio-dialogue.ts';

const role = { id: 'fox', name: 'Fox', voiceId: 'v' };
const line = { id: 'a', text: '你好。再见。', roleId: 'fox', direction: '', pauseMs: 0 };
const draft = (changes: object = {}, ofLine: object = {}) => ({
  ...{ modelId: '', roles: [role], lines: [{ ...line, ...ofLine }] },
  ...changes,
});

test('a draft of a dialogue is accepted whole, or not at all', () => {
  const valid: object[] = [
    draft(),
    draft({ lines: [] }),
    draft({}, { trackId: 'track-a', roleId: '', gainDb: 12, referenceVoiceIds: ['connected', 'library:a'] }),
    draft({ monitorText: 'abc' }, { monitorOffset: 3 }),
    draft({}, { audioAssetId: 'asset:a.b', audioAssetHasScript: true, trim: { startMs: 0, endMs: 1 } }),
    draft({}, { cues: { 1: 'waves' }, cueRanges: { 1: { start: 0, end: 3 } } }),
    draft({}, { delivery: { speed: 1.2, voiceAdjustment: { pitch: 2 } } }),
  ];
  for (const each of valid) assert.ok(validAudioDialogueDraft(each), JSON.stringify(each));
  const invalid: object[] = [
    draft({ roles: [] }),
    draft({ roles: [role, role] }),
    draft({ lines: Array.from({ length: 81 }, (_, index) => ({ ...line, id: `l${index}` })) }),
    draft({ palette: ['red'] }),
    draft({ tracks: [{ id: 'b', label: '', height: 36 }] }, { trackId: 'track-a' }),
    draft({}, { roleId: 'nobody' }),
    draft({}, { trackId: 'b' }),
    draft({}, { monitorOffset: 1 }),
    draft({}, { audioAssetHasScript: true }),
    draft({}, { referenceVoiceIds: ['connected', 'connected'] }),
    draft({}, { referenceVoiceIds: [] }),
    draft({}, { gainDb: 12.5 }),
    draft({}, { provisionalMs: 99 }),
    draft({}, { delivery: { tone: 1 } }),
    draft({}, { delivery: { voiceAdjustment: { speed: 3 } } }),
    draft({}, { cues: { 2: 'no such sentence' } }),
    draft({}, { cueRanges: { 0: { start: 0, end: 4 } } }),
  ];
  for (const each of invalid) assert.ok(!validAudioDialogueDraft(each), JSON.stringify(each).slice(0, 300));
});

/** So many samples of silence. */
function wave(frames: number, change: (view: DataView) => void = () => {}): Uint8Array {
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
  view.setUint32(4, bytes.length - 8, true);
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, 24_000, true);
  view.setUint16(34, 16, true);
  view.setUint32(40, 2 * frames, true);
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
  const over = { takes: [take('a', 0, 100), take('b', 50, 50)] };
  assert.throws(() => validateAudioDialogueMix(over, wave(150)), refused);
  assert.equal(validateAudioDialogueMix(over, wave(150), true).takes.length, 2);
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

test('sentences end where a reader would say so', () => {
  const cases: [text: string, sentences: string[]][] = [
    ['你好。今天天气不错！Yes. 3.5 points', ['你好。', '今天天气不错！', 'Yes.', '3.5 points']],
    ['one\ntwo', ['one', 'two']],
    ['！！', ['！！']],
    ['x ... y', ['x ...', 'y']],
    ['. abc', ['abc']],
  ];
  for (const [text, sentences] of cases) assert.deepEqual(dialogueSentences(text), sentences);
});

test('only what is spoken counts for a preview', () => {
  const speech = 'a'.repeat(180);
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
