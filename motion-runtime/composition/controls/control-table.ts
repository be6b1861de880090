// Tables as they are pasted out of other programs.
const MAX_LENGTH = 250_000;

/** Rows by the names in the first line. */
export function parseControlTable(text: string, delimiter: string): Record<string, string>[] {
  if (text.length > MAX_LENGTH || (delimiter !== ',' && delimiter !== '\t')) {
    throw new Error('表格内容或分隔符无效。');
  }
  const [header = [], ...rows] = cellsOf(text, delimiter);
  // One column may go without a name beside named ones, but two nameless ones count as a repeated
  // name.
  const isNamed = header.some((name) => name !== '') && new Set(header).size === header.length;
  if (!isNamed) throw new Error('表格需要唯一的列名。');
  // Blank lines are dropped. Missing cells become empty text, and cells beyond the header are left
  // out.
  return rows
    .filter((cells) => cells.some((cell) => cell !== ''))
    .map((cells) => Object.fromEntries(header.map((name, index) => [name, cells[index] ?? ''])));
}

/**
 * Reads letter by letter: `a,"3"` gives the cells a and 3. Between quotes, delimiters and line
 * ends are content.
 */
function cellsOf(text: string, delimiter: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let isQuoted = false;
  const endCell = () => {
    row.push(cell);
    cell = '';
  };
  const endRow = () => {
    endCell();
    rows.push(row);
    row = [];
  };
  for (let index = 0; index < text.length; index += 1) {
    const letter = text[index]!;
    if (isQuoted) {
      if (letter !== '"') cell += letter;
      else if (text[index + 1] === '"') {
        // Two quotes within quotes stand for one, so the second is skipped.
        cell += letter;
        index += 1;
      } else isQuoted = false;
    } else if (letter === '"' && cell === '') isQuoted = true;
    else if (letter === delimiter) endCell();
    else if (letter === '\n' || letter === '\r') {
      if (letter === '\r' && text[index + 1] === '\n') index += 1;
      endRow();
    } else cell += letter;
  }
  if (isQuoted) throw new Error('表格存在未闭合的引号。');
  // Ends the last line. After a final line break this adds a blank row, which the caller drops.
  endRow();
  return rows;
}
