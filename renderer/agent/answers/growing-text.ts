// An answer that is still being written. Its finished blocks are never read again.

export interface GrowingText {
  readonly text: string;
  /** Each can be read by itself. */
  readonly finished: readonly string[];
  /** Where the last block begins. */
  readonly openAt: number;
}

const NOTHING: GrowingText = { text: '', finished: [], openAt: 0 };
const LIST_ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
/** What may yet become an item. */
const BEGUN_ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)]?)?$/;
const FENCE = /^ {0,3}(`{3,}|~{3,})/;
/** Belongs to the item above it. */
const INDENTED = /^(?: {2,}|\t)/;

export function grownText(before: GrowingText | undefined, text: string): GrowingText {
  const isMore = before !== undefined && text.startsWith(before.text.slice(0, before.openAt));
  const { finished, openAt } = isMore ? before : NOTHING;
  const blocks = blocksOf(text.slice(openAt));
  const open = blocks.pop() ?? '';
  return {
    text,
    finished: blocks.length > 0 ? [...finished, ...blocks] : finished,
    openAt: text.length - open.length,
  };
}

/** Blocks end at an empty line, except for what goes on behind it: lists and fenced code. */
function blocksOf(text: string): string[] {
  const blocks: string[] = [];
  let start = 0;
  let at = 0;
  let fence = '';
  let isList = false;
  let isBehindGap = false;
  for (const line of text.split(/(?<=\n)/)) {
    const mark = FENCE.exec(line)?.[1] ?? '';
    if (fence) {
      if (mark.startsWith(fence) && line.trim() === mark) fence = '';
    } else if (line.trim() === '') isBehindGap = at > start;
    else {
      const isItem = LIST_ITEM.test(line) || BEGUN_ITEM.test(line);
      const goesOn = isList && (isItem || INDENTED.test(line));
      if (isBehindGap && !goesOn) {
        blocks.push(text.slice(start, at));
        start = at;
      }
      if (at === start) isList = isItem;
      isBehindGap = false;
      fence = mark;
    }
    at += line.length;
  }
  return [...blocks, text.slice(start)];
}

/** Words that a paragraph can take at its end without being read again. */
const PLAIN = /^[\p{L}\p{M}\p{N} ,，.。;；?？!！、'’"“”%…—-]*/u;

/** How the last words of a text go on since it was read, up to the first mark. */
export const newestWords = (read: string, now: string): string =>
  now.startsWith(read) ? PLAIN.exec(now.slice(read.trimEnd().length))![0] : '';
