/*
 * Runs one table of links through the identifier and compares whole results, so a surplus field
 * fails too. A row without a second entry expects undefined, a row with two expects a file, and a
 * row with three a platform page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { identifyVexloVideoLink } from './vexlo-video-input.ts';

test('links to one video are alike, and others are not known', () => {
  const cases: [given: string, url?: string, platform?: string][] = [
    ['https://site.test/a.MP4?key=1#t=3', 'https://site.test/a.MP4?key=1'],
    ['https://www.bilibili.com/film.mov', 'https://www.bilibili.com/film.mov'],
    [
      'https://m.youtube.com/watch?t=3&v=abcdefghijk&list=x',
      'https://m.youtube.com/watch?v=abcdefghijk',
      'youtube',
    ],
    ['https://www.youtube.com/watch?v=abcdefghij'],
    ['https://youtu.be/abc?si=x', 'https://youtu.be/abc', 'youtube'],
    ['https://youtu.be/abc/d'],
    ['https://www.bilibili.com/video/BV1x?p=2', 'https://www.bilibili.com/video/BV1x', 'bilibili'],
    ['https://www.bilibili.com/read/1'],
    ['https://www.tiktok.com/@ann/video/12?x=1', 'https://www.tiktok.com/@ann/video/12', 'tiktok'],
    ['https://site.test:8443/a.mp4'],
    ['https://me@site.test/a.mp4'],
    ['ftp://site.test/a.mp4'],
    [`https://site.test/${'a'.repeat(8171)}.mp4`],
  ];
  // The last row is one character too long: 18 for the start, 8171 letters and 4 for the ending
  // make 8193, above the limit of 8192.
  for (const [given, url, platform] of cases) {
    const expected = url && (platform ? { url, kind: 'platform', platform } : { url, kind: 'file' });
    assert.deepEqual(identifyVexloVideoLink(given), expected, given);
  }
});
