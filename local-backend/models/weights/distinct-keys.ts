// A JSON parser keeps the last of two members of one name, without a word. Where a file must not say two things, its text
// is looked through first. Text that is no JSON is left to the parser.

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COLON = 0x3a;
const [OPEN_OBJECT, CLOSE_OBJECT, OPEN_LIST, CLOSE_LIST] = [0x7b, 0x7d, 0x5b, 0x5d];

/** Fails with the code when one object of the text has a key twice. */
export function requireDistinctKeys(text: string, code: string): void {
  /** The keys of the open objects; a list has none. */
  const open: (Set<string> | undefined)[] = [];
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit === OPEN_OBJECT) open.push(new Set());
    else if (unit === OPEN_LIST) open.push(undefined);
    else if (unit === CLOSE_OBJECT || unit === CLOSE_LIST) open.pop();
    else if (unit === QUOTE) {
      const end = endOfText(text, index);
      const keys = open.at(-1);
      if (keys && isFollowedByColon(text, end)) {
        const key = unescaped(text.slice(index, end));
        if (keys.has(key)) throw new Error(code);
        keys.add(key);
      }
      index = end - 1;
    }
  }
}

/** The place behind the closing quote. */
function endOfText(text: string, start: number): number {
  for (let index = start + 1; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit === BACKSLASH) index += 1;
    else if (unit === QUOTE) return index + 1;
  }
  return text.length;
}

function isFollowedByColon(text: string, start: number): boolean {
  let index = start;
  while (/\s/.test(text[index] ?? '')) index += 1;
  return text.charCodeAt(index) === COLON;
}

/** Two spellings of a key are one key. */
function unescaped(quoted: string): string {
  if (!quoted.includes('\\')) return quoted;
  try {
    return JSON.stringify(JSON.parse(quoted));
  } catch {
    return quoted;
  }
}
