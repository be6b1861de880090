/*
 * Checks that linksOf keeps the distinct places within a page's own site, resolved against its
 * address, and that neither many links nor broken tags make it slow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linksOf } from './page-links.ts';

const page = new URL('https://lena.example/shop/');

test('a page names where it leads within its own site, each place once', () => {
  // The link called "Prices" is never closed, so its text runs on to the next closing tag and
  // takes in "Again". That second link to /about adds no entry, since the path is already known.
  const html = `<script>"<a href='/never'>"</script>
    <a class=x href="/about"><b>About</b>&nbsp;me</a> <A HREF='../contact#form'>Contact</A> <a href=prices?a=1&amp;b=2>Prices
    <a href="/about">Again</a> <a href="#top">Up</a> <a href="https://other.example/">Other</a>
    <a href="mailto:a@b.example">Mail</a> <a name="here">Here</a> <a href="https://[">Broken</a>`;
  assert.deepEqual(linksOf(html, page), [
    { text: 'About me', path: '/about' },
    { text: 'Contact', path: '/contact' },
    { text: 'Prices Again', path: '/shop/prices?a=1&b=2' },
  ]);
});

test('of many links the first ones are told, however long the page is', () => {
  const many = Array.from({ length: 50_000 }, (_, at) => `<a href="/${at}">${at}</a>`).join('');
  assert.equal(linksOf(many, page).length, 20);
  const begun = performance.now();
  // The single ">" at the end keeps the whole text in the search, which would otherwise stop at
  // the last tag.
  for (const piece of ['<a ', '<a href="/', '<a href =   ', '<a x="'])
    linksOf(`${piece.repeat(300_000)}>`, page);
  assert.ok(performance.now() - begun < 2000);
});
