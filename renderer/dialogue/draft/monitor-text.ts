// The prose of a script, with its lines at their places in it.
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
  TextSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { importScript, requireRoom } from './script-import.ts';

export interface ProseSegment extends TextSpan {
  readonly kind: 'prose';
  readonly text: string;
}

export interface LineSegment {
  readonly kind: 'line';
  readonly line: AudioDialogueLine;
}

/** One whose words belong to the script. A sound of the project has words only when they were written with it. */
export const isScriptLine = ({ audioAssetId, audioAssetHasScript }: AudioDialogueLine): boolean =>
  audioAssetId === undefined || audioAssetHasScript === true;

/**
 * Walks the placed lines in order of offset and emits the prose between them, then appends the
 * lines without a place in the order of the script.
 */
export function dialogueMonitorSegments({
  lines,
  monitorText = '',
}: AudioDialogueDraft): (ProseSegment | LineSegment)[] {
  const script = lines.filter(isScriptLine);
  // The filter makes a new array, so sorting leaves the draft alone. The sort is stable: lines at
  // the same offset keep their order in the script.
  const placed = script
    .filter(({ monitorOffset }) => monitorOffset !== undefined)
    .sort((one, other) => one.monitorOffset! - other.monitorOffset!);
  const segments: (ProseSegment | LineSegment)[] = [];
  let cursor = 0;
  const proseTo = (end: number) => {
    if (end > cursor) {
      segments.push({ kind: 'prose', start: cursor, end, text: monitorText.slice(cursor, end) });
      cursor = end;
    }
  };
  for (const line of placed) {
    // An offset behind the end of the prose counts as its end. Two lines at one offset get no
    // empty prose between them, as proseTo skips a stretch of no length.
    proseTo(Math.min(line.monitorOffset!, monitorText.length));
    segments.push({ kind: 'line', line });
  }
  proseTo(monitorText.length);
  for (const line of script) if (line.monitorOffset === undefined) segments.push({ kind: 'line', line });
  return segments;
}

/** Its words go back to where they stood in the prose, if there is room for them. */
export function removeDialogueLine(draft: AudioDialogueDraft, lineId: string): AudioDialogueDraft {
  const at = draft.lines.findIndex(({ id }) => id === lineId);
  if (at < 0) return draft;
  const removed = draft.lines[at]!;
  const lines = draft.lines.toSpliced(at, 1);
  if (removed.text === '' || !isScriptLine(removed)) return { ...draft, lines };
  const { monitorText = '' } = draft;
  const isPlaced = removed.monitorOffset !== undefined;
  // A line without a place stood behind all prose, so its words go to the end.
  const point = Math.min(removed.monitorOffset ?? monitorText.length, monitorText.length);
  // The break keeps the words from running into the last ones: '01' and 'b' become '01\nb', while
  // '01 ' and 'a' become '01 a'.
  const needsBreak = !isPlaced && monitorText !== '' && !/\s$/.test(monitorText);
  const inserted = `${needsBreak ? '\n' : ''}${removed.text}`;
  const text = monitorText.slice(0, point) + inserted + monitorText.slice(point);
  return requireRoom({
    ...draft,
    monitorText: text,
    lines: lines.map((line, index) => {
      if (!isScriptLine(line)) return line;
      const { monitorOffset } = line;
      const isLater = index >= at;
      if (monitorOffset === undefined) {
        // The restored words now end the prose, and lines without a place would all show behind
        // them. Each gets an offset to keep its side: with a, b, c behind '01', removing b inserts
        // two characters at 2, so a gets 2 and c gets 4.
        return isPlaced ? line : { ...line, monitorOffset: isLater ? point + inserted.length : point };
      }
      // At the same offset the order in the list decides. The index is that of the shortened list,
      // where the lines that followed the removed one start at `at`.
      const moves = monitorOffset > point || (monitorOffset === point && isLater);
      return moves ? { ...line, monitorOffset: monitorOffset + inserted.length } : line;
    }),
  });
}

/** Writes other words in place of a stretch of prose. What stands behind it moves along. */
export function withProse(
  draft: AudioDialogueDraft,
  { start, end }: TextSpan,
  text: string,
): AudioDialogueDraft {
  const { monitorText = '', lines } = draft;
  // Negative when the prose gets shorter: 'x' in place of 3 to 7 gives -3, so a line at 7 moves to
  // 4. With an empty range, a line right at the start stays in front of the inserted words.
  const by = text.length - (end - start);
  return {
    ...draft,
    monitorText: monitorText.slice(0, start) + text + monitorText.slice(end),
    lines: lines.map((line) =>
      line.monitorOffset !== undefined && line.monitorOffset >= end && line.monitorOffset > start
        ? { ...line, monitorOffset: line.monitorOffset + by }
        : line,
    ),
  };
}

/** Makes lines of a stretch of prose, where it stands. */
export function linesFromProse(draft: AudioDialogueDraft, range: TextSpan): AudioDialogueDraft {
  const { monitorText = '', lines } = draft;
  // The empty list keeps the existing lines out of the result, so it holds just the new ones,
  // while roles are still matched against those of the draft.
  const written = importScript(draft, monitorText.slice(range.start, range.end), []);
  if (written.lines.length === 0) return draft;
  const isBefore = ({ monitorOffset = Number.POSITIVE_INFINITY }: AudioDialogueLine) =>
    monitorOffset <= range.start;
  // The new lines share one offset with lines already at the start of the range, so their index in
  // the list must come after those. Lines without a place count as infinitely far behind. If none
  // is before, the index is 0.
  const at = lines.findLastIndex((line) => isScriptLine(line) && isBefore(line)) + 1;
  const made = written.lines.map((line) => ({ ...line, monitorOffset: range.start }));
  // Cutting maps the lines one to one, so `at`, found in the old list, still fits the new one.
  const cut = withProse(draft, range, '');
  return requireRoom({ ...cut, roles: written.roles, lines: cut.lines.toSpliced(at, 0, ...made) });
}
