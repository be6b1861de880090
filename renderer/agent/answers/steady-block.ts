// The last block of a running answer, drawn from the start as what it is going to be: a table of which only the head is there,
// bold words without their end, a link whose address still comes. So nothing jumps once the marks are complete.

/** A line of which nobody knows yet what it is. */
const UNDECIDED = /(?:^|\n)[ \t]*(?:[-*+=_#>]+|\d{1,9}[.)]?|`{1,2}|~{1,2})[ \t]*$/;
const FENCE = /^[ \t]*(`{3,}|~{3,})([^`]*)$/;

export function steadyBlock(block: string): string {
  const lines = block.split('\n');
  // Its closing line comes in pieces as well.
  if (hasOpenFence(lines)) return block.replace(/\n[ \t]*(?:`+|~+)$/, '\n');
  const headAt = lines.findIndex((line) => /^ {0,3}\|/.test(line));
  if (headAt >= 0 && headAt >= lines.length - 2) return withTable(lines, headAt);
  const known = block.replace(UNDECIDED, '');
  // Marks don't reach beyond their line or cell in what models write.
  const from = Math.max(known.lastIndexOf('\n'), headAt < 0 ? -1 : known.lastIndexOf('|')) + 1;
  return known.slice(0, from) + closedMarks(known.slice(from));
}

function hasOpenFence(lines: readonly string[]): boolean {
  let open: string | undefined;
  for (const line of lines) {
    const [, mark, info = ''] = FENCE.exec(line) ?? [];
    if (!mark) continue;
    if (open === undefined) open = mark;
    else if (mark.startsWith(open) && info.trim() === '') open = undefined;
  }
  return open !== undefined;
}

/** Without its second line it would be a row of strokes. */
function withTable(lines: readonly string[], headAt: number): string {
  const before = lines.slice(0, headAt).join('\n');
  const head = lines[headAt]!.trim().replace(/^\|/, '').replace(/\|$/, '');
  if (head.trim() === '') return before;
  const columns = head.split(/(?<!\\)\|/).length;
  return `${before}\n|${head}|\n|${' --- |'.repeat(columns)}`;
}

const CLOSING: readonly string[] = ['**', '~~', '*'];

function closedMarks(line: string): string {
  const open: string[] = [];
  let at = /^[ \t]*(?:[-*+]|\d+[.)]|#{1,6}|>)[ \t]+/.exec(line)?.[0].length ?? 0;
  while (at < line.length) {
    const rest = line.slice(at);
    if (rest.startsWith('\\')) at += 2;
    else if (rest.startsWith('`')) {
      const ticks = /^`+/.exec(rest)![0];
      const end = rest.indexOf(ticks, ticks.length);
      if (end < 0) return rest === ticks ? ended(line.slice(0, at), open) : ended(line + ticks, open);
      at += end + ticks.length;
    } else if (/^!?\[/.test(rest)) {
      const whole = /^!?\[[^\]]*\](?:\([^)]*\)|(?=[^(]))/.exec(rest);
      if (!whole) return ended(line.slice(0, at) + labelIn(rest), open);
      at += whole[0].length;
    } else {
      const mark = rest === '~' ? rest : CLOSING.find((each) => rest.startsWith(each));
      if (mark && !toggled(open, mark, line[at - 1], rest[mark.length])) {
        return ended(line.slice(0, at), open);
      }
      at += mark?.length ?? 1;
    }
  }
  return ended(line, open);
}

/** False for a mark that nothing follows yet. */
function toggled(open: string[], mark: string, before = ' ', after = ''): boolean {
  if (open.at(-1) === mark && /\S/.test(before)) open.pop();
  else if (after === '') return false;
  else if (/\S/.test(after) && !/[a-z\d]/i.test(before)) open.push(mark);
  return true;
}

/** A picture shows when its address is there, a link as its words. */
const labelIn = (begun: string): string =>
  begun.startsWith('!') ? '' : begun.slice(1).replace(/\](?:\(.*)?$/s, '');

const ended = (line: string, open: readonly string[]): string =>
  open.length > 0 ? line.trimEnd() + open.toReversed().join('') : line;
