// What more changes cost when two versions of a text are compared, odd markup when a text is read as rendered, and captions
// when their file is read.
import { exportSRT, parseSRT } from '../config/contracts/media/subtitle-codec.ts';
import { planAgentTextDiffEdits } from '../local-backend/text/diff-edits.ts';
import { computeLineDiffHunks } from '../local-backend/text/line-diff.ts';
import { buildMarkdownNormalizeMap } from '../local-backend/text/markdown-map.ts';

/**
 * Sets three kinds of work against a floor: comparing texts with many changes against few, reading
 * brackets as markdown against prose, and parsing captions against a plain split and against a
 * shorter file. The inputs are built outside the clock, median times the work, and report prints
 * the ratio beside its bound. The bounds are printed, not enforced.
 */
const LINES = 20_000;
const MIB = 1024 * 1024;
const ROUNDS = 9;
const PROSE = 'The rain had *stopped*, and **nobody** on the [platform](p.md) spoke. `Cut.`\n';

/**
 * The two remainders together differ for every index below 20,000, so no two lines are alike.
 */
const oldLines = Array.from({ length: LINES }, (_, index) => `${index % 977} ${PROSE.trim()} ${index % 83}`);

function withChanges(count: number): string {
  const step = LINES / count;
  return oldLines.map((line, index) => (index % step === 1 ? `${line} Changed.` : line)).join('\n');
}

function compare(newText: string): void {
  // Joining is part of the time measured, and costs the same for few changes as for many.
  const oldText = oldLines.join('\n');
  const options = { ignoreWhitespace: true, coalesceBlankGaps: true, contextLines: 3, maxHunks: 500 };
  computeLineDiffHunks(oldText, newText, options);
  planAgentTextDiffEdits(oldText, newText);
}

function median(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return times.toSorted((a, b) => a - b)[ROUNDS >> 1]!;
}

function report(label: string, work: number, floor: number, bound: number): void {
  const ratio = (work / floor).toFixed(1);
  console.log(`${label}: ${work.toFixed(1)} ms against ${floor.toFixed(1)} ms = ${ratio} (at most ${bound})`);
}

/**
 * Ten times the changes may take up to twelve times as long.
 */
const [few, many] = [withChanges(40), withChanges(400)];
report(
  'Comparing 20,000 lines with 400 changes against 40',
  median(() => compare(many)),
  median(() => compare(few)),
  12,
);
/**
 * A repeat count with a fraction is cut down, so the prose ends up to one line short of 1 MiB.
 */
const [brackets, prose] = ['['.repeat(MIB), PROSE.repeat(MIB / PROSE.length)];
report(
  'Reading 1 MiB of "[" against prose',
  median(() => buildMarkdownNormalizeMap(brackets)),
  median(() => buildMarkdownNormalizeMap(prose)),
  5,
);

const captions = (count: number): string =>
  exportSRT(
    Array.from({ length: count }, (_, index) => ({
      startTime: index,
      endTime: index + 0.9,
      text: 'The rain had stopped, and nobody spoke.',
    })),
  );
const [short, long] = [captions(2000), captions(20_000)];
/**
 * Measured once and used in both reports below, so that they speak of the same number.
 */
const reading = median(() => parseSRT(long));
report(
  'Reading 20,000 captions against splitting them at blank lines',
  reading,
  median(() => long.split(/\n\n/)),
  10,
);
report(
  'Reading 20,000 captions against 2,000',
  reading,
  median(() => parseSRT(short)),
  15,
);
