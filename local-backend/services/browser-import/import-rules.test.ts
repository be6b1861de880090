/*
 * Checks three sets of rules for a browser import: how an address is parsed into a request, how a
 * playlist is reduced to one variant or to its segments, and where a new node lands on the canvas.
 * Small helpers build a valid input, and the tests alter it from there, so a refusal comes from
 * the altered part. Refusals are compared by their failure code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { parseHls } from './hls-playlist.ts';
import { importPosition } from './import-position.ts';
import { parseBrowserImportUrl } from './import-url.ts';

/**
 * The given fields are spread last, so they replace a default or add to it. URLSearchParams
 * escapes the values, which keeps the '#part' of the source from ending the outer address.
 */
const importUrl = (fields: Record<string, string>) =>
  `fabrio://import?${new URLSearchParams({
    v: '1',
    id: 'abcdefgh',
    kind: 'text',
    source: 'https://site.test/a#part',
    text: 'hi',
    ...fields,
  })}`;

test('an address becomes a request', () => {
  // URL parsing lowercases the scheme, so FABRIO passes as well.
  const text = parseBrowserImportUrl(importUrl({}).replace('fabrio', 'FABRIO'), () => 5);
  assert.deepEqual(text, {
    requestId: 'abcdefgh',
    kind: 'text',
    sourceUrl: 'https://site.test/a',
    sourceTitle: 'site.test',
    text: 'hi',
    receivedAt: 5,
  });
  const preview = {
    v: '2',
    kind: 'video',
    source: 'https://www.bilibili.com/video/BV1x',
    media: 'https://a.bilivideo.com/1.mp4',
    clipStart: '1.5',
    clipEnd: '3',
  };
  assert.deepEqual(parseBrowserImportUrl(importUrl(preview)).clip, { start: 1.5, end: 3 });
  // Version 1 ignores the clip fields instead of refusing them.
  assert.equal(parseBrowserImportUrl(importUrl({ ...preview, v: '1' })).clip, undefined);

  // A string is a whole address, a record is handed to importUrl. Sizes lie just past their
  // limits: 28001 characters of address, 12001 of text, an id of seven. A clip that ends where it
  // starts is empty, and '3e1' is no plain decimal.
  const refused: [string, Record<string, string> | string][] = [
    ['BROWSER_IMPORT_PROTOCOL_INVALID', importUrl({}).replace('import?', 'import/x?')],
    ['BROWSER_IMPORT_PROTOCOL_INVALID', importUrl({}).padEnd(28_001, 'a')],
    ['BROWSER_IMPORT_PROTOCOL_INVALID', { id: 'abcdefg' }],
    ['BROWSER_IMPORT_PROTOCOL_VERSION_UNSUPPORTED', { v: '3' }],
    ['BROWSER_IMPORT_TEXT_SIZE_INVALID', { text: ' ' }],
    ['BROWSER_IMPORT_TEXT_SIZE_INVALID', { text: 'a'.repeat(12_001) }],
    ['BROWSER_IMPORT_MEDIA_URL_INVALID', { source: 'https://me@site.test/' }],
    ['BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED', { source: 'http://localhost/' }],
    ['BROWSER_IMPORT_SOURCE_URL_INVALID', { source: `https://site.test/${'a'.repeat(4096)}` }],
    ['BROWSER_IMPORT_PREVIEW_RANGE_INVALID', { v: '2' }],
    ['BROWSER_IMPORT_PREVIEW_RANGE_INVALID', { ...preview, clipEnd: '1.5' }],
    ['BROWSER_IMPORT_PREVIEW_RANGE_INVALID', { ...preview, clipEnd: '3e1' }],
    ['BROWSER_IMPORT_PREVIEW_RANGE_INVALID', `${importUrl(preview)}&clipStart=1`],
    ['BROWSER_IMPORT_PREVIEW_SOURCE_INVALID', { ...preview, media: 'https://site.test/1.mp4' }],
  ];
  for (const [code, given] of refused) {
    const url = typeof given === 'string' ? given : importUrl(given);
    // The address serves as the assertion message, cut because one of them has 28001 characters.
    assert.throws(() => parseBrowserImportUrl(url), { code }, url.slice(0, 200));
  }
});

const playlist = (...lines: string[]) => ['#EXTM3U', ...lines].join('\r\n');
const segment = ['#EXTINF:3.5,first', 'a.ts'];

test('of a playlist the smallest whole and open recording is taken', () => {
  // The variant with bandwidth 1 would win, but its sound is in a separate group, so 300000 is
  // taken.
  const master = playlist(
    '#EXT-X-STREAM-INF:BANDWIDTH=800000',
    'big.m3u8',
    '#EXT-X-STREAM-INF:BANDWIDTH=300000,CODECS="a"',
    'small.m3u8',
    '#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO="sound"',
    'silent.m3u8',
  );
  assert.deepEqual(parseHls(master), { variant: 'small.m3u8' });
  const media = playlist('#EXT-X-KEY:METHOD=NONE', '#EXT-X-MAP:URI="i.mp4"', ...segment, '#EXT-X-ENDLIST');
  assert.deepEqual(parseHls(media), { segments: [{ uri: 'a.ts', duration: 3.5 }], init: 'i.mp4' });

  // In turn: no header, no end mark, encryption, separate sound, a segment of 3601 seconds, a
  // discontinuity, a late map and a segment without address.
  const refused = [
    'no playlist',
    playlist(...segment),
    playlist('#EXT-X-KEY:METHOD=AES-128,URI="k"', ...segment, '#EXT-X-ENDLIST'),
    playlist('#EXT-X-STREAM-INF:AUDIO="sound"', 'a.m3u8'),
    playlist('#EXTINF:3601,', 'a.ts', '#EXT-X-ENDLIST'),
    playlist(...segment, '#EXT-X-DISCONTINUITY', ...segment, '#EXT-X-ENDLIST'),
    playlist(...segment, '#EXT-X-MAP:URI="i.mp4"', '#EXT-X-ENDLIST'),
    playlist('#EXTINF:1,', '#EXT-X-ENDLIST'),
  ];
  for (const text of refused) {
    assert.throws(() => parseHls(text), { code: 'BROWSER_IMPORT_HLS_UNSUPPORTED' }, text);
  }
});

test('a node finds a free place to the right', () => {
  const at = (x: number, more = {}) =>
    ({
      id: String(x),
      type: 'text',
      position: { x, y: 0 },
      size: { width: 100, height: 100 },
      data: {},
      ...more,
    }) as CanvasNode;
  const place = (nodes: CanvasNode[], x = 0) => importPosition(nodes, 'image', { x, y: 0 }, true).x;
  assert.equal(place([]), 0);
  assert.equal(place([at(386)]), 0);
  assert.equal(place([at(385)]), 812);
  // A node inside a parent doesn't block the place.
  assert.equal(place([at(0, { parentId: 'group' })]), 0);
  // With the last argument false the wanted place is kept, though it is taken.
  assert.equal(importPosition([at(0)], 'image', { x: 0, y: 0 }, false).x, 0);
  assert.throws(() => place([at(999_900)], 999_900), { code: 'BROWSER_IMPORT_POSITION_UNAVAILABLE' });
});
