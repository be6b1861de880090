/*
 * Checks where `nameParts` divides a name into two lines: at a word or before the file ending
 * where it can, otherwise within the word.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nameParts } from './name-parts.ts';

test('the end of a file name is kept whole, so that takes of one scene can be told apart', () => {
  const ends = {
    'Screen Recording 2026-12-14 at 09.41.07.mp4': '09.41.07.mp4',
    'DJI_20261203_0042_evening_final.mov': 'final.mov',
    'a81b2c3d4e5f6a7b8c9d.png': '6a7b8c9d.png',
    '夏天的海边音乐-钢琴版-最终混音.mp3': '最终混音.mp3',
    'fox.mp4': 'fox.mp4',
    'narration.m4a': '.m4a',
    '湖边日出，一条小木船': '一条小木船',
    鸟岛上的白鸥群飞: '白鸥群飞',
  };
  for (const [name, end] of Object.entries(ends)) {
    // The beginning is whatever stands before the expected end, so no letter may get lost:
    // 'narration.m4a' gives 'narration', and 'fox.mp4', which fits whole, gives ''.
    assert.deepEqual(nameParts(name), { begin: name.slice(0, -end.length), end });
  }
});

test('a word is kept whole where the name has room for it without its ending', () => {
  assert.deepEqual(nameParts('Photo Croissant.jpg'), { begin: 'Photo ', end: 'Croissant' });
  assert.deepEqual(nameParts('Croissant.jpg'), { begin: 'Croissant', end: '.jpg' });
});
