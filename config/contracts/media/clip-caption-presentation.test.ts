/*
 * Pins down the numbers behind captions: where one stands in the frame and how it looks, and which
 * part of a subtitle cue remains once its clip is cropped, sped up or reversed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { exportCaptionPresentation } from './clip-caption-presentation.ts';
import { projectClipSubtitleCues } from './clip-subtitle-cues.ts';

test('a caption stands where its clip wants it, in a size that can be read', () => {
  // The margin is 18% of 1080, rounded to 194, and half a line is 48 × 1.2 / 2 = 28.8.
  const bottom = (1080 - 194 - 28.8) / 1080;
  // "abc" falls back to the usual 48, whereas an empty text counts as 0 and is raised to 20.
  const cases: [clip: object, y: number, size: number, weight: number][] = [
    [{ subtitle: 'one line' }, bottom, 48, 400],
    [{ title: 'two\r\nlines' }, (1080 - 194 - 57.6) / 1080, 48, 400],
    [{ subtitleStyle: { position: 'top' } }, (130 + 28.8) / 1080, 48, 400],
    [{ subtitleStyle: { position: 'center', fontSizePx: 200, preset: 'bold' } }, 0.5, 120, 700],
    [{ subtitleStyle: { fontSizePx: 'abc', fontFamily: 'Fabrio疾风' } }, bottom, 48, 700],
    [{ subtitleStyle: { fontFamily: 'Fabrio疾风', preset: 'default' } }, bottom, 48, 400],
    [{ subtitleStyle: { position: 'center', fontSizePx: '' } }, 0.5, 20, 400],
  ];
  for (const [clip, y, size, weight] of cases) {
    const { style, transform } = exportCaptionPresentation(clip, 1080);
    assert.deepEqual([transform.position.y, style.fontSize, style.fontWeight], [y, size, weight]);
  }
  const colour = (color: string) => exportCaptionPresentation({ subtitleStyle: { color } }, 1080).style.color;
  assert.deepEqual(['#FFAA00', 'red', '#fff'].map(colour), ['#FFAA00', '#ffffff', '#ffffff']);
});

test('subtitles follow what a clip shows of its video, at its speed and in its direction', () => {
  const clip = { cropStart: 3, cropEnd: 5, speed: 2, startTime: 10 };
  const cue = (startTime: number, endTime: number) => ({ text: 'words', startTime, endTime });
  const projected = (more: object) =>
    projectClipSubtitleCues([cue(0, 1), cue(2, 6), cue(4.5, 5)], { ...clip, ...more }).map(
      ({ clipIndex, startTime, duration }) => [clipIndex, startTime, duration],
    );
  // The first cue lies before the crop and is dropped, but still counts in clipIndex. The last
  // starts 1.5 seconds into the crop, which is 0.75 at double speed.
  assert.deepEqual(projected({}), [
    [2, 10, 1],
    [3, 10.75, 0.25],
  ]);
  assert.deepEqual(projected({ reverse: true })[1], [3, 10, 0.25]);
  assert.deepEqual(projected({ speed: -1, cropEnd: undefined, duration: 2 })[0], [2, 10, 2]);
});
