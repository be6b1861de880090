/*
 * Runs the dialogue check over two lists of drafts, one that must pass and one that must fail.
 * Both are built from one small valid draft by overriding members of the draft or of its single
 * line, so a failing case differs from a valid one just in what it overrides. The draft itself is
 * printed when a case goes wrong.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validAudioDialogueDraft } from './dialogue-draft.ts';

const role = { id: 'fox', name: 'Fox', voiceId: 'v' };
/**
 * The text has two sentences of three characters each, with indexes 0 and 1. So a cue range may
 * end at 3 but not at 4, and a cue under 2 has no sentence.
 */
const line = { id: 'a', text: '你好。再见。', roleId: 'fox', direction: '', pauseMs: 0 };
/**
 * `changes` is spread last: when it brings its own `lines`, they replace the line made from
 * `ofLine`.
 */
const draft = (changes: object = {}, ofLine: object = {}) => ({
  modelId: '',
  roles: [role],
  lines: [{ ...line, ...ofLine }],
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
  // The last case has 33 sentences for its 33 cues, so it is the limit of 32 cues that refuses it.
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
    draft({}, { text: '好。'.repeat(33), cues: Object.fromEntries(Array(33).fill('轻声').entries()) }),
  ];
  for (const each of invalid) assert.ok(!validAudioDialogueDraft(each), JSON.stringify(each).slice(0, 300));
});
