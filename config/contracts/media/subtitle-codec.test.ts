/*
 * Checks the subtitle reader and writer by plain input and output: timestamps both ways, a whole
 * WebVTT file, blocks with faults, and cues at the edges of blocks. The two helpers each run the
 * parser afresh and keep one side of its result, the texts or the faults, so a case can show that
 * a bad block is reported while its neighbour is still read. The tests share no state and may run
 * in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { exportSRT, formatSRTTimestamp, parseSRT, parseSRTTimestamp } from './subtitle-codec.ts';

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
  // Hours may be left out, so "02:03,05" is 2 * 60 + 3 + 0.05 = 123.05; the digits after the comma
  // are a decimal fraction, not a count of milliseconds.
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
  // References are decoded in one pass: "&amp;amp;" becomes "&amp;" and not "&".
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
