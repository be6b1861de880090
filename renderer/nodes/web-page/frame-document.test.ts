/*
 * Checks what is built from a saved page for the frame: where the script and the base go, which
 * tags are taken out, how the settings are escaped and which elements are marked with their place.
 * Most tests go through `build`, which shortens the inserted parts so that whole pages can be
 * compared as text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_WEB_PAGE_FRAME_BYTES } from '../../../config/contracts/web-page.ts';
import { buildWebPageFrameDocument } from './frame-document.ts';

const colours = { selection: '#000', handle: '#000', handleBorder: '#000' };
/**
 * The script becomes [bridge], the base shows its address alone, and the marks are dropped. What
 * remains has to equal the page as it was given, apart from tags that are taken out on purpose.
 */
const build = (html: string, sourceUrl = 'https://site.test/a/') =>
  buildWebPageFrameDocument(html, { channel: 'c', sourceUrl, ...colours }, 'BRIDGE')
    .replace(/<script data-fbo-web-ui="bridge">.*?<\/script>/s, '[bridge]')
    .replaceAll(/ data-fbo-at="\d+"/g, '')
    .replace(/<base data-fbo-web-ui="base" href="(.*?)">/, '[base $1]');

test('the script comes last in the body, and the base first in the head', () => {
  // The last page has a base of its own. Its "/b/" is resolved against the source address, and the
  // result stands in front, since a browser goes by the first base.
  const cases: [page: string, built: string][] = [
    [
      '<html><head lang="x"><title>T</title></head><body>B</body></html>',
      '<html><head lang="x">[base https://site.test/a/]<title>T</title></head><body>B[bridge]</body></html>',
    ],
    // No tag, only text that looks like one.
    [
      '<head></head><script>x = "</body>"</script><!-- </body> -->B</BODY >',
      '<head>[base https://site.test/a/]</head><script>x = "</body>"</script><!-- </body> -->B[bridge]</BODY >',
    ],
    // In front of the doctype it would change how the page is laid out.
    ['<!DOCTYPE html><p>B', '<!DOCTYPE html>[base https://site.test/a/]<p>B[bridge]'],
    ['<p>B', '[base https://site.test/a/]<p>B[bridge]'],
    ['<p title="</body>" lang=a>B', '[base https://site.test/a/]<p title="</body>" lang=a>B[bridge]'],
    ['<head><base href="/b/"></head>', '<head>[base https://site.test/b/]<base href="/b/"></head>[bridge]'],
  ];
  for (const [page, built] of cases) assert.equal(build(page), built);
});

test('a page gives the frame no orders', () => {
  // Covers names in capitals and values without quotes. The meta with a plain name has to stay.
  const page = `<p><meta http-equiv="Content-Security-Policy" content="x"><meta name="a"><META http-equiv=refresh content=9><b>`;
  assert.equal(build(page, ''), '<p><meta name="a"><b>[bridge]');
});

test('nothing of the settings ends a tag or the script', () => {
  // The source address is written into an attribute, so its ampersand, quote and angle bracket
  // must come out as entities.
  assert.equal(build('<p>', 'https://a.test/?a&b"<'), '[base https://a.test/?a&amp;b&quot;&lt;]<p>[bridge]');
  assert.equal(build('<p>', ''), '<p>[bridge]');
  const config = { channel: '</script><!--', sourceUrl: '', ...colours };
  // Two pieces mean a single closing tag, the script's own: the one within the channel was
  // escaped.
  assert.equal(buildWebPageFrameDocument('', config, '').split('</script>').length, 2);
});

test('a page made to take for ever is built at once', { timeout: 20_000 }, () => {
  // About two million characters for each beginning that is never finished or closed. Nothing is
  // compared; the time limit for all of them together is the test.
  for (const part of ['<', '<a ', '<a b = "', "<a b='c'", '<a b ', '<script ', '<script>', '<!--', '</body'])
    build(part.repeat(2_000_000 / part.length));
});

test('each element that can be picked knows its place in the text, as far as there is room', () => {
  // A ">" within quotes doesn't end the tag, the title can't be picked, and the <i> stands in a
  // comment. The places count in the page as given, not as built, so they are looked up in `html`.
  const page = `<!doctype html><title>a</title><p lang='>'>a<br/><!-- <i> --><b>b</b>`;
  const placesOf = (html: string) =>
    [
      ...buildWebPageFrameDocument(html, { channel: 'c', sourceUrl: '', ...colours }, '').matchAll(
        / data-fbo-at="(\d+)"/g,
      ),
    ].map(([, at]) => html.slice(Number(at)).slice(0, 3));
  assert.deepEqual(placesOf(page), ['<p ', '<br', '<b>']);
  const full = '<b>b</b>'.repeat(2 ** 18);
  const built = buildWebPageFrameDocument(full, { channel: 'c', sourceUrl: '', ...colours }, '');
  // The lower bound shows that marks are set until the next one doesn't fit; here one takes at
  // most 22 characters.
  assert.ok(built.length <= MAX_WEB_PAGE_FRAME_BYTES && built.length > MAX_WEB_PAGE_FRAME_BYTES - 100);
});

test('a page that stands still names our script, and connects to nobody ahead', () => {
  // The nonce expected below is the channel. In a page that stands still, links are taken out
  // altogether.
  const page = '<head><link rel="preconnect" href="//secret.evil.test"></head><script>x</script>';
  const config = { channel: 'c', sourceUrl: '', ...colours };
  const built = buildWebPageFrameDocument(page, config, 'BRIDGE', true);
  assert.match(built, /<script data-fbo-web-ui="bridge" nonce="c">/);
  assert.doesNotMatch(built, /preconnect/);
});
