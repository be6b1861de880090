import assert from 'node:assert/strict';
import { test } from 'node:test';
import { videoFileName } from './download-video.ts';

test('a film is called after its node, with the ending of what it is', () => {
  const names = [
    videoFileName({ title: 'a/b:c.MOV' }, 'video/mp4', 2),
    videoFileName({ clipTitle: '雨夜', title: 'other' }, 'video/webm; codecs=vp9'),
    videoFileName({}, ''),
  ];
  assert.deepEqual(names, ['a_b_c-R2.mp4', '雨夜.webm', 'video.mp4']);
});
