/*
 * Runs the link patterns, the scan for code spans and the count of columns over small tables of
 * texts and expected answers. The text is passed as the assertion message, so a failing row names
 * itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isEscapedAt,
  isInsideInlineCode,
  MARKDOWN_LINK_AT_END,
  MARKDOWN_LINK_PATTERN,
  textColumnWidth,
} from './markdown-rules.ts';

test('links are recognised with straight and Chinese quotes around their title', () => {
  // A string is the title found, undefined a link without a title, and null a text that does not
  // end in a link.
  const cases: [text: string, title: string | undefined | null][] = [
    ['[a](b)', undefined],
    ['[a](b "c")', 'c'],
    ["[a](b 'c')", 'c'],
    ['[a](b “c”)', 'c'],
    ['[a](b ‘c’)', 'c'],
    ['[a](b(1)c)', undefined],
    [`[a](b "c')`, null],
    ['[a](b c)', null],
    ['[a](b((1)))', null],
    ['[a](b) ', null],
  ];
  for (const [text, title] of cases) {
    const groups = MARKDOWN_LINK_AT_END.exec(text)?.groups;
    assert.equal(groups ? (groups.straight ?? groups.double ?? groups.single) : null, title, text);
  }
  assert.equal([...'[a](b) and [c](d “e”)'.matchAll(MARKDOWN_LINK_PATTERN)].length, 2);
});

test('a long text without a link is looked through quickly', () => {
  const started = process.cpuUsage();
  // The closing parenthesis is missing, so the match must fail after 5000 groups. CPU time is
  // counted in microseconds: the bound is half a second.
  MARKDOWN_LINK_AT_END.test(`[a](${'b(c)'.repeat(5000)}`);
  assert.ok(process.cpuUsage(started).user < 500_000);
});

test('backticks open and close code spans of their own length', () => {
  const cases: [text: string, inside: boolean][] = [
    ['`a', true],
    ['`a`', false],
    ['\\`a', false],
    ['\\\\`a', true],
    ['``a`b', true],
    ['``a``', false],
    ['`a\\`', false],
  ];
  for (const [text, inside] of cases) assert.equal(isInsideInlineCode(text, text.length), inside, text);
  assert.equal(isEscapedAt('\\\\\\a', 3), true);
});

test('tabs reach to the next stop', () => {
  // After `ab` a tab adds 4 - 2 = 2 columns; after `abcd` it adds a full 4, giving 8.
  assert.deepEqual(['\tab', 'ab\t', '画\t', 'abcd\t'].map(textColumnWidth), [6, 4, 4, 8]);
});
