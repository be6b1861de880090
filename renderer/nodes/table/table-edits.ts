// How a table changes by hand. Nothing is answered where the table would not be valid any more.
import { type DelimitedTable, TABLE_LIMITS } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { equalJson, listOf } from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';

export interface TablePlace {
  /** The header is row −1. */
  row: number;
  column: number;
}

export const HEADER_ROW = -1;

/**
 * Missing columns or rows become empty lists, and cells become strings whatever was stored.
 */
export function tableOf({ columns = [], rows = [] }: NodeData): DelimitedTable {
  return {
    columns: columns.map(String),
    rows: rows.map((row) => listOf(row).map(String)),
  };
}

/**
 * A place outside the table reads as empty text instead of failing.
 */
export const cellAt = ({ columns, rows }: DelimitedTable, { row, column }: TablePlace): string =>
  (row === HEADER_ROW ? columns : rows[row])?.[column] ?? '';

/** Where a cell is now that somebody has changed the table; nowhere once its row or column is gone. */
export function placeAfterChange(
  before: DelimitedTable,
  after: DelimitedTable,
  place: TablePlace,
): TablePlace | null {
  const isHeader = place.row === HEADER_ROW;
  // A new column makes each row differ, but their number stays the same, so the row keeps its
  // index.
  const row = isHeader ? HEADER_ROW : indexAfterChange(before.rows, after.rows, place.row);
  const column = indexAfterChange(before.columns, after.columns, place.column);
  return row === null || column === null ? null : { row, column };
}

/** Rows and columns have no names of their own: what stands before and after the change tells them. */
function indexAfterChange(
  before: readonly unknown[],
  after: readonly unknown[],
  index: number,
): number | null {
  const shift = after.length - before.length;
  const most = Math.min(before.length, after.length);
  let above = 0;
  // Counts the equal entries at the front; an index among them has not moved.
  while (above < most && equalJson(before[above], after[above])) above += 1;
  if (index < above) return index;
  let below = 0;
  // Stopping at most - above keeps an entry from being counted from both ends, which matters when
  // duplicates stand side by side.
  while (below < most - above && equalJson(before.at(-1 - below), after.at(-1 - below))) below += 1;
  // These keep their distance from the end: when row 0 of four goes, below is 3 and shift is −1,
  // so row 2 becomes row 1.
  if (index >= before.length - below) return index + shift;
  const between = after.slice(above, after.length - below);
  // The first equal entry wins, so among duplicates it may be another one that reads the same.
  const found = between.findIndex((item) => equalJson(item, before[index]));
  if (found >= 0) return above + found;
  // As many as before: it was rewritten.
  return shift === 0 ? index : null;
}

export function withCell(
  { columns, rows }: DelimitedTable,
  { row, column }: TablePlace,
  text: string,
): DelimitedTable | null {
  if (row !== HEADER_ROW) {
    // Copies are made and the old table stays as it was. The place must exist, since with() throws
    // for a column outside the row.
    const next = rows[row]!.with(column, text.slice(0, TABLE_LIMITS.cell));
    return { columns, rows: rows.with(row, next) };
  }
  // Trimmed before it is cut, so blanks in front use up none of the limit. A name of blanks only
  // is refused.
  const name = text.trim().slice(0, TABLE_LIMITS.header);
  return name === '' ? null : { columns: columns.with(column, name), rows };
}

export function withRowAfter({ columns, rows }: DelimitedTable, row: number): DelimitedTable | null {
  if (rows.length >= TABLE_LIMITS.rows) return null;
  const empty = columns.map(() => '');
  // After the header, row −1, this inserts at index 0.
  return { columns, rows: rows.toSpliced(row + 1, 0, empty) };
}

export function withColumnAfter(
  { columns, rows }: DelimitedTable,
  column: number,
  name: string,
): DelimitedTable | null {
  if (columns.length >= TABLE_LIMITS.columns) return null;
  // Header and rows grow at the same index, or the cells would stand under the wrong names.
  return {
    columns: columns.toSpliced(column + 1, 0, name),
    rows: rows.map((row) => row.toSpliced(column + 1, 0, '')),
  };
}

export function withoutRow({ columns, rows }: DelimitedTable, row: number): DelimitedTable | null {
  return row === HEADER_ROW ? null : { columns, rows: rows.toSpliced(row, 1) };
}

export function withoutColumn({ columns, rows }: DelimitedTable, column: number): DelimitedTable | null {
  if (columns.length === 1) return null;
  return { columns: columns.toSpliced(column, 1), rows: rows.map((row) => row.toSpliced(column, 1)) };
}
