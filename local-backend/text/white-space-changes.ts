// Which changes of white space a reader of a diff would not see.
import { type LineHunk, newEnd, oldEnd, spanningHunk } from './line-hunks.ts';

export const BLANK_GAP_COALESCE_MAX_LINES = 2;

export const isBlank = (line: string): boolean => line.trim() === '';

/** Equal for two lines that differ in the width of their gaps only. The indent counts. */
export function whitespaceInsensitiveKey(line: string): string {
  let end = line.length;
  while (end > 0 && isSpaceOrTab(line[end - 1])) end -= 1;
  let indent = 0;
  while (indent < end && isSpaceOrTab(line[indent])) indent += 1;
  const rest = line.slice(indent, end);
  // The rows that separate a table's head from its body are as wide as their author likes.
  const key = /^[\s|:-]+$/.test(rest)
    ? rest.replace(/\s+/g, '').replace(/-{2,}/g, '-')
    : rest.replace(/[ \t]{2,}/g, ' ');
  return line.slice(0, indent) + key;
}

/** Joins changes that only a blank line or two keeps apart: to a reader they are one. */
export function coalesceBlankGapHunks(
  hunks: readonly LineHunk[],
  oldLines: readonly string[],
  newLines: readonly string[],
): LineHunk[] {
  const merged: LineHunk[] = [];
  for (const hunk of hunks) {
    const last = merged.at(-1);
    const isJoined =
      last !== undefined &&
      hunk.oldStart - oldEnd(last) <= BLANK_GAP_COALESCE_MAX_LINES &&
      oldLines.slice(oldEnd(last), hunk.oldStart).every(isBlank) &&
      !changesOnlyBlanks(last, oldLines, newLines) &&
      !changesOnlyBlanks(hunk, oldLines, newLines);
    if (isJoined) merged[merged.length - 1] = spanningHunk(last, hunk);
    else merged.push({ ...hunk });
  }
  return merged;
}

/** Whether a group of changes only lengthens or shortens runs of blank lines, which all look like one. */
export function rendersAlike(
  group: readonly LineHunk[],
  oldLines: readonly string[],
  newLines: readonly string[],
): boolean {
  if (!group.every((hunk) => changesOnlyBlanks(hunk, oldLines, newLines))) return false;
  const { oldStart, oldCount, newStart, newCount } = spanningHunk(group[0]!, group.at(-1)!);
  const oldShape = blankShape(oldLines, oldStart, oldStart + oldCount);
  const newShape = blankShape(newLines, newStart, newStart + newCount);
  if (oldStart + oldCount >= oldLines.length - 1 && newStart + newCount >= newLines.length - 1) {
    for (const shape of [oldShape, newShape]) if (shape.at(-1) === '') shape.pop();
  }
  return oldShape.length === newShape.length && oldShape.every((line, index) => line === newShape[index]);
}

function changesOnlyBlanks(
  hunk: LineHunk,
  oldLines: readonly string[],
  newLines: readonly string[],
): boolean {
  return (
    oldLines.slice(hunk.oldStart, oldEnd(hunk)).every(isBlank) &&
    newLines.slice(hunk.newStart, newEnd(hunk)).every(isBlank)
  );
}

/** The lines of a range and one neighbour on each side, every run of blank ones as one empty entry. */
function blankShape(lines: readonly string[], start: number, end: number): string[] {
  const shape: string[] = [];
  for (const line of lines.slice(Math.max(0, start - 1), end + 1)) {
    if (!isBlank(line)) shape.push(whitespaceInsensitiveKey(line));
    else if (shape.at(-1) !== '') shape.push('');
  }
  return shape;
}

function isSpaceOrTab(character: string | undefined): boolean {
  return character === ' ' || character === '\t';
}
