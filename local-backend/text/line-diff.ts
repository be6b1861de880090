// Two texts compared line by line, as change blocks for people and agents to read.
import {
  coarseLineHunk,
  commonEnds,
  type LineHunk,
  myersLineHunks,
  newEnd,
  oldEnd,
  spanningHunk,
} from './line-hunks.ts';
import { countLineFeeds } from './text-positions.ts';
import { coalesceBlankGapHunks, rendersAlike, whitespaceInsensitiveKey } from './white-space-changes.ts';

/** Both sides of a change together; beyond this, it is not looked at as a cut. */
export const DELETE_ONLY_CLASSIFY_MAX_CHARS = 256 * 1024;

/** "retained" lines are what a cut left of the lines it went through. Line numbers begin at 1. */
export interface LineDiffLine {
  /**
   * `context` lines carry both numbers, `del` just the old one, `add` and `retained` just the new
   * one.
   */
  kind: 'context' | 'del' | 'add' | 'retained';
  oldLine?: number;
  newLine?: number;
  text: string;
}

export interface DeletionOnlyChange {
  /**
   * The first and the last may be pieces of lines, as the cut can start and stop inside them.
   */
  deletedLines: LineDiffLine[];
  retainedLines: LineDiffLine[];
}

/** One change block. Its starts begin at 1, and its counts cover the context lines too. */
export interface LineDiffHunk extends LineHunk {
  lines: LineDiffLine[];
}

export interface LineDiffOptions {
  ignoreWhitespace?: boolean;
  coalesceBlankGaps?: boolean;
  /**
   * Unchanged lines to show on each side of a change; a negative number counts as 0.
   */
  contextLines?: number;
  /**
   * Limits blocks, not changes, as one block may hold several changes. It is 50 when not given.
   */
  maxHunks?: number;
  hunkOffset?: number;
}

export interface LineDiffResult {
  hunks: LineDiffHunk[];
  /** Change blocks, added and removed lines of the whole diff, whatever part of it `hunks` holds. */
  total: number;
  /**
   * A cut adds nothing here, since its retained lines are old text: `abc def` becoming `abc`
   * counts no added and one removed line.
   */
  addedLines: number;
  removedLines: number;
  truncated: boolean;
  /** The texts are too far apart for an exact diff. */
  coarse: boolean;
}

interface Change {
  hunk: LineHunk;
  /**
   * Null when the change is to be shown as removed and added lines.
   */
  cut: DeletionOnlyChange | null;
}

export function computeLineDiffHunks(
  oldText: string,
  newText: string,
  options: LineDiffOptions = {},
): LineDiffResult {
  const { ignoreWhitespace = false, coalesceBlankGaps = false, maxHunks = 50, hunkOffset = 0 } = options;
  const contextLines = Math.max(0, options.contextLines ?? 0);
  const oldLines = linesOf(oldText);
  const newLines = linesOf(newText);
  // Keys serve the comparison alone. There is one for each line, in the same order, so hunks found
  // on keys index the real lines too.
  const keysOf = (lines: string[]) => (ignoreWhitespace ? lines.map(whitespaceInsensitiveKey) : lines);
  const [oldKeys, newKeys] = [keysOf(oldLines), keysOf(newLines)];

  const exact = myersLineHunks(oldKeys, newKeys);
  // Null means too far apart, whereas an empty list means no difference, so a test for emptiness
  // would not do.
  const coarse = exact === null;
  let hunks = exact ?? [coarseLineHunk(oldKeys, newKeys)!];
  if (!coarse && coalesceBlankGaps) hunks = coalesceBlankGapHunks(hunks, oldLines, newLines);
  // Grouping comes before the white space filter, which drops whole groups. `total` and the page
  // offset therefore count just the blocks that are left.
  const groups = groupAdjacentHunks(hunks, contextLines)
    .filter((group) => !ignoreWhitespace || !rendersAlike(group, oldLines, newLines))
    .map((group) => changesOf(group, oldLines, newLines, coarse));

  // Taken from all groups before the page is cut, so the sums don't depend on the page.
  const changes = groups.flat();
  // A negative offset would make `slice` count from the end.
  const offset = Math.max(0, hunkOffset);
  const page = groups.slice(offset, offset + Math.max(0, maxHunks));
  return {
    hunks: page.map((group) => changeBlock(group, oldLines, newLines, contextLines)),
    total: groups.length,
    truncated: offset + page.length < groups.length,
    coarse,
    addedLines: changes.reduce((sum, { hunk, cut }) => sum + (cut ? 0 : hunk.newCount), 0),
    removedLines: changes.reduce(
      (sum, { hunk, cut }) => sum + (cut?.deletedLines.length ?? hunk.oldCount),
      0,
    ),
  };
}

/** Changes so close that their context lines meet belong into one block. */
export function groupAdjacentHunks(hunks: readonly LineHunk[], contextLines: number): LineHunk[][] {
  const groups: LineHunk[][] = [];
  for (const hunk of hunks) {
    const group = groups.at(-1);
    // The difference is the number of unchanged lines between the two changes. Each change can
    // claim `contextLines` of them, so with 3 a gap of 6 joins and a gap of 7 does not.
    if (group && hunk.oldStart - oldEnd(group.at(-1)!) <= 2 * contextLines) group.push(hunk);
    else groups.push([hunk]);
  }
  return groups;
}

