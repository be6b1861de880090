// Turns an old and a new text into anchored edits that lead from the one to the other.
import {
  type AnchoredEditReceipt,
  type AnchoredTextEdit,
  applyPlacedEdits,
  type PlacedEdit,
} from './anchored-text-edits.ts';
import { coarseLineHunk, type LineHunk, myersLineHunks, newEnd, oldEnd } from './line-hunks.ts';
import { createOccurrenceCounter } from './text-positions.ts';

export const DIFF_EDIT_ID_PREFIX = 'agent-diff';

export interface AgentTextDiffPlan {
  edits: AnchoredTextEdit[];
  /** What applying the edits answered: they have been tried. */
  applied: AnchoredEditReceipt[];
}

/** One edit for each change, or one over all of them. Nothing when neither gives exactly the new text. */
export function planAgentTextDiffEdits(
  oldContent: string,
  newContent: string,
): AgentTextDiffPlan | undefined {
  if (oldContent === '' || newContent === oldContent) return undefined;
  const oldLines = oldContent.split('\n');
  const newLines = newContent.split('\n');
  const planFor = (hunks: readonly LineHunk[]): AgentTextDiffPlan | undefined => {
    const placed = hunksToAnchoredEdits(hunks, oldContent, oldLines, newLines);
    // An empty line holds no edit.
    if (placed.some(({ exact }) => exact === '')) return undefined;
    const trial = applyPlacedEdits(oldContent, placed, placed);
    if (!trial.ok || trial.content !== newContent) return undefined;
    return { edits: placed.map(({ from: _from, to: _to, ...edit }) => edit), applied: trial.applied };
  };
  const hunks = myersLineHunks(oldLines, newLines);
  const fine = hunks && planFor(hunks);
  // A single change is the whole difference already.
  if (fine || hunks?.length === 1) return fine ?? undefined;
  return planFor([coarseLineHunk(oldLines, newLines)!]);
}

function hunksToAnchoredEdits(
  hunks: readonly LineHunk[],
  oldContent: string,
  oldLines: readonly string[],
  newLines: readonly string[],
): PlacedEdit[] {
  const starts = lineStartOffsets(oldLines);
  const countOccurrences = createOccurrenceCounter(oldContent);
  return hunks.map((hunk, index) => {
    const passage = passageOf(hunk, starts, oldLines, newLines);
    const occurrence = countOccurrences(passage.exact, passage.from);
    return { annotationId: `${DIFF_EDIT_ID_PREFIX}-${index}`, ...passage, occurrence };
  });
}

/** An edit needs text to hold on to: added lines borrow a neighbour, removed ones take a line feed along. */
function passageOf(
  hunk: LineHunk,
  starts: readonly number[],
  oldLines: readonly string[],
  newLines: readonly string[],
) {
  const passage = (from: number, exact: string, replacement: string) => ({
    from,
    to: from + exact.length,
    exact,
    replacement,
  });
  const added = newLines.slice(hunk.newStart, newEnd(hunk));
  if (hunk.oldCount === 0) {
    const above = Math.max(0, hunk.oldStart - 1);
    const neighbour = oldLines[above]!;
    const lines = hunk.oldStart > 0 ? [neighbour, ...added] : [...added, neighbour];
    return passage(starts[above]!, neighbour, lines.join('\n'));
  }
  const start = starts[hunk.oldStart]!;
  const removed = oldLines.slice(hunk.oldStart, oldEnd(hunk)).join('\n');
  if (added.length > 0) return passage(start, removed, added.join('\n'));
  if (oldEnd(hunk) < oldLines.length) return passage(start, `${removed}\n`, '');
  return start > 0 ? passage(start - 1, `\n${removed}`, '') : passage(start, removed, '');
}

function lineStartOffsets(lines: readonly string[]): number[] {
  let next = 0;
  return lines.map((line) => {
    const start = next;
    next += line.length + 1;
    return start;
  });
}
