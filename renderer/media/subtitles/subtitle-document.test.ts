/*
 * Checks that subtitle files survive being read, changed and written back. Most tests parse a
 * text, replace cues in the document and compare what is written with the expected file, character
 * for character. The rest check the rules for times and texts, and how a part of a time is set.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseSubtitleDocument,
  serializeSubtitleDocument,
  setSubtitleTimePart,
  subtitleWebVtt,
  validateSubtitleCues,
} from './subtitle-document.ts';

test('a file is written back as it was read, in its own format', () => {
  const files = [
    '1\n00:00:01,000 --> 00:00:02,000\nTom & Ann\nsecond line\n',
    '1\n00:00:01,000 --> 00:00:02,000\na &lt;b&gt; c\n',
    'WEBVTT\n\n00:00:01.000 --> 00:00:02.000\n1 &lt; 2\n',
  ];
  for (const file of files) assert.equal(serializeSubtitleDocument(parseSubtitleDocument(file)), file);
  // One broken cue is enough to refuse a file, even after a good one.
  for (const file of ['', 'no subtitles', `${files[0]}\n\n2\nbroken\nx`]) {
    assert.throws(() => parseSubtitleDocument(file), { code: 'subtitle_file_invalid' });
  }
});

test('changing one cue leaves what the editor doesn’t show of the others', () => {
  const changed = (file: string, text: string, endTime = 2) => {
    const document = parseSubtitleDocument(file);
    const [first, ...others] = document.cues;
    return serializeSubtitleDocument({ ...document, cues: [{ ...first!, text, endTime }, ...others] });
  };
  // The second cue carries coordinates, tags and an entity. None of them may change when the first
  // cue does.
  const other = '\n\n2\n00:00:03,000 --> 00:00:04,000 X1:40 Y1:20\n<i>Fog</i> &amp; rain\n';
  assert.equal(
    changed(`\uFEFF1\n00:00:01,000 --> 00:00:02,000\n<b>Dawn</b>${other}`, 'a <b>'),
    `\uFEFF1\n00:00:01,000 --> 00:00:02,000\na &lt;b&gt;${other}`,
  );
  // Header, style, cue name, settings, voice tag and note must all outlast a change of time.
  const page = (timing: string) =>
    `WEBVTT - harbour\n\nSTYLE\n::cue { color: red }\n\nintro\n${timing} align:start\n<v Ann>Dawn</v>\n\nNOTE end\n`;
  // The words are the same as before, so the voice tag stays; the changed timing is written with
  // hours.
  assert.equal(changed(page('00:01.000 --> 00:02.000'), 'Dawn', 5), page('00:00:01.000 --> 00:00:05.000'));
});

test('a place at the top is no part of the words, and stays when they change', () => {
  const file = '1\n00:00:01,000 --> 00:00:02,000\n{\\an8}海港\n';
  const document = parseSubtitleDocument(file);
  assert.equal(document.cues[0]!.text, '海港');
  // The {\an8} tag is left out of the text but becomes a line setting in WebVTT.
  assert.match(subtitleWebVtt(document.cues), /02.000 line:8%\n海港/);
  const cues = [{ ...document.cues[0]!, text: '灯塔' }];
  assert.equal(serializeSubtitleDocument({ ...document, cues }), file.replace('海港', '灯塔'));
});

test('an empty line before or after the text doesn’t make the file unreadable', () => {
  const file = '1\n00:00:01,000 --> 00:00:02,000\nDawn\n';
  const { cues, ...document } = parseSubtitleDocument(file);
  const written = serializeSubtitleDocument({ ...document, cues: [{ ...cues[0]!, text: '\nDusk\n' }] });
  assert.equal(parseSubtitleDocument(written).cues[0]!.text, 'Dusk');
});

test('a cue has a time and a text without empty lines', () => {
  const check = (startTime: number, endTime: number, text = 'a') =>
    validateSubtitleCues([{ startTime, endTime, text }]);
  check(0, 1, 'two\nlines');
  // An hour count of a thousand is refused with the same message as an end that is not after its
  // start.
  for (const [start, end] of [
    [2, 2],
    [-0.5, 1],
    [0, Number.POSITIVE_INFINITY],
    [0, 3_600_000],
  ] as const) {
    assert.throws(() => check(start, end), { message: '字幕结束时间须晚于开始时间，且时间不能为负数。' });
  }
  // A line holding just a space counts as empty too.
  for (const text of [' ', 'a\n \nb', 'a\0']) {
    assert.throws(() => check(0, 1, text), { message: '字幕文字不能为空；分行请使用单次换行。' });
  }
});

test('a part of a time may carry over', () => {
  // 3723.25 is 1:02:03.25, and with five minutes it is 1:05:03.25. Below, 75 seconds carry over
  // into the minutes, and a negative part counts as zero.
  assert.equal(setSubtitleTimePart(3723.25, 'minutes', 5), 3903.25);
  assert.equal(setSubtitleTimePart(10, 'seconds', 75), 75);
  assert.equal(setSubtitleTimePart(10.5, 'milliseconds', -3), 10);
});

test('a cue that another program has written with an empty line keeps no other from being changed', () => {
  // The middle line shows as blank, which the rules for a cue's text would refuse. As this cue is
  // not changed, it is written back as it was.
  const tall = '1\n00:00:01,000 --> 00:00:02,000\nDawn\n&nbsp;\nat sea\n\n';
  const document = parseSubtitleDocument(`${tall}2\n00:00:03,000 --> 00:00:04,000\nFog\n`);
  const cues = document.cues.map((cue) => (cue.text === 'Fog' ? { ...cue, text: 'Rain' } : cue));
  const text = serializeSubtitleDocument({ ...document, cues });
  assert.equal(text, `${tall}2\n00:00:03,000 --> 00:00:04,000\nRain\n`);
});
