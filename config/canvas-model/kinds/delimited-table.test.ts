/*
 * Runs parseDelimitedTable on whole texts and compares the full table, or the message it is
 * refused with.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDelimitedTable } from './delimited-table.ts';

test('tables are read by tabs or commas', () => {
  // The second text shows that names lose the blanks around them while unquoted cells keep theirs;
  // the third, that quotes are plain letters between tabs.
  const cases: [string, string[], string[][]][] = [
    ['a,b\n1,2\n', ['a', 'b'], [['1', '2']]],
    ['\uFEFFa , b\r\n 1 ,"x, ""y"""\r', ['a', 'b'], [[' 1 ', 'x, "y"']]],
    ['a\tb,c\n"1\t2', ['a', 'b,c'], [['"1', '2']]],
    ['a,b\n1,', ['a', 'b'], [['1', '']]],
  ];
  for (const [text, columns, rows] of cases) assert.deepEqual(parseDelimitedTable(text), { columns, rows });
});

test('a table that does not fit is refused with its reason', () => {
  // The line break after the last row adds no row of its own, so `count` is exact: 1000 rows pass
  // here, and 1001 are refused below.
  const rows = (count: number) => `a\n${'1\n'.repeat(count)}`;
  assert.equal(parseDelimitedTable(rows(1000)).rows.length, 1000);
  const cases: [string, string][] = [
    ['', '表格文件没有表头'],
    [' \n1', '表格文件没有表头'],
    [' ,b\n1,2', '表头无效或超过 100 列'],
    [Array(101).fill('a').join(','), '表头无效或超过 100 列'],
    ['a'.repeat(129), '表头无效或超过 100 列'],
    ['a,b\n\n1,2', '行列数量不一致或内容超限'],
    ['a,b\n1,2\n\n', '行列数量不一致或内容超限'],
    [rows(1001), '行列数量不一致或内容超限'],
    [`a\n${'x'.repeat(10_001)}`, '行列数量不一致或内容超限'],
  ];
  for (const [text, message] of cases) assert.throws(() => parseDelimitedTable(text), { message });
});
