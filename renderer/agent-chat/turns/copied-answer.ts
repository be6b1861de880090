// What is copied of an answer: its text as it was written, marks and all. Some lines of such a text aren't shown, as the title of a link:
// whoever pastes them into a terminal would run what he has never seen.

const MARKS = /[\s*_~`#|<>\\[\]^]/g;
const FENCE = /^\s*(?:`{3,}|~{3,})\s*[\w+#.-]*\s*$/;
/** Of a list, with what may be ticked off, or of a footnote. */
const BEGINNING = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+(?:\[[ x]\]\s)?|\[\^[^\]]+\]:)/i;
/** Within its line an address runs nothing. */
const ADDRESS = /!?\[([^[\]]*)\]\([^\s()]*(?:\([^\s()]*\)[^\s()]*)*\)/g;

const wordsOf = (line: string): string =>
  line.replace(BEGINNING, '').replaceAll(ADDRESS, '$1').replaceAll(MARKS, '');

/** `seen` is what stands on the screen. */
export function copiedAnswer(text: string, seen: string): string {
  const shown = seen.replaceAll(MARKS, '');
  const isShown = (line: string) =>
    FENCE.test(line) || !/[\p{L}\p{N}]/u.test(line) || shown.includes(wordsOf(line));
  return text.split(/\r\n?|\n/).every(isShown) ? text : seen;
}
