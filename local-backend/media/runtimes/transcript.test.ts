/*
 * Turns heard segments into captions and compares the finished text, then feeds in segments that
 * make the whole call throw. Errors are matched by their message, so a new wording of a failure
 * has to be repeated in the two constants.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { transcriptSrt } from './transcript.ts';

const TIMES = '字幕识别结果的时间码无效。';
const WORDS = '字幕识别结果包含无效文字。';

test('what was heard becomes captions that end with the film', () => {
  const segments = [
    { start: 0, end: 1.5, text: ' A\r\nb\u0007' },
    { start: 2, end: 9, text: 'C' },
  ];
  // The second segment runs to 9 s in a film of 3.25 s, so its caption ends at 3.25.
  const { cues, srt } = transcriptSrt({ segments }, 3.25);
  assert.equal(srt, '1\n00:00:00,000 --> 00:00:01,500\nA b\n\n2\n00:00:02,000 --> 00:00:03,250\nC\n');
  assert.equal(cues[1]!.end, 3.25);
});

test('one segment that can’t be a caption refuses them all', () => {
  const good = { start: 0, end: 1, text: 'A' };
  const cases: [segments: unknown, error: string][] = [
    [undefined, TIMES],
    [[good, { start: 0.5, end: 2, text: 'B' }], TIMES],
    [[{ start: 3, end: 4, text: 'B' }], TIMES],
    [[good, { start: 1, end: 2, text: '<i>B</i>' }], WORDS],
    [[{ ...good, text: ' \n' }], WORDS],
    [[], '视频中没有识别到可用语音，没有生成字幕。'],
  ];
  for (const [segments, message] of cases) assert.throws(() => transcriptSrt({ segments }, 3), { message });
});
