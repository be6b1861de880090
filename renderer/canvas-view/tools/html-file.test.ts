/*
 * Checks requireHtmlFile at its size limit, and for wrong endings, empty files, wrong encodings
 * and text without a page tag.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requireHtmlFile } from './html-file.ts';

test('only readable pages of up to 2 MiB are taken', async () => {
  // The padding is one byte per letter in UTF-8, so the length is also the file's size.
  const page = (length: number) => '<p>'.padEnd(length, 'a');
  // A third member is the expected code; without it the file must pass. UTF-16 text fails by its
  // zero bytes, and "<part>" because a space or ">" must follow the "p".
  const cases: [BlobPart, string, string?][] = [
    [page(2 * 1024 * 1024), 'a.HTML'],
    ['<!DOCTYPE html>', 'a.htm'],
    [page(2 * 1024 * 1024 + 1), 'a.html', 'WEB_PAGE_HTML_SIZE_INVALID'],
    ['<p>a', 'a.txt', 'WEB_PAGE_HTML_SIZE_INVALID'],
    ['', 'a.html', 'WEB_PAGE_HTML_SIZE_INVALID'],
    [Buffer.from('<p>a</p>', 'utf16le'), 'a.html', 'WEB_PAGE_HTML_INVALID'],
    [Uint8Array.of(0xff, 0xfe, 0x3c), 'a.html', 'WEB_PAGE_HTML_INVALID'],
    ['<part>', 'a.html', 'WEB_PAGE_HTML_INVALID'],
  ];
  for (const [content, name, message] of cases) {
    const checked = requireHtmlFile(new File([content], name));
    if (message) await assert.rejects(checked, { message }, name);
    else await checked;
  }
});
