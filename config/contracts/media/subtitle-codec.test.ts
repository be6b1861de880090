import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  exportSRT,
  formatSRTTimestamp,
  normalizeSRT,
  parseSRT,
  parseSRTTimestamp,
  reflowCaptionText,
  splitCaptionIntoSingleLineCues,
} from './subtitle-codec.ts';

const texts = (content: string) => parseSRT(content).subtitles.map(({ text }) => text);
const faults = (content: string) => parseSRT(content).errors.map(({ line, message }) => [line, message]);

test('timestamps are read and written', () => {
  const read: [string, number | null][] = [
    ['1:02:03.5', 3723.5],
    ['02:03,05', 123.05],
    [' 00:00:01,000 ', 1],
    ['00:60:00,000', null],
    ['1000:00:00,000', null],
  ];
  for (const [text, seconds] of read) assert.equal(parseSRTTimestamp(text), seconds, text);
  const written: [number, string][] = [
    [0.5, '00:00:00,500'],
    [3723.25, '01:02:03,250'],
    [-1, '00:00:00,000'],
    [360_000, '100:00:00,000'],
    [59.9996, '00:01:00,000'],
  ];
  for (const [seconds, text] of written) assert.equal(formatSRTTimestamp(seconds), text);
});

test('a web caption file with headers, notes, ids and settings is read whole', () => {
  const file =
    'WEBVTT Kind: captions\r\n\r\nNOTE by hand\r\n\r\nSTYLE\r\n::cue {}\r\n\r\nintro\r\n' +
    '00:01.000 --> 00:02.500 align:start\r\n<v Ann><i>Hello</i><br/>world &amp;amp; co\r\n';
  const { success, subtitles } = parseSRT(file);
  assert.equal(success, true);
  assert.deepEqual(
    subtitles.map(({ startTime, endTime, text }) => [startTime, endTime, text]),
    [[1, 2.5, 'Hello\nworld &amp; co']],
  );
});

test('a bad block is named by its line, and the others are read', () => {
  const good = '1\n00:00:01,000 --> 00:00:02,000\nfirst';
  const cases: [string, [number, string]][] = [
    ['A1\n00:00:01,000 --> 00:00:02,000\nx', [5, 'Invalid subtitle index: "A1"']],
    ['2\n00:00:01,000 --> 00:00:01,000\nx', [6, 'End time must be greater than start time']],
    ['00:00:01,000 --> 00:00:02,000', [6, 'Empty subtitle text']],
    ['only words', [5, 'Invalid subtitle block: insufficient lines']],
    ['2\n00:00:01 --> 00:00:02,000\nx', [6, 'Invalid start timestamp: "00:00:01"']],
  ];
  for (const [block, fault] of cases) {
    const file = `${good}\n\n${block}`;
    assert.deepEqual(faults(file), [fault]);
    assert.deepEqual(texts(file), ['first']);
  }
});

test('no caption takes up the next one, or is lost', () => {
  const cue = (name: string, from: number, text: string) =>
    `${name}\n00:00:0${from},000 --> 00:00:0${from + 1},000\n${text}`;
  assert.deepEqual(texts(`${cue('1', 1, 'first')}\n \n${cue('2', 3, 'second')}\r\n\t\r\n\n`), [
    'first',
    'second',
  ]);
  const named = `WEBVTT\n\nNOTE by hand\n\n${cue('Note 1', 1, 'first')}\n\n${cue('Note 2', 3, 'second')}`;
  assert.deepEqual(texts(named), ['first', 'second']);
  const written = exportSRT([{ text: 'one\n\n \ntwo', startTime: 0, endTime: 1 }]);
  assert.deepEqual(texts(written), ['one\ntwo']);
});

test('cues are written in the order of their times', () => {
  const cue = (text: string, startTime: number) => ({ text, startTime, endTime: startTime + 1 });
  assert.equal(
    exportSRT([cue('b', 2), cue('a', 0)]),
    '1\n00:00:00,000 --> 00:00:01,000\na\n\n2\n00:00:02,000 --> 00:00:03,000\nb',
  );
});

test('captions break after so many words, and share their time by them', () => {
  assert.equal(reflowCaptionText(' a b  c d e ', 2), 'a b\nc d\ne');
  assert.equal(reflowCaptionText('a b', 0.5), 'a\nb');
  assert.equal(reflowCaptionText(' ', 2), '');
  const cues = (start: number, end: number) =>
    splitCaptionIntoSingleLineCues('a b c', start, end, 2).map(({ text, startTime, endTime }) => [
      text,
      Number(startTime.toFixed(3)),
      Number(endTime.toFixed(3)),
    ]);
  assert.deepEqual(cues(10, 13), [
    ['a b', 10, 12],
    ['c', 12, 13],
  ]);
  assert.deepEqual(cues(-1, -1).at(-1), ['c', 0.067, 0.1]);
  assert.deepEqual(splitCaptionIntoSingleLineCues(' ', 0, 1, 2), []);
  assert.equal(
    normalizeSRT('7\n00:01,5 --> 00:02.000\n<b>a</b>\n\nbroken'),
    '1\n00:00:01,500 --> 00:00:02,000\na',
  );
});
