/*
 * Checks that a cell in the midst of being written is found again after the table changed. Each
 * entry names a change, the table after it and the expected place, where null means that the cell
 * is gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DelimitedTable } from '../../../config/canvas-model/kinds/delimited-table.ts';
import {
  placeAfterChange,
  type TablePlace,
  withCell,
  withColumnAfter,
  withoutColumn,
  withoutRow,
  withRowAfter,
} from './table-edits.ts';

/**
 * No two rows are equal, so a row that is looked up by its contents can only be one.
 */
const table: DelimitedTable = {
  columns: ['shot', 'seconds'],
  rows: [
    ['wide', '3'],
    ['', ''],
    ['close', '4'],
    ['end', '1'],
  ],
};
const CLOSE = { row: 2, column: 1 };

/**
 * The fourth entry matches at neither end, so only the contents tell: 'close' moves from row 2 to
 * row 1.
 */
const CHANGES: [string, DelimitedTable | null, TablePlace | null][] = [
  ['a row above goes', withoutRow(table, 0), { row: 1, column: 1 }],
  ['a row below goes', withoutRow(table, 3), CLOSE],
  ['its own row goes', withoutRow(table, 2), null],
  [
    'rows around it go, and others come',
    {
      ...table,
      rows: [
        ['new', '1'],
        ['close', '4'],
        ['other', ''],
      ],
    },
    { row: 1, column: 1 },
  ],
  ['one comes in front and the last goes', withRowAfter(withoutRow(table, 3)!, -1), { row: 3, column: 1 }],
  ['somebody writes in its row', withCell(table, { row: 2, column: 0 }, 'closer'), CLOSE],
  ['a column comes in front', withColumnAfter(table, -1, 'place'), { row: 2, column: 2 }],
  ['its own column goes', withoutColumn(table, 1), null],
];
for (const [what, after, place] of CHANGES) {
  test(`a cell that is being written is found again when ${what}`, () => {
    assert.deepEqual(placeAfterChange(table, after!, CLOSE), place);
  });
}
