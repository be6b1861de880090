/*
 * Checks the path from markdown source to rendered text and back to source offsets. Tables of
 * cases pin the normalized text and its offset map, then the source range or failure that a marked
 * passage resolves to. The last test feeds very long single lines to the map builder, to catch
 * deep recursion and superlinear scanning.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type RenderedAnchor, resolveRenderedAnchorToSource } from './markdown-anchors.ts';
import { buildMarkdownNormalizeMap } from './markdown-map.ts';

test('a source reads as it is rendered', () => {
  const cases: [source: string, rendered: string][] = [
    ['Hello **world**', 'Hello world'],
    ['[site](a.md) now', 'site now'],
    ['[a [b](c) ![p](q)](d) [e] (f)', 'a b [e] (f)'],
    ['see ![alt [x]](p(1).png) here', 'see here'],
    ['| a | b |\n|---|:-:|\n| c | d |', ' a b c d '],
    ['## Title\nBody', 'Title Body'],
    ['> > - [x] done\n1) next\n***\n* it *is*', 'done next it is'],
    ['*a* and *b', 'a and *b'],
    ['snake_case_name __bold__ ~~gone~~ ~x~', 'snake_case_name bold gone ~x~'],
    ['```js\ncode  *x*\n~~~\ntail', 'code *x* tail'],
    ['a\\*b \\q', 'a*b \\q'],
    ['one<BR />two<br>three', 'one two three'],
    ['a\r\nb', 'a\r b'],
    ['', ''],
  ];
  for (const [source, rendered] of cases) {
    const { normalized, normToRaw, synthetic } = buildMarkdownNormalizeMap(source);
    assert.equal(normalized, rendered, source);
    for (let at = 0; at < normalized.length; at += 1) {
      // In "Hello **world**" the "w" is at 6 in the normalized text and at 8 in the source.
      // Synthetic spaces are skipped because their offset points at markup, such as a pipe or a
      // line feed.
      if (!synthetic[at]) assert.equal(source[normToRaw[at]!], normalized[at], `${source} at ${at}`);
    }
  }
});

test('a marked passage leads to its source', () => {
  const cases: [
    source: string,
    anchor: RenderedAnchor,
    found: string | [start: number, text: string, occurrence?: number],
  ][] = [
    ['Hello **world**', { exact: 'Hello  world' }, [0, 'Hello **world']],
    ['[site](a.md) now', { exact: 'site now' }, [1, 'site](a.md) now']],
    ['| a | b |', { exact: 'a b' }, [2, 'a | b']],
    ['## Title\nBody', { exact: 'Title Body' }, [3, 'Title\nBody']],
    ['x *code* y', { exact: '*code*' }, [3, 'code']],
    ['a\\*b', { exact: 'a*b' }, [0, 'a\\*b']],
    ['foo bar foo bar', { exact: 'bar', prefix: 'foo' }, 'ambiguous'],
    ['foo bar foo bar', { exact: 'bar', prefix: 'foo', occurrence: 1 }, [12, 'bar', 1]],
    ['foo bar foo bar', { exact: 'bar', prefix: 'foo', occurrence: 5 }, 'ambiguous'],
    ['one bar, two bar.', { exact: 'bar', prefix: 'two ', suffix: '.' }, [13, 'bar', 1]],
    // A context that fits nowhere is left out of account.
    ['one bar, two bar.', { exact: 'bar', prefix: 'three', suffix: ',' }, [4, 'bar']],
    ['a', { exact: ' \n ' }, 'not_found'],
    ['a', { exact: 'b' }, 'not_found'],
    ['a', { exact: '***' }, 'not_found'],
  ];
  for (const [source, anchor, found] of cases) {
    const answer = resolveRenderedAnchorToSource(source, buildMarkdownNormalizeMap(source), anchor);
    const label = JSON.stringify([source, anchor]);
    if (typeof found === 'string') {
      assert.equal(answer, found, label);
      continue;
    }
    // The occurrence counts the source text of the match, not the rendered passage, and is 0
    // unless a case says otherwise. The end is exclusive and stops after the last mapped
    // character, so "Hello **world" lacks its closing asterisks.
    const [start, sourceExact, occurrence = 0] = found;
    assert.deepEqual(answer, { start, end: start + sourceExact.length, sourceExact, occurrence }, label);
  }
});

test('no line is too deep or too odd to be read', () => {
  // One link inside another, 200,000 deep: a call per level would overflow the stack.
  const deep = `${'['.repeat(200_000)}x${'](y)'.repeat(200_000)}`;
  assert.equal(buildMarkdownNormalizeMap(deep).normalized, 'x');
  for (const unit of ['[', '![', '*', '\\', '<br', '> ', '- ', ' |-', '_ ']) {
    // The final "x" lets the table and thematic break patterns fail only at the very end of " |-"
    // and "_ " lines, where costly backtracking would show.
    const line = unit.repeat(100_000);
    const started = process.cpuUsage();
    buildMarkdownNormalizeMap(`${line}x`);
    // User CPU time is in microseconds, so the limit is one second, and waiting for other
    // processes does not count.
    assert.ok(process.cpuUsage(started).user < 1_000_000, `slow on "${unit}"`);
  }
});
