// How much of a text is drawn: a browser may take hours to draw a letter with endless accents.

/** No name and no sentence is longer. */
const LONGEST = 2000;
/** No language puts more than a few on one letter, and those who play with them some dozens. */
const ENDLESS_ACCENTS = /(\p{M}{64})\p{M}+/gu;

/** Where something is only named or told. */
export const shownText = (text: string): string =>
  text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text;

/** Beyond this, a browser breaks a line of any but Latin letters by the square of its length. Code and addresses stay in one. */
const ENDLESS_LINE = /[^\n]{5000,}/g;
const OTHER_LETTERS = /[^\0-\u02ff]/g;
/** Rather at a blank or the end of a sentence. */
const PIECE = /[^\n]{1000,1500}?(?:[^\S\n]|(?<=[。！？，；、]))|[^\n]{1500}/gu;

/** Where all of it is read. */
export const readableText = (text: string): string =>
  text
    .replaceAll(ENDLESS_ACCENTS, '$1')
    .replaceAll(ENDLESS_LINE, (line) =>
      (line.match(OTHER_LETTERS)?.length ?? 0) < 2500 ? line : line.replaceAll(PIECE, '$&\n'),
    );

const MOST_READ = 500_000;
/** A paragraph with more of them takes half a second. */
const MOST_MARKS = 4000;
const MARKS: ReadonlySet<string> = new Set('*_~[');
const DEEP = /^(?:[^\S\n]*(?:>|(?:[-+*]|\d{1,9}[.)])[^\S\n])){200}/m;

/**
 * Whether reading it for the marks of Markdown would hold up the window, for ever perhaps: that takes time by the square of the marks in a
 * paragraph, and ends where quotes lie too deep within each other. Nobody has written such a text for a reader.
 */
export function isTangled(text: string): boolean {
  if (text.length > MOST_READ || DEEP.test(text)) return true;
  let effort = 0;
  let marks = 0;
  let isLineEmpty = false;
  for (const sign of text) {
    if (MARKS.has(sign)) marks += 1;
    if (sign === '\n' && isLineEmpty) {
      effort += marks ** 2;
      marks = 0;
    }
    if (sign === '\n' || sign.trim() !== '') isLineEmpty = sign === '\n';
  }
  return effort + marks ** 2 > MOST_MARKS ** 2;
}
