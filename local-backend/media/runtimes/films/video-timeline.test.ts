/*
 * Checks the rules about time and size that the film programs share, without running ffmpeg or a
 * model. Small hand-made probe reports go through timelineOf, which either measures them or
 * refuses them with a message. Plain numbers go to outputSize, untilPictureEnds and
 * validateRemovalSelection. The last two are also tested one after the other, because an end time
 * has to be shortened to the picture before it is validated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { untilPictureEnds, validateRemovalSelection } from './subtitle-removal.ts';
import { timelineOf } from './video-timeline.ts';
import { outputSize } from './video-tracking.ts';

/**
 * Fields other than rate and times land on the stream itself, where timelineOf looks for marks of
 * rotation.
 */
interface FilmFacts {
  rate?: string;
  times?: number[];
  tags?: object;
  side_data_list?: object[];
}

/**
 * Builds a report in the shape ffprobe gives as JSON, with times as text. The defaults are three
 * frames 0.04 s apart, which fits 25 frames a second.
 */
const film = (
  width: number,
  height: number,
  { rate = '25/1', times = [0, 0.04, 0.08], ...more }: FilmFacts = {},
) => ({
  streams: [{ width, height, avg_frame_rate: rate, ...more }],
  frames: times.map((time) => ({ best_effort_timestamp_time: String(time) })),
  format: { duration: '0.12' },
});

// Two limits apply, a longest side of 1280 and an area of 1280 × 720. The square is bound by the
// area: the root of 921,600 / 4,000,000 is 0.48, and 2000 × 0.48 = 960. The 640 × 480 film isn't
// enlarged.
test('things are followed in small pictures of the same shape', () => {
  const cases: [size: [number, number], small: [number, number]][] = [
    [
      [1920, 1080],
      [1280, 720],
    ],
    [
      [1080, 1920],
      [720, 1280],
    ],
    [
      [640, 480],
      [640, 480],
    ],
    [
      [2000, 2000],
      [960, 960],
    ],
  ];
  for (const [size, small] of cases) assert.deepEqual(timelineOf(film(...size)).trackingSize, small);
  // Times rounded to six digits still count as even, and the rate is kept as a fraction.
  const american = film(640, 480, { rate: '30000/1001', times: [0, 0.033_367, 0.066_733] });
  assert.equal(timelineOf(american).fpsExpression, '30000/1001');
});

// The patterns match the start of the message a user reads. Among the uneven films one starts at
// 0.04 and the other has a last step of 0.05 where 0.04 is due; a rate of 0/0 gives no number at
// all.
test('a film whose frames don’t come evenly, or lie on their side, is refused', () => {
  const [turned, uneven] = [/^请先将旋转元数据/, /^当前跟踪需要从零开始的恒定帧率/];
  const cases: [report: object, error: RegExp][] = [
    [film(640, 480, { side_data_list: [{ rotation: -90 }] }), turned],
    [film(640, 480, { tags: { rotate: '180' } }), turned],
    [film(640, 480, { times: [0.04, 0.08] }), uneven],
    [film(640, 480, { times: [0, 0.04, 0.09] }), uneven],
    [film(640, 480, { rate: '0/0' }), /^当前本地跟踪支持 10 分钟以内/],
    [film(8, 480), /^源视频尺寸超出/],
  ];
  for (const [report, message] of cases) assert.throws(() => timelineOf(report), { message });
  // Eight pixels wide and starting late, this film would be refused twice over, yet it passes as a
  // part made by a model.
  assert.equal(timelineOf(film(8, 480, { times: [0.04, 0.08] }), true).expectedFrames, 2);
});

// Odd sides grow by one when the framing stays, but a new framing rounds down so as to fit in the
// source: 1080 × 9 / 16 = 607.5 becomes 606.
test('a film that is framed anew has even sides', () => {
  const cases: [Parameters<typeof outputSize>, [number, number]][] = [
    [
      [1279, 719, { mode: 'none', aspect: 'source' }],
      [1280, 720],
    ],
    [
      [1920, 1080, { mode: 'follow', aspect: '9:16' }],
      [606, 1080],
    ],
    [
      [1920, 1080, { mode: 'follow', aspect: '1:1' }],
      [1080, 1080],
    ],
    [
      [1080, 1920, { mode: 'follow', aspect: '16:9' }],
      [1076, 606],
    ],
  ];
  for (const [given, size] of cases) assert.deepEqual(outputSize(...given), size);
});

// Each wrong case breaks one rule: too few pixels, one pixel too many after rounding, an end that
// is absent, and an end 2 ms late. The two calls at the end pass by not throwing.
test('a region to repair lies in the picture with whole pixels, and in the time of the film', () => {
  const timeline = { width: 1920, height: 1080, expectedFrames: 100, fps: 25 };
  const small = { ...timeline, width: 35, height: 100 };
  const wrong: [selection: object, film: typeof timeline, error: RegExp][] = [
    [{ eraseRegionWidth: 0.5 }, timeline, /16 像素/],
    [{ eraseRegionX: 50, eraseRegionWidth: 50 }, small, /取整后超出/],
    [{ eraseStartTime: 1 }, timeline, /起止时间/],
    [{ eraseStartTime: 1, eraseEndTime: 4.002 }, timeline, /起止时间/],
  ];
  for (const [selection, of, message] of wrong) {
    assert.throws(() => validateRemovalSelection({ ...selection }, of), { message });
  }
  validateRemovalSelection({}, timeline);
  validateRemovalSelection({ eraseStartTime: 1, eraseEndTime: 4.0005 }, timeline);
});

// The picture lasts 100 / 25 = 4 s and the sound 4.034 s.
test('a part of a film that goes on to its end can be repaired, though its sound ends after the picture', () => {
  const timeline = { width: 1920, height: 1080, expectedFrames: 100, fps: 25 };
  const toEnd = untilPictureEnds({ eraseStartTime: 1, eraseEndTime: 4.034 }, timeline, 4.034);
  assert.deepEqual(toEnd, { eraseStartTime: 1, eraseEndTime: 4 });
  validateRemovalSelection(toEnd, timeline);
  for (const selection of [
    {},
    { eraseStartTime: 1, eraseEndTime: 3 },
    { eraseStartTime: 1, eraseEndTime: 5 },
  ]) {
    // Compares identity, not content: a selection that needs no change comes back as the very same
    // object.
    assert.equal(untilPictureEnds(selection, timeline, 4.034), selection);
  }
});
