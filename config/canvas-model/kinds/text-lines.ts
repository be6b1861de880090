// Where a text breaks into lines, and which way its paragraphs run. Live cards leave that to the browser; pictures and
// estimates come to the same lines here.

export interface TextLine {
  text: string;
  rightToLeft: boolean;
}

const WIDE =
  '\\p{Ideographic}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}\\p{Extended_Pictographic}\\u3000-\\u303f\\uff00-\\uffef';
/** Never first on a line. */
const CLOSING = '、。，．：；？！）］｝〉》」』】〕〗”’…々％!),.:;?\\]}%';
/** Never last on a line. */
const OPENING = '（［｛〈《「『【〔〖“‘(\\[{';
const JOINED = '\\p{M}\\u200d\\ufe0f\\u{1f3fb}-\\u{1f3ff}';

/** Also after a hyphen, a dash or a question mark within it. */
const WORD_END = `(?:(?<=[\\p{L}\\p{N}]-)(?=[\\p{L}\\p{N}])|(?<=[?—])(?=\\p{L})|(?=[\\s${WIDE}\\p{RI}])|$)`;

/** What stays together on a line, with the blanks that may hang over its end. */
const UNIT = new RegExp(
  [
    '\\n',
    // Most words, found without looking at each of their letters.
    "[a-zA-Z0-9'.,]+(?=\\s|$)[^\\S\\n]*",
    `[${OPENING}]*(?:\\p{RI}{2}|[${WIDE}](?:[${JOINED}]|(?<=\\u200d).)*|[^\\s${WIDE}]+?${WORD_END})[${CLOSING}]*[^\\S\\n]*`,
    '[^\\S\\n]+',
    '.',
  ].join('|'),
  'suy',
);

const RIGHT_TO_LEFT =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}]/u;

/** The first letter decides, as it does in the browser. */
export function runsRightToLeft(text: string): boolean {
  const letter = /\p{L}/u.exec(text)?.[0];
  return letter !== undefined && RIGHT_TO_LEFT.test(letter);
}

/** Breaks between words, and inside one only where it is wider than a whole line. */
export function* textLines(
  text: string,
  room: number,
  widthOf: (part: string) => number,
): Generator<TextLine, void, undefined> {
  let at = 0;
  const next = (): string | undefined => {
    UNIT.lastIndex = at;
    const found = UNIT.exec(text)?.[0];
    at += found?.length ?? 0;
    return found;
  };
  let rightToLeft = runsRightToLeft(paragraphAt(text, 0));
  let line = '';
  let width = 0;
  const end = (): TextLine => {
    const ended = { text: line.trimEnd(), rightToLeft };
    line = '';
    width = 0;
    return ended;
  };
  for (let found = next(); found; found = next()) {
    if (found === '\n') {
      yield end();
      rightToLeft = runsRightToLeft(paragraphAt(text, at));
      continue;
    }
    const word = found.trimEnd();
    const step = widthOf(word);
    // Letters and marks side by side take less room than each alone.
    if (width + step > room && line !== '' && widthOf(line + word) > room) yield end();
    if (step <= room) {
      line += found;
      width += step + (word === found ? 0 : widthOf(found.slice(word.length)));
      continue;
    }
    for (const character of found) {
      const own = widthOf(character);
      if (width + own > room && line !== '' && character.trim() !== '') yield end();
      line += character;
      width += own;
    }
  }
  yield end();
}

/** Its beginning: no further letters are needed to tell the direction. */
const paragraphAt = (text: string, from: number): string => {
  const end = text.indexOf('\n', from);
  return text.slice(from, Math.min(end < 0 ? text.length : end, from + 500));
};
