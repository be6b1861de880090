export const TAB_STOP_WIDTH = 4;

const LABEL = String.raw`\[(?<label>[^[\]]+)\]`;
/** One level of parentheses, no blanks. */
const DESTINATION = String.raw`(?<destination>(?:[^\s()]|\([^\s()]*\))+)`;
const TITLE = String.raw`(?:\s+(?:(?<quote>["'])(?<straight>.*?)\k<quote>|“(?<double>[^”]*)”|‘(?<single>[^’]*)’))?`;
const LINK = String.raw`${LABEL}\(${DESTINATION}${TITLE}\)`;

/** `[label](destination "title")`, just typed. */
export const MARKDOWN_LINK_AT_END = new RegExp(`${LINK}$`);
/** Every link of a text; use it with `matchAll`. */
export const MARKDOWN_LINK_PATTERN = new RegExp(LINK, 'g');

export function isEscapedAt(text: string, position: number): boolean {
  let start = position;
  while (text[start - 1] === '\\') start -= 1;
  return (position - start) % 2 === 1;
}

export function isInsideInlineCode(text: string, position: number): boolean {
  let open = 0;
  for (let at = 0; at < position; ) {
    if (text[at] !== '`' || (open === 0 && isEscapedAt(text, at))) {
      at += 1;
      continue;
    }
    let end = at;
    while (end < position && text[end] === '`') end += 1;
    const run = end - at;
    if (open === 0) open = run;
    else if (open === run) open = 0;
    at = end;
  }
  return open > 0;
}

/** Columns of a text whose tabs reach to the next stop. */
export function textColumnWidth(text: string): number {
  let width = 0;
  for (const character of text) {
    width += character === '\t' ? TAB_STOP_WIDTH - (width % TAB_STOP_WIDTH) : 1;
  }
  return width;
}
