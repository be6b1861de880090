// Tables as language models and agent tools read them: compact, without ids.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { listOf, objectOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import {
  defaultColumnWidth,
  TABLE_DOCUMENT_VERSION,
  type TableAttachment,
  type TableCell,
  type TableDocument,
  type TableFilter,
  type TableRowHeight,
} from './table-document.ts';

export interface TableLlmContent {
  /**
   * `visible` appears only for hidden columns, so its absence means shown.
   */
  columns: { title: string; type: string; visible?: false; width?: number }[];
  /** Cells in the order of the columns. */
  rows: { cells: unknown[] }[];
  filter?: {
    match: TableFilter['match'];
    conditions: { columnIndex: number; op: string; value: unknown }[];
  };
  rowHeight?: TableRowHeight;
}

/**
 * Column ids are dropped on the way, so position takes their place: cells follow the order of the
 * columns, and conditions name a column by its index. Optional fields are left out when they have
 * nothing to say.
 */
export function tableDocumentToLlmContent(document: TableDocument): TableLlmContent {
  const { columns, rowHeight } = document;
  const filter = compactFilter(document);
  return {
    columns: columns.map(({ title, type, visible, width }) => ({
      title,
      type,
      ...(visible === false && { visible }),
      ...(width !== undefined && { width }),
    })),
    rows: document.rows.map((row) => {
      const cells = objectOf(row.cells);
      // Each row gets exactly one entry per column, null where it has no cell. The own-key check
      // keeps a column id like 'constructor' from finding an inherited member.
      return { cells: columns.map(({ id }) => compactCell(Object.hasOwn(cells, id) ? cells[id] : null)) };
    }),
    ...(filter && { filter }),
    ...(rowHeight && { rowHeight }),
  };
}

/** The table that a table node holds in itself. */
export function inlineTableNodeToDocument(node: Pick<CanvasNode, 'data'>): TableDocument {
  const { columns: titles = [], rows: lines = [] } = dataOf(node);
  const type = 'text';
  // Ids are made from positions, so the same node gives the same document each time, and the rows
  // below can use them as keys.
  const columns = titles.map((title, index) => ({
    id: `col_${index}`,
    title: String(title),
    type,
    visible: true,
    width: defaultColumnWidth(type),
  }));
  // Walks the columns rather than the cells: a short row is filled up with null, and cells beyond
  // the last column are dropped.
  const rows = lines.map((cells, index) => ({
    id: `row_${index}`,
    cells: Object.fromEntries(
      columns.map(({ id }, column) => [id, (listOf(cells)[column] ?? null) as TableCell]),
    ),
  }));
  return { version: TABLE_DOCUMENT_VERSION, columns, rows };
}

function compactCell(cell: unknown): unknown {
  // An array is a list of attachments, cut down to three fields each; other values pass through,
  // with undefined turned into null.
  if (!Array.isArray(cell)) return cell ?? null;
  return cell.map(({ assetId, name, kind }: TableAttachment) => ({ assetId, name, kind }));
}

/** Conditions on columns that are gone say nothing any more. */
function compactFilter({ filter, columns }: TableDocument): TableLlmContent['filter'] {
  if (!filter) return undefined;
  // With columns a and b, a condition on b gets index 1, and one on a removed column gets -1 and
  // is filtered out. If none is left, the whole filter goes.
  const conditions = filter.conditions
    .map(({ columnId, op, value }) => ({
      columnIndex: columns.findIndex(({ id }) => id === columnId),
      op,
      value,
    }))
    .filter(({ columnIndex }) => columnIndex >= 0);
  return conditions.length > 0 ? { match: filter.match, conditions } : undefined;
}
