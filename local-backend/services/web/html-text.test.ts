/*
 * Checks how markup from elsewhere is turned into plain text, and how a search request and its
 * feed are brought into shape. Pages go through readablePage, feeds through parseBingRss and
 * requests through normalizeRequest, each called directly and without a network. One test feeds in
 * huge malformed pages, where the time limit is the assertion.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readablePage } from './web-page-fetch-service.ts';
import { normalizeRequest, parseBingRss } from './web-search-service.ts';

test('a page becomes what it says, in lines', () => {
  // The number 1114112 is 0x110000, one past the last code point, so it must vanish, while x43
  // becomes "C".
  const html = `<!doctype html><title lang=en> A &amp; <b>B</b>\n&#x43;&#1114112; </title><style>p{}</style>
    <SCRIPT>if (a < b) hide()</SCRIPT ><h1>Head</h1>

    <p>One <i>two</i>&nbsp;<br/>three&AMP;</p><svg><text>drawn</text></svg><p>&lt;four&gt;`;
  const { title, content } = readablePage(html, 'text/html; charset=x', 1000);
  // Tags inside a title are kept as text here, whereas the content below loses them.
  assert.equal(title, 'A & <b>B</b> C');
  assert.equal(content, 'A & B \nC \nHead\nOne two \nthree&\n<four>');
  // The cut falls after ten characters of finished text, line breaks included.
  assert.equal(readablePage(html, 'text/html', 10).content, 'A & B \nC \n');
  // What isn't HTML keeps its tags and has no title. Just its white space is drawn together.
  const json = readablePage('{"a":\n  "<title>x</title>"}', 'application/json', 1000);
  assert.deepEqual(json, { title: '', content: '{"a": "<title>x</title>"}' });
});

test('a page made to take for ever is read at once', { timeout: 20_000 }, () => {
  // Openings that never close, about two million characters of each.
  for (const part of ['<', '<title ', '<svg ', '<script>', '<!--', '\n', '</title']) {
    readablePage(part.repeat(2_000_000 / part.length), 'text/html', 1000);
  }
});

test('a feed becomes a short list of what can be opened', () => {
  const item = (title: string, link: string, more = '') =>
    `<item><title>${title}</title><link>${link}</link>${more}</item>`;
  // The first item has no title and the second no web address, so neither uses up one of the two
  // places. "Three" is dropped by the limit.
  const feed = `<rss>
    ${item('', 'https://a.test/')}
    ${item('Local', 'file:///etc/passwd')}
    ${item('<![CDATA[One &amp;amp; more]]>', ' https://a.test/x?a=1&amp;b=2 ', '<DESCRIPTION>&lt;b&gt;Bold&lt;/b&gt;  words&#0000065;</DESCRIPTION><pubDate>Mon</pubDate>')}
    ${item('Two', 'http://b.test')}
    ${item('Three', 'http://c.test')}`;
  assert.deepEqual(parseBingRss(feed, 2), [
    { title: 'One & more', url: 'https://a.test/x?a=1&b=2', snippet: 'Bold wordsA', publishedAt: 'Mon' },
    { title: 'Two', url: 'http://b.test/', snippet: '' },
  ]);
});

test('a search asks for between one and ten results', () => {
  // Nothing and "many" give the usual 6, but an empty text counts like 0 and is raised to 1.
  const cases = [undefined, '', 0, 2.7, 25, 'many'];
  const counts = cases.map((maxResults) => normalizeRequest({ query: 'a', maxResults }).maxResults);
  assert.deepEqual(counts, [6, 1, 1, 2, 10, 6]);
  assert.equal(normalizeRequest({ query: ' a \n b ' }).query, 'a b');
  assert.throws(() => normalizeRequest({ query: ' ' }), { message: 'WEB_SEARCH_QUERY_REQUIRED' });
  // One character over the limit of 300.
  assert.throws(() => normalizeRequest({ query: 'a'.repeat(301) }), {
    message: 'WEB_SEARCH_QUERY_TOO_LONG:300',
  });
});
