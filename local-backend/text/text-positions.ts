// Places in a text: lines, headings, and occurrences of a passage. Offsets and lengths count UTF-16 code units; a
// line ends at its line feed, so that a carriage return is a character like any other.

export const OUTLINE_MAX_ENTRIES = 40;
export const OUTLINE_TEXT_CAP = 96;
export const GREP_LINE_CAP = 240;

export interface OutlineEntry {
  line: number;
  text: string;
}

/** The headings of a markdown text, those in fenced blocks left out. */
export function buildMarkdownOutline(content: string, maxEntries = OUTLINE_MAX_ENTRIES): OutlineEntry[] {
  const outline: OutlineEntry[] = [];
  let isFenced = false;
  let line = 1;
  for (let start = 0; start <= content.length && outline.length < maxEntries; line += 1) {
    const end = endOfLine(content, start);
    const text = content.slice(start, end).trimStart();
    start = end + 1;
    if (text.startsWith('```') || text.startsWith('~~~')) isFenced = !isFenced;
    else if (!isFenced && /^#{1,6}\s/.test(text))
      outline.push({ line, text: capped(text, OUTLINE_TEXT_CAP) });
  }
  return outline;
}

/** The number, from 1, of the line that an offset lies on. */
export function lineOfOffset(content: string, offset: number): number {
  return 1 + countLineFeeds(content, 0, offset);
}

export function countLineFeeds(content: string, from: number, to: number): number {
  let count = 0;
  for (let at = content.indexOf('\n', from); at !== -1 && at < to; at = content.indexOf('\n', at + 1)) {
    count += 1;
  }
  return count;
}

export function countLines(content: string): number {
  return content === '' ? 0 : lineOfOffset(content, content.length);
}

export function capLine(line: string): string {
  return capped(line, GREP_LINE_CAP);
}

export function formatNumberedLines(lines: readonly string[], startLine: number): string {
  return lines.map((line, index) => `${startLine + index}: ${capLine(line)}`).join('\n');
}

/** How many occurrences of a passage begin before an offset. */
export function occurrenceIndexAt(haystack: string, needle: string, before: number): number {
  return createOccurrenceCounter(haystack)(needle, before);
}

/** Counts the same for many places in text order. However often a passage is asked for, it is searched for once. */
export function createOccurrenceCounter(text: string) {
  const reached = new Map<string, { from: number; count: number }>();
  return (passage: string, before: number): number => {
    const search = reached.get(passage) ?? { from: 0, count: 0 };
    reached.set(passage, search);
    // What lies behind the last occurrence that can count is not searched.
    const searched = text.slice(search.from, Math.max(search.from, before) + passage.length - 1);
    for (const _ of occurrencesOf(searched, passage)) search.count += 1;
    search.from = Math.max(search.from, before);
    return search.count;
  };
}

/** The offsets at which a passage occurs, overlapping occurrences included: "aa" is in "aaa" twice. */
export function* occurrencesOf(text: string, passage: string): Generator<number, void> {
  if (passage === '') return;
  for (let at = text.indexOf(passage); at !== -1; at = text.indexOf(passage, at + 1)) yield at;
}

export function endOfLine(content: string, start: number): number {
  const end = content.indexOf('\n', start);
  return end === -1 ? content.length : end;
}

function capped(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;
}
