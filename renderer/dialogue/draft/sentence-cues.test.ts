/*
 * Checks that tones, which are keyed by the index of a sentence, follow their sentences through an
 * edit of the text, and what setting or clearing one does to the rest of the line. Most cases
 * start from one line of three sentences, each with a tone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validAudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import { newDialogueDraft, newLine } from './script-edits.ts';
import { remapDialogueCues, withSentenceCue } from './sentence-cues.ts';

/**
 * A range counts from the start of its sentence: 2 to 4 in '今天很冷！' is '很冷'.
 */
const line = newLine({
  text: '你好。今天很冷！走吧？',
  cues: { 0: '轻声', 1: '发抖', 2: '催促' },
  cueRanges: { 1: { start: 2, end: 4 } },
});

test('a tone stays with its sentence while others change', () => {
  // Removing the words of a range drops the range but keeps the tone. A sentence put in front
  // shifts each index by one. An edit across the border of two sentences drops the tones of both.
  const cases: [text: string, cues: object | undefined, ranges?: object][] = [
    [line.text, line.cues, line.cueRanges],
    ['你好。今天真的很冷！走吧？', { 0: '轻声', 1: '发抖', 2: '催促' }, { 1: { start: 4, end: 6 } }],
    ['你好。今天！走吧？', { 0: '轻声', 1: '发抖', 2: '催促' }],
    ['喂！你好。今天很冷！走吧？', { 1: '轻声', 2: '发抖', 3: '催促' }, { 2: { start: 2, end: 4 } }],
    ['今天很冷！走吧？', { 0: '发抖', 1: '催促' }, { 0: { start: 2, end: 4 } }],
    ['你好。今天很吧？', { 0: '轻声' }],
    ['', undefined],
  ];
  for (const [text, cues, cueRanges] of cases) {
    assert.deepEqual(remapDialogueCues(line, text), { cues, cueRanges }, text);
  }
  // Ranges without tones, as other programs may leave them, fit no other text.
  const ranges = { ...line, cues: undefined };
  assert.deepEqual(remapDialogueCues(ranges, ''), { cues: undefined, cueRanges: undefined });
  // Somebody types on where the sentence ends so far.
  const open = newLine({ text: '你好', cues: { 0: '轻声' } });
  for (const text of ['你好啊', '嗨你好', '你好。', '你好，走吧']) {
    assert.deepEqual(remapDialogueCues(open, text).cues, { 0: '轻声' }, text);
  }
});

test('the tone of the first sentence takes the place of that of the line', () => {
  // The line's own direction goes even when the first tone is cleared, but stays when another
  // sentence is changed.
  const toned = { ...line, direction: '平静' };
  const { cues, direction } = withSentenceCue(toned, 0, undefined);
  assert.deepEqual([cues, direction], [{ 1: '发抖', 2: '催促' }, '']);
  assert.equal(withSentenceCue(toned, 1, '大笑').direction, '平静');
  const last = withSentenceCue({ ...newLine({ text: '好' }), cues: { 0: '轻声' } }, 0, undefined);
  assert.deepEqual([last.cues, last.cueRanges], [undefined, undefined]);
});

test('a line never gets more tones than a script may hold', () => {
  // Once the line is full, withSentenceCue returns it unchanged, so the result stays valid however
  // many sentences follow.
  const sentences = Array.from({ length: 40 }, (_, index) => index);
  const toned = sentences.reduce(
    (each, index) => withSentenceCue(each, index, '轻声'),
    newLine({ text: '嗯。'.repeat(sentences.length) }),
  );
  assert.ok(validAudioDialogueDraft({ ...newDialogueDraft(), lines: [toned] }));
  // Replacing a tone works on a full line, as the old one isn't counted.
  assert.equal(withSentenceCue(toned, 3, '大笑').cues?.[3], '大笑');
});
