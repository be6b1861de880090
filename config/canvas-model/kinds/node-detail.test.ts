/*
 * Checks what is added to a node when it is described to language models: the content of a table,
 * the children of a group, or nothing. The nodes are built by one small helper, and the table
 * document is also passed straight to its own converter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { projectCanvasNodeDetail } from './node-detail.ts';
import { tableDocumentToLlmContent } from './table-llm-content.ts';

function node(id: string, type: string, more: Partial<CanvasNode> = {}): CanvasNode {
  return { id, type, position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data: {}, ...more };
}

test('a table node comes with its content in column order', () => {
  const table = node('t', 'table', { data: { columns: ['A', 'B'], rows: [['x', 'y'], ['z']] } });
  // Plain column names become text columns 200 wide, and the short row `['z']` is filled up with
  // null to the number of columns.
  assert.deepEqual(projectCanvasNodeDetail(table, [])!.tableContent, {
    columns: [
      { title: 'A', type: 'text', width: 200 },
      { title: 'B', type: 'text', width: 200 },
    ],
    rows: [{ cells: ['x', 'y'] }, { cells: ['z', null] }],
  });
  assert.deepEqual(projectCanvasNodeDetail(node('e', 'table'), [])!.tableContent, { columns: [], rows: [] });
});

test('a table document loses its ids, and conditions on columns that are gone', () => {
  const picture = { assetId: 'a', name: 'n', kind: 'image', path: '/home/u/n.png' };
  const condition = { id: 'k', op: 'is', value: 1 };
  const document = {
    version: 1 as const,
    columns: [{ id: 'c', title: 'C', type: 'attachment', visible: false }],
    rows: [{ id: 'r', cells: { c: [picture] }, height: 40 }],
    filter: { match: 'all' as const, conditions: [{ ...condition, columnId: 'gone' }] },
  };
  // The only condition names a missing column, so the whole filter goes. The row height and the
  // path of the attachment are left out as well.
  assert.deepEqual(tableDocumentToLlmContent(document), {
    columns: [{ title: 'C', type: 'attachment', visible: false }],
    rows: [{ cells: [[{ assetId: 'a', name: 'n', kind: 'image' }]] }],
  });
  // Of the two conditions now there, only the one on `c` is kept, with the column's position
  // instead of its id.
  document.filter.conditions.push({ ...condition, columnId: 'c' });
  assert.deepEqual(tableDocumentToLlmContent(document).filter, {
    match: 'all',
    conditions: [{ columnIndex: 0, op: 'is', value: 1 }],
  });
});

test('a group node lists up to 50 children', () => {
  // The ids run downwards from `n99` to `n49`. Finding `n49` first shows that the children are put
  // in order before the list is cut.
  const children = Array.from({ length: 51 }, (_, index) =>
    node(`n${99 - index}`, 'clip', { parentId: 'g' }),
  );
  const group = node('g', 'group');
  const all = projectCanvasNodeDetail(group, [group, ...children])!;
  assert.deepEqual([all.childIds!.length, all.childIds![0], all.childIdsTotal], [50, 'n49', 51]);
  // Exactly 50 children are all listed, so no total is given.
  const fifty = projectCanvasNodeDetail(group, children.slice(1))!;
  assert.deepEqual([fifty.childIds!.length, 'childIdsTotal' in fifty], [50, false]);
  // The same object comes back, not a copy, when there is nothing to add.
  assert.equal(projectCanvasNodeDetail(children[0], []), children[0]);
  assert.equal(projectCanvasNodeDetail(undefined, []), undefined);
});
