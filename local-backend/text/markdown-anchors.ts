// Finds the source of a passage that a person marked in the rendered view of a markdown text.
import { textOf } from '../../config/contracts/json-values.ts';
import type { MarkdownNormalizeMap } from './markdown-map.ts';
import { occurrenceIndexAt, occurrencesOf } from './text-positions.ts';

/** White space that may stand between a passage and the text marked around it. */
const CONTEXT_SLACK = 2;
const INLINE_MARKS = /[*~`]/g;

export interface RenderedAnchor {
  exact: string;
  prefix?: string;
  suffix?: string;
  occurrence?: number;
}

export interface SourceAnchor {
  start: number;
  end: number;
  sourceExact: string;
  /** The index of the passage among all its occurrences in the source. */
  occurrence: number;
}

export type AnchorFailure = 'not_found' | 'ambiguous';
export type Candidate = { kind: 'ok'; index: number } | { kind: AnchorFailure };

export function resolveRenderedAnchorToSource(
  raw: string,
  map: MarkdownNormalizeMap,
  anchor: Partial<RenderedAnchor>,
): SourceAnchor | AnchorFailure {
  const { occurrence } = anchor;
  const [exact, prefix, suffix] = [anchor.exact, anchor.prefix, anchor.suffix].map((text) =>
    collapseRenderedText(textOf(text)).trim(),
  ) as [string, string, string];
  if (exact === '') return 'not_found';

  const direct = pickCandidate(map.normalized, exact, prefix, suffix, occurrence);
  if (direct.kind === 'ok') {
    return mapNormRangeToSource(raw, map, direct.index, direct.index + exact.length - 1);
  }
  if (direct.kind === 'ambiguous') return 'ambiguous';

  // The marked text may hold marks that the map took for markup, or the other way round.
  const [bareExact, barePrefix, bareSuffix] = [exact, prefix, suffix].map((text) =>
    stripInlineMarkChars(text).trim(),
  ) as [string, string, string];
  if (bareExact === '') return 'not_found';
  const bareText = stripInlineMarkChars(map.normalized);
  const bare = pickCandidate(bareText, bareExact, barePrefix, bareSuffix, occurrence);
  if (bare.kind !== 'ok') return bare.kind;
  const [first, last] = indexesWithMarks(map.normalized, bare.index, bare.index + bareExact.length - 1);
  return mapNormRangeToSource(raw, map, first, last);
}

/** The context narrows the choice where it can; where no candidate fits it, it is left out of account. */
export function pickCandidate(
  haystack: string,
  needle: string,
  prefix: string,
  suffix: string,
  occurrence: number | undefined,
): Candidate {
  let candidates = [...occurrencesOf(haystack, needle)];
  const narrow = (fits: (at: number) => boolean) => {
    if (candidates.length < 2) return;
    const fitting = candidates.filter(fits);
    if (fitting.length > 0) candidates = fitting;
  };
  if (prefix) {
    narrow((at) => {
      const before = haystack.slice(Math.max(0, at - prefix.length - CONTEXT_SLACK), at);
      return before.endsWith(prefix) || before.trimEnd().endsWith(prefix);
    });
  }
  if (suffix) {
    narrow((at) => {
      const start = at + needle.length;
      const after = haystack.slice(start, start + suffix.length + CONTEXT_SLACK);
      return after.startsWith(suffix) || after.trimStart().startsWith(suffix);
    });
  }
  if (candidates.length === 0) return { kind: 'not_found' };
  const index = candidates.length === 1 ? candidates[0] : candidates[occurrence ?? -1];
  return index === undefined ? { kind: 'ambiguous' } : { kind: 'ok', index };
}

/** `from` and `to` are the first and the last index of the range. */
export function mapNormRangeToSource(
  raw: string,
  map: MarkdownNormalizeMap,
  from: number,
  to: number,
): SourceAnchor | 'not_found' {
  let [first, last] = [from, to];
  while (first <= last && map.synthetic[first]) first += 1;
  while (last >= first && map.synthetic[last]) last -= 1;
  if (first > last) return 'not_found';
  const start = map.normToRaw[first]!;
  const end = map.normToRaw[last]! + 1;
  const sourceExact = raw.slice(start, end);
  if (sourceExact.trim() === '') return 'not_found';
  return { start, end, sourceExact, occurrence: occurrenceIndexAt(raw, sourceExact, start) };
}

export function collapseRenderedText(text: string): string {
  return text.replace(/\s+/g, ' ');
}

export function stripInlineMarkChars(text: string): string {
  return text.replace(INLINE_MARKS, '');
}

/** Where two places of a text without its inline marks lie in the text that has them. */
function indexesWithMarks(text: string, ...bareIndexes: [number, number]): [number, number] {
  const places: number[] = [];
  let bare = 0;
  for (let at = 0; places.length < 2; at += 1) {
    if (text[at] === '*' || text[at] === '~' || text[at] === '`') continue;
    while (bareIndexes[places.length] === bare) places.push(at);
    bare += 1;
  }
  return places as [number, number];
}
