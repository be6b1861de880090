// Edits that name their passage by its content, so that they still find it after changes elsewhere in the text.
import { countLineFeeds, createOccurrenceCounter, occurrencesOf } from './text-positions.ts';

const REVERSE_CONTEXT = 32;

export interface AnchoredTextEdit {
  annotationId: string;
  /** One annotation may point at several places, each an edit of its own. Counts as 0 when absent. */
  targetIndex?: number;
  /** The passage to replace. Without it the edit inserts between `prefix` and `suffix`. */
  exact?: string;
  /** Text that must stand right before the place. */
  prefix?: string;
  /** Text that must stand right after the place. */
  suffix?: string;
  /** Chooses among several places, from 0. */
  occurrence?: number;
  replacement: string;
}

export type PlacementFailure = 'not_found' | 'ambiguous';
export type ConflictReason = PlacementFailure | 'duplicate_id' | 'overlap';
export type PlacedEdit = AnchoredTextEdit & { from: number; to: number };

interface EditIdentity {
  annotationId: string;
  targetIndex?: number;
}

export type AppliedEditResult = EditIdentity & { status: 'applied' };
export type ConflictingEditResult = EditIdentity & {
  status: 'conflict';
  reason: ConflictReason;
};
export type AnchoredEditResult = AppliedEditResult | ConflictingEditResult;

/** Where a replacement stands in the new text, with anchors from which the edit can be undone. */
export interface AnchoredEditReceipt extends EditIdentity {
  originalText: string;
  replacement: string;
  newStart: number;
  newEnd: number;
  startLine: number;
  reversePrefix: string;
  reverseSuffix: string;
  /** Absent when nothing was put in place of the passage. */
  reverseOccurrence?: number;
}

export interface AppliedEdits {
  ok: true;
  content: string;
  results: AnchoredEditResult[];
  applied: AnchoredEditReceipt[];
}

/** `content` is the old text: one conflict keeps the whole list from being applied. */
export interface RefusedEdits<Result = AnchoredEditResult> {
  ok: false;
  content: string;
  results: Result[];
}

export function applyAnchoredDocumentTextEdits(
  content: string,
  edits: readonly AnchoredTextEdit[],
): AppliedEdits | RefusedEdits {
  const uses = Map.groupBy(edits, editKey);
  return applyPlacedEdits(
    content,
    edits,
    edits.map((edit) => (uses.get(editKey(edit))!.length > 1 ? 'duplicate_id' : resolveEdit(content, edit))),
  );
}

/** The same for edits that are placed already, or known to have no place. */
export function applyPlacedEdits(
  content: string,
  edits: readonly AnchoredTextEdit[],
  outcomes: readonly (PlacedEdit | ConflictReason)[],
): AppliedEdits | RefusedEdits {
  const placed = outcomes.filter((outcome) => typeof outcome === 'object');
  placed.sort((a, b) => a.from - b.from || a.to - b.to);
  const overlapping = overlaps(placed);

  const results = edits.map((edit, index): AnchoredEditResult => {
    const outcome = outcomes[index]!;
    if (typeof outcome === 'string') return { ...identityOf(edit), status: 'conflict', reason: outcome };
    if (overlapping.has(outcome)) return { ...identityOf(edit), status: 'conflict', reason: 'overlap' };
    return { ...identityOf(edit), status: 'applied' };
  });
  if (results.some(({ status }) => status === 'conflict')) return { ok: false, content, results };
  return { ok: true, results, ...replacePassages(content, placed) };
}

/** Finds the one place that an edit means. */
export function resolveEdit(content: string, edit: AnchoredTextEdit): PlacedEdit | PlacementFailure {
  const { exact, prefix = '', suffix = '', occurrence } = edit;
  if (!exact) return resolveInsertionPoint(content, edit);
  const places = occurrencesOf(content, exact).filter(
    (at) => endsAt(content, prefix, at) && content.startsWith(suffix, at + exact.length),
  );
  const from = selectOccurrence(deciding(places, occurrence), occurrence);
  return typeof from === 'string' ? from : { ...edit, from, to: from + exact.length };
}

export function resolveInsertionPoint(
  content: string,
  edit: AnchoredTextEdit,
): PlacedEdit | PlacementFailure {
  const { prefix = '', suffix = '', occurrence } = edit;
  const points = prefix
    ? occurrencesOf(content, prefix)
        .map((at) => at + prefix.length)
        .filter((at) => content.startsWith(suffix, at))
    : occurrencesOf(content, suffix);
  const point = selectOccurrence(deciding(points, occurrence), occurrence);
  return typeof point === 'string' ? point : { ...edit, from: point, to: point };
}

/** As many places as the choice depends on: a short passage may have millions. */
function deciding(places: IteratorObject<number>, occurrence = 0): number[] {
  return places.take(Math.max(2, occurrence + 1)).toArray();
}

/** An index past the end is forgiven when there is nothing to choose. */
export function selectOccurrence(
  positions: readonly number[],
  occurrence: number | undefined,
): number | PlacementFailure {
  const [first, second] = positions;
  if (first === undefined) return 'not_found';
  if (second === undefined) return first;
  return occurrence === undefined ? 'ambiguous' : (positions[occurrence] ?? 'not_found');
}

/** Tells the edits of a list apart, also in their results. */
export function editKey({ annotationId, targetIndex = 0 }: EditIdentity): string {
  return JSON.stringify([annotationId, targetIndex]);
}

function identityOf({ annotationId, targetIndex }: EditIdentity): EditIdentity {
  return targetIndex === undefined ? { annotationId } : { annotationId, targetIndex };
}

function endsAt(content: string, passage: string, end: number): boolean {
  return end >= passage.length && content.startsWith(passage, end - passage.length);
}

/** Spans in text order that share text with another one. Spans that only touch do not. */
function overlaps(spans: readonly PlacedEdit[]): Set<PlacedEdit> {
  const found = new Set<PlacedEdit>();
  let furthest = spans[0];
  for (const span of spans.slice(1)) {
    if (furthest!.to > span.from) found.add(furthest!).add(span);
    if (span.to > furthest!.to) furthest = span;
  }
  return found;
}

function replacePassages(
  content: string,
  spans: readonly PlacedEdit[],
): Omit<AppliedEdits, 'ok' | 'results'> {
  const pieces: string[] = [];
  let copied = 0;
  for (const { from, to, replacement } of spans) {
    pieces.push(content.slice(copied, from), replacement);
    copied = to;
  }
  const changed = pieces.join('') + content.slice(copied);

  let shift = 0;
  let counted = 0;
  let startLine = 1;
  const countOccurrences = createOccurrenceCounter(changed);
  const applied = spans.map((span): AnchoredEditReceipt => {
    const { from, to, replacement } = span;
    const newStart = from + shift;
    const newEnd = newStart + replacement.length;
    shift += replacement.length - (to - from);
    startLine += countLineFeeds(changed, counted, newStart);
    counted = newStart;
    return {
      ...identityOf(span),
      originalText: content.slice(from, to),
      replacement,
      newStart,
      newEnd,
      startLine,
      reversePrefix: changed.slice(Math.max(0, newStart - REVERSE_CONTEXT), newStart),
      reverseSuffix: changed.slice(newEnd, newEnd + REVERSE_CONTEXT),
      ...(replacement && { reverseOccurrence: countOccurrences(replacement, newStart) }),
    };
  });
  return { content: changed, applied };
}
