// Tables from text: one line a row, parted by tabs or commas.
import { failure } from '../../contracts/failure.ts';

export interface DelimitedTable {
  columns: string[];
  rows: string[][];
}

/** What a table on the canvas may hold. */
export const TABLE_LIMITS = Object.freeze({ columns: 100, header: 128, rows: 1000, cell: 10_000 });

export function parseDelimitedTable(text: string): DelimitedTable {
  // Lines are cut before quotes are looked at, so a line break within quotes still ends the row.
  const lines = text
    .replace(/^\uFEFF/, '')
    .replaceAll(/\r\n?/g, '\n')
    .split('\n');
  // Drops just the empty piece after a final line break. A second one stays as a row with one
  // empty cell, which fails beside two columns.
  if (lines.at(-1) === '') lines.pop();
  const [header = '', ...others] = lines;
  if (header.trim() === '') throw failure('table_file_header_missing');
  // The header chooses for all rows: one tab in it makes commas plain text everywhere.
  const cellsOf = header.includes('\t') ? (line: string) => line.split('\t') : commaSeparatedCells;

  const columns = cellsOf(header).map((name) => name.trim());
  const isNamed = columns.every((name) => name !== '' && name.length <= TABLE_LIMITS.header);
  if (columns.length > TABLE_LIMITS.columns || !isNamed) throw failure('table_file_header_invalid');

  // Counted before any row is cut into cells, so a text that is far too long costs no more work.
  if (others.length > TABLE_LIMITS.rows) throw failure('table_file_rows_invalid');
  const rows = others.map(cellsOf);
  const isWhole = rows.every(
    (row) => row.length === columns.length && row.every((cell) => cell.length <= TABLE_LIMITS.cell),
  );
  if (!isWhole) throw failure('table_file_rows_invalid');
  return { columns, rows };
}

/** A cell in quotes may hold commas, and quotes written twice. */
function commaSeparatedCells(line: string): string[] {
  const cells: string[] = [];
  let at = 0;
  for (;;) {
    // Sticky, so it matches at `at` or not at all. The closing quote must be followed by a comma
    // or the end; `"a"b` is therefore read as it stands.
    const quoted = /\s*"((?:[^"]|"")*)"\s*(?=,|$)/y;
    quoted.lastIndex = at;
    const inQuotes = quoted.exec(line);
    const comma = line.indexOf(',', at);
    const end = inQuotes ? quoted.lastIndex : comma < 0 ? line.length : comma;
    cells.push(inQuotes ? inQuotes[1]!.replaceAll('""', '"') : line.slice(at, end));
    if (end >= line.length) return cells;
    // After `1,` this is 2, the length of the line, so one more round adds the empty last cell.
    at = end + 1;
  }
}