/** Recognises a change that only takes one stretch out of the text, which may begin and end inside lines. */
export function classifyDeletionOnlyChange(
  hunk: LineHunk,
  oldLines: readonly string[],
  newLines: readonly string[],
): DeletionOnlyChange | null {
  // With one side empty there is nothing to search for: the hunk is whole lines added or whole
  // lines removed.
  if (hunk.oldCount === 0 || hunk.newCount === 0) return null;
  const before = joinWithin(oldLines, hunk.oldStart, oldEnd(hunk), DELETE_ONLY_CLASSIFY_MAX_CHARS);
  if (before === null) return null;
  // The limit is for both sides together, so the new side gets what the old one left.
  const budget = DELETE_ONLY_CLASSIFY_MAX_CHARS - before.length;
  const after = joinWithin(newLines, hunk.newStart, newEnd(hunk), budget);
  if (after === null || after.length >= before.length) return null;
  const { prefix, suffix } = commonEnds(before, after);
  // The common start and end must make up the whole new text, or something was added as well. For
  // `one two three` and `one three` that is 5 + 4 = 9, the full length, so it is a cut.
  if (prefix + suffix !== after.length) return null;

  // Line feeds in the common start tell how many lines below the hunk's first one the cut begins;
  // the 1 turns the index into a line number.
  const firstLine = hunk.oldStart + countLineFeeds(before, 0, prefix) + 1;
  const deleted = before.slice(prefix, before.length - suffix).split('\n');
  const retained = newLines.slice(hunk.newStart, newEnd(hunk));
  return {
    deletedLines: deleted.map((text, index) => ({ kind: 'del', oldLine: firstLine + index, text })),
    retainedLines: retained.map((text, index) => ({
      kind: 'retained',
      newLine: hunk.newStart + index + 1,
      text,
    })),
  };
}

function linesOf(text: string): string[] {
  // Splitting an empty text gives one empty line, which would show up as removed when text is put
  // into an empty document.
  return text === '' ? [] : text.split('\n');
}

function changesOf(
  group: readonly LineHunk[],
  oldLines: readonly string[],
  newLines: readonly string[],
  coarse: boolean,
): Change[] {
  const classified = (hunk: LineHunk) => ({
    hunk,
    cut: coarse ? null : classifyDeletionOnlyChange(hunk, oldLines, newLines),
  });
  // The group is tried as one cut first, with the unchanged lines between its changes included.
  // Only if that fails is each change judged by itself; a lone change has been judged already.
  const whole = classified(spanningHunk(group[0]!, group.at(-1)!));
  return whole.cut || group.length === 1 ? [whole] : group.map(classified);
}

function changeBlock(
  changes: readonly Change[],
  oldLines: readonly string[],
  newLines: readonly string[],
  contextLines: number,
): LineDiffHunk {
  const first = changes[0]!.hunk;
  const last = changes.at(-1)!.hunk;
  // A start that counts from 0 is also the number of lines before it, so the context ends where
  // the shorter side begins and its lines still pair up.
  const leading = Math.min(contextLines, first.oldStart, first.newStart);
  const trailing = Math.min(contextLines, oldLines.length - oldEnd(last), newLines.length - newEnd(last));
  /** Under a comparison that ignores white space the two sides may differ here: the old one is shown. */
  const context = (oldStart: number, newStart: number, count: number) =>
    oldLines.slice(oldStart, oldStart + count).map(
      (text, index): LineDiffLine => ({
        kind: 'context',
        oldLine: oldStart + index + 1,
        newLine: newStart + index + 1,
        text,
      }),
    );

  // Joined with `flat`, because spreading a very long block into the arguments of a call can
  // exceed what the engine takes.
  const lines = [
    context(first.oldStart - leading, first.newStart - leading, leading),
    ...changes.flatMap(({ hunk, cut }, index) => {
      // The first change stands in as its own predecessor with a gap of 0, so it gets no context
      // here; the `leading` lines cover that.
      const before = changes[index - 1]?.hunk ?? hunk;
      const gap = before === hunk ? 0 : hunk.oldStart - oldEnd(before);
      return [
        context(oldEnd(before), newEnd(before), gap),
        ...(cut ? [cut.deletedLines, cut.retainedLines] : replacedLines(hunk, oldLines, newLines)),
      ];
    }),
    context(oldEnd(last), newEnd(last), trailing),
  ].flat();

  const { oldStart, oldCount, newStart, newCount } = spanningHunk(first, last);
  return {
    oldStart: oldStart - leading + 1,
    oldCount: leading + oldCount + trailing,
    newStart: newStart - leading + 1,
    newCount: leading + newCount + trailing,
    lines,
  };
}

function replacedLines(
  hunk: LineHunk,
  oldLines: readonly string[],
  newLines: readonly string[],
): LineDiffLine[][] {
  const removed = oldLines.slice(hunk.oldStart, oldEnd(hunk));
  const added = newLines.slice(hunk.newStart, newEnd(hunk));
  return [
    removed.map((text, index) => ({ kind: 'del', oldLine: hunk.oldStart + index + 1, text })),
    added.map((text, index) => ({ kind: 'add', newLine: hunk.newStart + index + 1, text })),
  ];
}

function joinWithin(lines: readonly string[], start: number, end: number, budget: number): string | null {
  // Starts at -1 because there is one line feed fewer than there are lines: `ab` and `c` bring it
  // to 2, then 4, the length of the joined text.
  let length = -1;
  for (let index = start; index < end; index += 1) {
    length += lines[index]!.length + 1;
    // Gives up before anything is joined, so a huge change never becomes one big string.
    if (length > budget) return null;
  }
  return lines.slice(start, end).join('\n');
}
