// A markdown source as a reader sees it, near enough to find a passage that was marked in the rendered view. Each
// character keeps the place in the source that it came from.

const FENCE_RE = /^\s*(?:```|~~~)/;
// With a pipe and a hyphen in it, the row between a table's head and its body.
const TABLE_DELIM_RE = /^[\s:|-]+$/;
const THEMATIC_BREAK_RE = /^\s*[-*_]\s*[-*_]\s*[-*_][-*_\s]*$/;
// Quote markers, then a list marker with its task box, or a heading marker.
const BLOCK_PREFIX_RE = /^[\s>]*(?:(?:[-*+]|\d{1,9}[.)])\s+(?:\[[ xX]\]\s+)?|#{1,6}\s+)?/;
const LINE_BREAK_TAG = /<br\s*\/?>/iy;
const ESCAPABLE = new Set('\\`*_{}[]()#+-.!|~>');
const PIECE = 8192;

export interface MarkdownNormalizeMap {
  normalized: string;
  /** The source offset of each code unit of `normalized`. */
  normToRaw: Uint32Array;
  /** 1 for a space that stands for markup, 0 for a code unit of the source's own text. */
  synthetic: Uint8Array;
}

export function buildMarkdownNormalizeMap(raw: string): MarkdownNormalizeMap {
  const text = createMappedText(raw.length + 1);
  let isFenced = false;
  let start = 0;
  for (const line of raw.split('\n')) {
    const end = start + line.length;
    if (FENCE_RE.test(line)) {
      isFenced = !isFenced;
    } else if (isFenced) {
      for (let at = 0; at < line.length; at += 1) text.pushChar(line.charCodeAt(at), start + at);
    } else if (!isTableDelimiter(line) && !THEMATIC_BREAK_RE.test(line)) {
      pushInline(text, line, start, BLOCK_PREFIX_RE.exec(line)![0].length);
    }
    text.pushSpace(end);
    start = end + 1;
  }
  return text.finish();
}

type MappedText = ReturnType<typeof createMappedText>;

/** Every code unit of the source gives at most one, and so does the end of each line. */
function createMappedText(capacity: number) {
  const units = new Uint16Array(capacity);
  const offsets = new Uint32Array(capacity);
  const synthetic = new Uint8Array(capacity);
  const space = 32;
  let length = 0;

  const push = (unit: number, offset: number, isSynthetic: number) => {
    units[length] = unit;
    offsets[length] = offset;
    synthetic[length] = isSynthetic;
    length += 1;
  };
  return {
    /** Runs of spaces become one. Other white space stays as it is. */
    pushChar(unit: number, offset: number) {
      if (unit !== space || length === 0 || units[length - 1] !== space) push(unit, offset, 0);
    },
    /** The space that markup leaves behind. */
    pushSpace(offset: number) {
      if (length > 0 && units[length - 1] !== space) push(space, offset, 1);
    },
    finish(): MarkdownNormalizeMap {
      while (length > 0 && synthetic[length - 1]) length -= 1;
      const pieces: string[] = [];
      for (let at = 0; at < length; at += PIECE) {
        pieces.push(String.fromCharCode(...units.subarray(at, Math.min(at + PIECE, length))));
      }
      return {
        normalized: pieces.join(''),
        normToRaw: offsets.subarray(0, length),
        synthetic: synthetic.subarray(0, length),
      };
    },
  };
}

function isTableDelimiter(line: string): boolean {
  return line.includes('|') && line.includes('-') && TABLE_DELIM_RE.test(line);
}

/** Adds a line's text from `at` on as it is rendered. `lineStart` is the line's place in the source. */
function pushInline(text: MappedText, line: string, lineStart: number, from: number): void {
  const strippable = findStrippableDelimiters(line, from);
  const closing = matchBrackets(line, from);
  // The links around the current place: where their text ends, and where the line goes on behind their target.
  const links: { textEnd: number; next: number }[] = [];
  let at = from;
  while (at < line.length) {
    const link = links.at(-1);
    if (at === link?.textEnd) {
      at = link.next;
      links.pop();
      continue;
    }
    const end = link?.textEnd ?? line.length;
    const character = line[at]!;
    if (strippable[at]) {
      at += 1;
    } else if (character === '!' && line[at + 1] === '[' && targetEnd(line, closing, at + 1, end)) {
      text.pushSpace(lineStart + at);
      at = targetEnd(line, closing, at + 1, end);
    } else if (character === '[' && targetEnd(line, closing, at, end)) {
      links.push({ textEnd: closing[at]!, next: targetEnd(line, closing, at, end) });
      at += 1;
    } else if (character === '<' && lineBreakEnd(line, at)) {
      text.pushSpace(lineStart + at);
      at = lineBreakEnd(line, at);
    } else if (character === '|' || character === '\t') {
      text.pushSpace(lineStart + at);
      at += 1;
    } else {
      if (character === '\\' && at + 1 < end && ESCAPABLE.has(line[at + 1]!)) at += 1;
      text.pushChar(line.charCodeAt(at), lineStart + at);
      at += 1;
    }
  }
}

/** The place behind "[text](target)", or 0 when the bracket begins none before `end`. */
function targetEnd(line: string, closing: Uint32Array, bracket: number, end: number): number {
  const parenthesis = closing[bracket]! + 1;
  if (parenthesis === 1 || line[parenthesis] !== '(') return 0;
  const last = closing[parenthesis]!;
  return last !== 0 && last < end ? last + 1 : 0;
}

function lineBreakEnd(line: string, at: number): number {
  LINE_BREAK_TAG.lastIndex = at;
  return LINE_BREAK_TAG.test(line) ? LINE_BREAK_TAG.lastIndex : 0;
}

/** The closing partner of each bracket and parenthesis, matched once for the whole line; 0 where there is none. */
function matchBrackets(line: string, from: number): Uint32Array {
  const closing = new Uint32Array(line.length);
  const brackets: number[] = [];
  const parentheses: number[] = [];
  for (let at = from; at < line.length; at += 1) {
    const character = line[at];
    if (character === '[') brackets.push(at);
    else if (character === '(') parentheses.push(at);
    else if (character === ']' && brackets.length > 0) closing[brackets.pop()!] = at;
    else if (character === ')' && parentheses.length > 0) closing[parentheses.pop()!] = at;
  }
  return closing;
}

/** Marks the emphasis and code delimiters that have a partner on their line. The others are text. */
function findStrippableDelimiters(line: string, from: number): Uint8Array {
  const strippable = new Uint8Array(line.length);
  const openers = new Map<string, number>();
  for (let at = from; at < line.length; at += 1) {
    const character = line[at]!;
    if (character === '\\') {
      at += 1;
      continue;
    }
    const token = delimiterAt(line, at);
    if (token === '') continue;
    const opener = openers.get(token);
    if (opener === undefined) {
      openers.set(token, at);
    } else {
      strippable.fill(1, opener, opener + token.length).fill(1, at, at + token.length);
      openers.delete(token);
    }
    at += token.length - 1;
  }
  return strippable;
}

/** A single underscore or tilde is none: it stands in names. */
function delimiterAt(line: string, at: number): string {
  const character = line[at]!;
  const isDouble = line[at + 1] === character;
  if (character === '*') return isDouble ? '**' : '*';
  if (character === '`') return '`';
  return isDouble && (character === '_' || character === '~') ? character + character : '';
}
