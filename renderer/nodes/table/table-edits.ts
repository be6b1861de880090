// How a table changes by hand. Nothing is answered where the table would not be valid any more.
import { type DelimitedTable, TABLE_LIMITS } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { type JsonObject, listOf } from '../../../config/contracts/json-values.ts';

export interface TablePlace {
  /** The header is row −1. */
  row: number;
  column: number;
}

export const HEADER_ROW = -1;

export function tableOf({ columns, rows }: JsonObject): DelimitedTable {
  return {
    columns: listOf(columns).map(String),
    rows: listOf(rows).map((row) => listOf(row).map(String)),
  };
}

export function withCell(
  { columns, rows }: DelimitedTable,
  { row, column }: TablePlace,
  text: string,
): DelimitedTable | null {
  if (row !== HEADER_ROW) {
    const next = rows[row]!.with(column, text.slice(0, TABLE_LIMITS.cell));
    return { columns, rows: rows.with(row, next) };
  }
  const name = text.trim().slice(0, TABLE_LIMITS.header);
  return name === '' ? null : { columns: columns.with(column, name), rows };
}

export function withRowAfter({ columns, rows }: DelimitedTable, row: number): DelimitedTable | null {
  if (rows.length >= TABLE_LIMITS.rows) return null;
  const empty = columns.map(() => '');
  return { columns, rows: rows.toSpliced(row + 1, 0, empty) };
}

export function withColumnAfter(
  { columns, rows }: DelimitedTable,
  column: number,
  name: string,
): DelimitedTable | null {
  if (columns.length >= TABLE_LIMITS.columns) return null;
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
