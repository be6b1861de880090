// A database can say in its schema that something is calculated whenever a table is read or written. In one of a stranger that
// could take for ever, so only what Fabrio's own tables say is let through.

const TOKENS =
  /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|[\w$\u0080-\uffff]+|\S/g;
const COMMENT = /^(?:--|\/\*)/;
const NAME = /^[\w$"`[\u0080-\uffff]/;
/** What stands before a bracket and isn't called, and the functions of which it is known that they take no longer than a look. */
const BEFORE_BRACKETS = /^(?:check|default|in|and|or|not|where|is|json_valid|json_extract)$/i;
const SLOW = /^(?:glob|like|match|regexp|\|)$/i;

/** Of the text that made a table or an index. */
export function calculates(sql: string): boolean {
  const tokens = (sql.match(TOKENS) ?? []).filter((token) => !COMMENT.test(token));
  const isIndex = !/^table$/i.test(tokens[1] ?? '');
  /** How many brackets are open, and at how many the value that is calculated began. */
  let depth = 0;
  let from = 0;
  for (const [place, token] of tokens.entries()) {
    const before = tokens[place - 1] ?? '';
    if (token === '(') {
      depth += 1;
      if (from > 0 && NAME.test(before) && !BEFORE_BRACKETS.test(before)) return true;
      if (from === 0 && /^as$/i.test(before)) return true;
      if (from === 0 && (isIndex || /^(?:check|default)$/i.test(before))) from = depth;
    } else if (token === ')') {
      depth -= 1;
      // What follows the columns of an index says which rows it holds.
      if (depth < from && !isIndex) from = 0;
    } else if (from > 0 && SLOW.test(token)) return true;
  }
  return false;
}
