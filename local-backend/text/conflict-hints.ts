// Shows an agent whose edits found no place, or several, where they may have been meant to go.
import {
  type AnchoredEditResult,
  type AnchoredTextEdit,
  type AppliedEdits,
  applyAnchoredDocumentTextEdits,
  editKey,
  type RefusedEdits,
} from './anchored-text-edits.ts';
import { resolveRenderedAnchorToSource } from './markdown-anchors.ts';
import { buildMarkdownNormalizeMap, type MarkdownNormalizeMap } from './markdown-map.ts';
import { endOfLine, formatNumberedLines, lineOfOffset, occurrencesOf } from './text-positions.ts';

const HINT_MAX_CANDIDATES = 3;
const HINT_MAX_AMBIGUOUS = 5;
const MAX_HINTS = HINT_MAX_CANDIDATES + 2;
/** Passages longer than this are also looked for by their first and their last few characters. */
const MIN_PROBED_LENGTH = 24;
const PROBE_LENGTH = 20;

/** Laid over the edit that failed, a hint leads to its place. */
export interface ConflictHint {
  line: number;
  /** Both are absent where only a part of the passage was found. Counts among all places of `sourceExact`. */
  occurrence?: number;
  sourceExact?: string;
  /** Empty where the edit named a context, with which `occurrence` would count other places. */
  prefix?: '';
  suffix?: '';
  /** The line with its neighbours, numbered. */
  snippet: string;
}

export type HintedEditResult = AnchoredEditResult & { nearest?: ConflictHint[] };

export function applyAnchoredDocumentTextEditsWithHints(
  content: string,
  edits: readonly AnchoredTextEdit[],
): AppliedEdits | RefusedEdits<HintedEditResult> {
  const answer = applyAnchoredDocumentTextEdits(content, edits);
  return answer.ok ? answer : { ...answer, results: attachConflictHints(content, edits, answer.results) };
}

export function attachConflictHints(
  content: string,
  edits: readonly AnchoredTextEdit[],
  results: readonly AnchoredEditResult[],
): HintedEditResult[] {
  const editOf = new Map(edits.map((edit) => [editKey(edit), edit]));
  let map: MarkdownNormalizeMap | undefined;
  const markdownMap = () => {
    map ??= buildMarkdownNormalizeMap(content);
    return map;
  };
  return results.map((result) => {
    const edit = editOf.get(editKey(result));
    if (result.status !== 'conflict' || !edit?.exact) return result;
    const { reason } = result;
    if (reason !== 'ambiguous' && reason !== 'not_found') return result;
    const hints =
      reason === 'ambiguous'
        ? hintsAt(content, edit.exact, HINT_MAX_AMBIGUOUS)
        : nearestPlaces(content, { ...edit, exact: edit.exact }, markdownMap);
    const nearest = hints.slice(0, MAX_HINTS).map((hint) => withoutContextOf(edit, hint));
    return hints.length > 0 ? { ...result, nearest } : result;
  });
}

function withoutContextOf({ prefix, suffix }: AnchoredTextEdit, hint: ConflictHint): ConflictHint {
  if (hint.occurrence === undefined) return hint;
  return { ...hint, ...(prefix && { prefix: '' }), ...(suffix && { suffix: '' }) };
}

/** The numbered line of an offset, between its neighbours. */
export function hintSnippet(content: string, offset: number): string {
  const start = startOfLine(content, startOfLine(content, offset) - 1);
  const end = endOfLine(content, endOfLine(content, offset) + 1);
  return formatNumberedLines(content.slice(start, end).split('\n'), lineOfOffset(content, start));
}

export function collectOccurrences(content: string, needle: string, max: number): number[] {
  return occurrencesOf(content, needle).take(max).toArray();
}

function hintsAt(content: string, passage: string, max: number): ConflictHint[] {
  return collectOccurrences(content, passage, max).map((at, occurrence) => ({
    line: lineOfOffset(content, at),
    occurrence,
    sourceExact: passage,
    snippet: hintSnippet(content, at),
  }));
}

/** Tried in turn: the passage without the white space around it, as a rendered text, and by its two ends. */
function nearestPlaces(
  content: string,
  edit: AnchoredTextEdit & { exact: string },
  markdownMap: () => MarkdownNormalizeMap,
): ConflictHint[] {
  const { exact } = edit;
  const trimmed = exact.trim();
  const trimmedHints = trimmed === exact ? [] : hintsAt(content, trimmed, 1);
  if (trimmedHints.length > 0) return trimmedHints;

  const source = resolveRenderedAnchorToSource(content, markdownMap(), edit);
  if (typeof source === 'object') {
    const { start, occurrence, sourceExact } = source;
    const line = lineOfOffset(content, start);
    return [{ line, occurrence, sourceExact, snippet: hintSnippet(content, start) }];
  }

  if (exact.length <= MIN_PROBED_LENGTH) return [];
  return [exact.slice(0, PROBE_LENGTH), exact.slice(-PROBE_LENGTH)]
    .flatMap((probe) => collectOccurrences(content, probe.trim(), 1))
    .map((at) => ({ line: lineOfOffset(content, at), snippet: hintSnippet(content, at) }));
}

function startOfLine(content: string, offset: number): number {
  return offset <= 0 ? 0 : content.lastIndexOf('\n', offset - 1) + 1;
}
