// Which lines of one text must be replaced to get another, by the shortest edit script.

/** The largest number of inserted and deleted lines that is searched for. */
export const MYERS_MAX_D = 2000;

/** Replaces `oldCount` lines from `oldStart` by `newCount` lines from `newStart`. Indexes begin at 0. */
export interface LineHunk {
  oldStart: number;
  oldCount: number;
  newStart: number;
  newCount: number;
}

/** Null when the texts are further apart than the search goes. */
export function myersLineHunks(oldLines: readonly string[], newLines: readonly string[]): LineHunk[] | null {
  const { prefix, oldMiddle, newMiddle } = differingMiddles(oldLines, newLines);
  if (oldMiddle === 0 && newMiddle === 0) return [];
  const whole = { oldStart: prefix, oldCount: oldMiddle, newStart: prefix, newCount: newMiddle };
  if (oldMiddle === 0 || newMiddle === 0) return [whole];

  const numbers = new Map<string, number>();
  const numbered = (lines: readonly string[], count: number) =>
    Int32Array.from({ length: count }, (_, index) => {
      const line = lines[prefix + index]!;
      const number = numbers.get(line) ?? numbers.size;
      numbers.set(line, number);
      return number;
    });
  const passes = furthestPoints(numbered(oldLines, oldMiddle), numbered(newLines, newMiddle));
  return passes && hunksOnPath(passes, oldMiddle, newMiddle, prefix);
}

/** Everything between the first and the last differing line. Null when none differs. */
export function coarseLineHunk(oldLines: readonly string[], newLines: readonly string[]): LineHunk | null {
  const { prefix, oldMiddle, newMiddle } = differingMiddles(oldLines, newLines);
  if (oldMiddle === 0 && newMiddle === 0) return null;
  return { oldStart: prefix, oldCount: oldMiddle, newStart: prefix, newCount: newMiddle };
}

export const oldEnd = ({ oldStart, oldCount }: LineHunk): number => oldStart + oldCount;
export const newEnd = ({ newStart, newCount }: LineHunk): number => newStart + newCount;

/** From the start of one hunk to the end of a later one, with everything between. */
export function spanningHunk(first: LineHunk, last: LineHunk): LineHunk {
  const { oldStart, newStart } = first;
  return { oldStart, oldCount: oldEnd(last) - oldStart, newStart, newCount: newEnd(last) - newStart };
}

/** How far two lists or texts agree from the start, and then from the end without reaching into the start. */
export function commonEnds(left: ArrayLike<unknown>, right: ArrayLike<unknown>) {
  const shorter = Math.min(left.length, right.length);
  let prefix = 0;
  while (prefix < shorter && left[prefix] === right[prefix]) prefix += 1;
  let suffix = 0;
  while (suffix < shorter - prefix && left[left.length - 1 - suffix] === right[right.length - 1 - suffix]) {
    suffix += 1;
  }
  return { prefix, suffix };
}

function differingMiddles(oldLines: readonly string[], newLines: readonly string[]) {
  const { prefix, suffix } = commonEnds(oldLines, newLines);
  const ends = prefix + suffix;
  return { prefix, oldMiddle: oldLines.length - ends, newMiddle: newLines.length - ends };
}

/**
 * One row for each number of edits d, up to the one that reaches both ends: the furthest old line reached on each
 * diagonal (old index minus new index) from -d to d in steps of two.
 */
function furthestPoints(oldLines: Int32Array, newLines: Int32Array): Int32Array[] | null {
  const passes: Int32Array[] = [];
  const maxDistance = Math.min(oldLines.length + newLines.length, MYERS_MAX_D);
  for (let distance = 0; distance <= maxDistance; distance += 1) {
    const pass = new Int32Array(distance + 1);
    const before = passes.at(-1);
    passes.push(pass);
    for (let index = 0; index <= distance; index += 1) {
      let x = before ? nextStep(before, index).x : 0;
      let y = x - (2 * index - distance);
      while (x < oldLines.length && y < newLines.length && oldLines[x] === newLines[y]) {
        x += 1;
        y += 1;
      }
      pass[index] = x;
      if (x >= oldLines.length && y >= newLines.length) return passes;
    }
  }
  return null;
}

/** The step onto a diagonal from the pass before: an insertion only when it reaches further than a deletion. */
function nextStep(before: Int32Array, index: number): { isInsertion: boolean; x: number } {
  const isInsertion = index === 0 || (index !== before.length && before[index - 1]! < before[index]!);
  return { isInsertion, x: isInsertion ? before[index]! : before[index - 1]! + 1 };
}

/** Walks the shortest path back from its end. Steps with no equal line between them are one hunk. */
function hunksOnPath(
  passes: readonly Int32Array[],
  oldCount: number,
  newCount: number,
  offset: number,
): LineHunk[] {
  const hunks: LineHunk[] = [];
  let x = oldCount;
  let y = newCount;
  for (let distance = passes.length - 1; distance > 0; distance -= 1) {
    const diagonal = x - y;
    const step = nextStep(passes[distance - 1]!, (diagonal + distance) / 2);
    let hunk = hunks.at(-1);
    if (!hunk || x > step.x) {
      hunk = { oldStart: 0, oldCount: 0, newStart: 0, newCount: 0 };
      hunks.push(hunk);
    }
    x = step.x;
    y = step.x - diagonal;
    if (step.isInsertion) {
      y -= 1;
      hunk.newCount += 1;
    } else {
      x -= 1;
      hunk.oldCount += 1;
    }
    hunk.oldStart = offset + x;
    hunk.newStart = offset + y;
  }
  return hunks.reverse();
}
