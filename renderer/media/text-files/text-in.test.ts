/*
 * Checks that `textIn` gives the same words for one small table in three encodings, and that a
 * byte limit which cuts a letter in two drops the broken letter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDelimitedTable } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { textIn } from './text-in.ts';

test('a table keeps its words, whichever program has written it', async () => {
  const sea = [0xba, 0xa3];
  const files = [
    new Blob(['海,1\n海,2']),
    new Blob([Uint8Array.of(...sea, 0x2c, 0x31, 0x0a, ...sea, 0x2c, 0x32)]),
    new Blob([
      Uint8Array.of(0xff, 0xfe),
      new Uint8Array(Uint16Array.from('海,1\n海,2', (letter) => letter.charCodeAt(0)).buffer),
    ]),
  ];
  for (const file of files) {
    assert.deepEqual(parseDelimitedTable(await textIn(file)), { columns: ['海', '1'], rows: [['海', '2']] });
  }
});

test('the beginning of a long text may end within a letter', async () => {
  // 海 takes three bytes in UTF-8, so 4 bytes hold one letter and a third of the next.
  assert.equal(await textIn(new Blob(['海海']), 4), '海');
  assert.equal(await textIn(new Blob([Uint8Array.of(0xba, 0xa3, 0xba, 0xa3)]), 3), '海');
});
