/*
 * Checks how spokenLines divides words into subtitles and spreads them over the time of a clip.
 * The cases cover sentences too long for one line, dots and colons that end nothing, and a clip
 * that plays a part of its sound at double speed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FilmClip } from './film.ts';
import { spokenLines } from './spoken-lines.ts';

const clip = (more: object): FilmClip => ({ id: 'a', trackId: 'a1', startTime: 0, duration: 30, ...more });

test('a long text becomes subtitles of a sentence each, for as long as it is said', () => {
  const words =
    '清晨的青海湖，第一缕光落在水面。沿着油菜花海骑行，听白鸥掠过头顶。这个夏天，和我们一起，去离天空最近的那一片蓝色的湖边看日出吧。';
  const lines = spokenLines(clip({ cropStart: 0, cropEnd: 30 }), { words, duration: 30 });
  assert.deepEqual(
    lines.map(({ text }) => text),
    [
      '清晨的青海湖，第一缕光落在水面。',
      '沿着油菜花海骑行，听白鸥掠过头顶。',
      '这个夏天，和我们一起，',
      '去离天空最近的那一片蓝色的湖边看日出吧。',
    ],
  );
  for (const [index, { startTime, duration }] of lines.entries()) {
    // Without gaps: a line ends where the next one begins, and the last at 30, up to rounding
    // errors.
    assert.ok(Math.abs(startTime + duration - (lines[index + 1]?.startTime ?? 30)) < 1e-6);
    assert.ok(duration > 4 && duration < 11, `${duration} s`);
  }
});

test('no subtitle ends within a time, a number or a name', () => {
  const words =
    'Mr. Smith left at 10:30. The very last train of the day leaves at 10:30 from the main station. Some 1,000,000 people came here.';
  const lines = spokenLines(clip({ cropStart: 0, cropEnd: 30 }), { words, duration: 30 });
  assert.deepEqual(
    lines.map(({ text }) => text),
    [
      'Mr. Smith left at 10:30.',
      'The very last train of the day',
      'leaves at 10:30 from the main station.',
      'Some 1,000,000 people came here.',
    ],
  );
});

test('a clip that shows a part of the sound has the subtitles of this part, at its own pace', () => {
  const medium = { words: 'One two three. One two three. One two three.', duration: 12 };
  // Three equal sentences share 12 seconds, 4 each, so the crop from 4 to 8 holds just the second.
  // At double speed its 4 seconds fill the 2 that begin at 20.
  const part = clip({ startTime: 20, duration: 2, speed: 2, cropStart: 4, cropEnd: 8 });
  const [line, ...others] = spokenLines(part, medium).map(({ startTime, duration }) =>
    [startTime, duration].map(Math.round),
  );
  assert.deepEqual([line, others], [[20, 2], []]);
  assert.deepEqual(spokenLines(part, undefined), []);
});
