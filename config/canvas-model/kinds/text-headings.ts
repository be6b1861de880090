// A line that begins with "#", "##" or "###" is a heading, as in Markdown, and "**words**" are strong: without their marks where
// they are read.

export interface TextStyle {
  readonly fontSize: number;
  readonly lineHeight: number;
}

/** Neighbouring lines of one style. */
export interface TextBlock {
  text: string;
  /** 0 for what is no heading. */
  level: number;
  /** Where its letters begin in the whole text. */
  from: number;
}

/** By level. The largest can still be read when one looks at a whole board. */
export const TEXT_STYLES: readonly TextStyle[] = [
  { fontSize: 11, lineHeight: 19 },
  { fontSize: 28, lineHeight: 36 },
  { fontSize: 19, lineHeight: 27 },
  { fontSize: 14, lineHeight: 22 },
];

const HEADING = /^(#{1,3})[^\S\n]+(?=\S)/gm;
const MARK = /^(#{1,3})(?:[^\S\n]+|$)/;

export function* textBlocks(text: string): Generator<TextBlock, void, undefined> {
  let at = 0;
  for (const { 0: mark, 1: signs = '', index } of text.matchAll(HEADING)) {
    if (index > at) yield { text: text.slice(at, index - 1), level: 0, from: at };
    const from = index + mark.length;
    const end = text.indexOf('\n', from);
    yield { text: text.slice(from, end < 0 ? undefined : end), level: signs.length, from };
    if (end < 0) return;
    at = end + 1;
  }
  yield { text: text.slice(at), level: 0, from: at };
}

/** Of a text with one line, also while its words are still to come. */
export const levelOfLine = (text: string): number =>
  text.includes('\n') ? 0 : (MARK.exec(text)?.[1]?.length ?? 0);

/** Makes the first line a heading, or plain again. */
export const toggledHeading = (text: string): string =>
  MARK.test(text) ? text.replace(MARK, '') : `# ${text}`;

export interface TextPart {
  readonly text: string;
  readonly isStrong: boolean;
  /** Where its letters begin in the whole block. */
  readonly from: number;
}

const STRONG = /\*\*(?=[^\s*])([^*\n]*[^\s*])\*\*/g;

export function strongParts(text: string): TextPart[] {
  const parts: TextPart[] = [];
  let at = 0;
  const plain = (end: number) =>
    end > at && parts.push({ text: text.slice(at, end), isStrong: false, from: at });
  for (const { 0: whole, 1: words = '', index } of text.matchAll(STRONG)) {
    plain(index);
    parts.push({ text: words, isStrong: true, from: index + 2 });
    at = index + whole.length;
  }
  plain(text.length);
  return parts;
}

export const withoutMarks = (text: string): string =>
  text.includes('**') ? text.replaceAll(STRONG, '$1') : text;
