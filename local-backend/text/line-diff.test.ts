/*
 * Checks the line diff as its readers get it: which lines a block shows, how near changes join,
 * how paging leaves the totals alone, and when an exact diff gives way to one coarse block. The
 * table of cases compares blocks flattened to short strings, one list for each block, while the
 * later tests look at starts, counts and flags directly. One test calls the hunk finder itself,
 * because its choice among equally short scripts decides what the blocks look like.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { computeLineDiffHunks, type LineDiffOptions } from './line-diff.ts';
import { myersLineHunks } from './line-hunks.ts';

/**
 * The index makes the lines of one call all different, so none can match another by chance.
 */
const numbered = (count: number, name: string) =>
  Array.from({ length: count }, (_, index) => `${name}${index}`);

/** Each block as its lines: "-1 text" removed, "+1 text" added, "=1 text" retained, " 1:1 text" unchanged. */
function shown(oldText: string, newText: string, options?: LineDiffOptions): string[][] {
  const signs = { del: '-', add: '+', retained: '=', context: ' ' };
  return computeLineDiffHunks(oldText, newText, options).hunks.map(({ lines }) =>
    lines.map(
      ({ kind, oldLine, newLine, text }) =>
        `${signs[kind]}${[oldLine, newLine].filter((line) => line !== undefined).join(':')} ${text}`,
    ),
  );
}

test('the shortest script prefers to delete first', () => {
  // Adding `b` in front and deleting the old `b` at the end would take two steps as well; the
  // expected script deletes `a` first.
  assert.deepEqual(myersLineHunks(['a', 'b'], ['b', 'a']), [
    { oldStart: 0, oldCount: 1, newStart: 0, newCount: 0 },
    { oldStart: 2, oldCount: 0, newStart: 1, newCount: 1 },
  ]);
});

test('changes are shown as a reader would describe them', () => {
  const ignoreWhitespace = { ignoreWhitespace: true };
  // `one two three` and `one three` share the start `one t` and the end `hree`, which leaves `wo
  // t` as the piece cut out.
  const cases: [string, string, string[][], LineDiffOptions?][] = [
    ['a\nb', 'a\nb', []],
    ['', 'a\nb', [['+1 a', '+2 b']]],
    ['x', 'y', [['-1 x', '+1 y']]],
    ['x\r\ny', 'x\ny', [['-1 \r', '=1 x']]],
    // Cuts go by the longest common start.
    ['abc def', 'abc', [['-1  def', '=1 abc']]],
    ['one two three', 'one three', [['-1 wo t', '=1 one three']]],
    ['head\na b\nc d\ntail', 'head\na d\ntail', [['-2 b', '-3 c ', '=2 a d']]],
    // White space that a reader does not see.
    ['a  b \n|--|:--|', 'a b\n| - | :---- |', [], ignoreWhitespace],
    ['a', '  a', [['-1 a', '+1   a']], ignoreWhitespace],
    ['a\nb', 'a\nb\n', [], ignoreWhitespace],
    ['a\n\nb', 'a\n\n\nb', [], ignoreWhitespace],
    ['a\n\nb', 'a\nb', [['-2 ']], ignoreWhitespace],
    // Gaps between changes.
    ['a\n\nb', 'c\n\nd', [['-1 a', '-2 ', '-3 b', '+1 c', '+2 ', '+3 d']], { coalesceBlankGaps: true }],
    [
      'a\n\n\n\nb',
      'c\n\n\n\nd',
      [
        ['-1 a', '+1 c'],
        ['-5 b', '+5 d'],
      ],
      { coalesceBlankGaps: true },
    ],
    [
      'a\nm\nb\nn',
      'a2\nm\nb2\nn',
      [['-1 a', '+1 a2', ' 2:2 m', '-3 b', '+3 b2', ' 4:4 n']],
      { contextLines: 1 },
    ],
  ];
  for (const [oldText, newText, expected, options] of cases) {
    assert.deepEqual(shown(oldText, newText, options), expected, JSON.stringify([oldText, newText]));
  }
});

test('blocks join when their context lines meet', () => {
  const between = (count: number) => numbered(count, 'same').join('\n');
  const blocks = (count: number) =>
    computeLineDiffHunks(`a\n${between(count)}\nb`, `c\n${between(count)}\nd`, { contextLines: 3 }).hunks;
  // Six unchanged lines are three of context for each change, so the two blocks touch and become
  // one.
  assert.equal(blocks(6).length, 1);
  assert.deepEqual(
    blocks(7).map(({ oldStart, oldCount }) => [oldStart, oldCount]),
    [
      [1, 4],
      [6, 4],
    ],
  );
});

test('the counts cover the whole diff, its blocks only the page asked for', () => {
  const oldText = numbered(9, 'l').join('\n');
  const newText = oldText.replace('l1', 'x').replace('l4', 'x\nx').replace('l7', 'x');
  const page = (hunkOffset: number) => {
    const { hunks, ...rest } = computeLineDiffHunks(oldText, newText, { maxHunks: 1, hunkOffset });
    return { ...rest, starts: hunks.map((hunk) => hunk.oldStart) };
  };
  const whole = { total: 3, coarse: false, addedLines: 4, removedLines: 3 };
  assert.deepEqual(page(1), { ...whole, truncated: true, starts: [5] });
  assert.deepEqual(page(2), { ...whole, truncated: false, starts: [8] });
  // A page past the end is empty and not truncated, while the totals stay.
  assert.deepEqual(page(3), { ...whole, truncated: false, starts: [] });
});

test('texts too far apart become one block', () => {
  const diff = (count: number) =>
    computeLineDiffHunks(numbered(count, 'a').join('\n'), numbered(count, 'b').join('\n'));
  // A thousand lines removed and a thousand added still get an exact diff; one more on each side
  // does not.
  assert.equal(diff(1000).coarse, false);
  const { coarse, total, hunks } = diff(1001);
  assert.deepEqual([coarse, total, hunks[0]?.lines.length], [true, 1, 2002]);
  // Also when the block has more lines than a call takes arguments.
  assert.equal(diff(200_000).hunks[0]?.lines.length, 400_000);
});
