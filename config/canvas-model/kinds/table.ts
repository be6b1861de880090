/*
 * Defines how a table card that holds its own columns and rows starts out, is validated, sized and
 * read. For its detail, the node is first turned into a table document and then into the compact
 * form for language models.
 */
import { isNonBlank, isTextUpTo, type JsonObject } from '../../contracts/json-values.ts';
import { TABLE_LIMITS } from './delimited-table.ts';
import { NODE_WIDTH, type NodeKind } from './node-kind.ts';
import { inlineTableNodeToDocument, tableDocumentToLlmContent } from './table-llm-content.ts';

export const tableKind: NodeKind = {
  id: 'table',
  catalog: { label: '表格', category: 'structure', showInAddMenu: false },
  newData: () => ({ columns: ['列 1', '列 2'], rows: [['', '']] }),
  isValidData: validTable,
  size: { width: NODE_WIDTH, height: 162 },
  // Five columns ask for 5 * 128 + 32 = 672 in width, and ten rows for 108 + 10 * 27 = 378 in
  // height, before the bounds apply.
  autoSize(data) {
    const columns = data.columns?.length ?? 2;
    const rows = data.rows?.length ?? 1;
    return {
      width: Math.max(NODE_WIDTH, Math.min(900, columns * 128 + 32)),
      height: Math.max(160, Math.min(640, 108 + rows * 27)),
    };
  },
  links: 'incoming',
  isFreeOfMedia: true,
  isWrittenInPlace: true,
  readable: ({ columns = [], rows = [] }) => ({ columns, rows }),
  detail: (node) => ({ tableContent: tableDocumentToLlmContent(inlineTableNodeToDocument(node)) }),
};

/**
 * At least one column is required, while rows may be empty. Each row must have as many cells as
 * there are columns.
 */
function validTable({ columns, rows }: JsonObject): boolean {
  return (
    Array.isArray(columns) &&
    columns.length >= 1 &&
    columns.length <= TABLE_LIMITS.columns &&
    columns.every((column) => isNonBlank(column) && column.length <= TABLE_LIMITS.header) &&
    Array.isArray(rows) &&
    rows.length <= TABLE_LIMITS.rows &&
    rows.every(
      (row) =>
        Array.isArray(row) &&
        row.length === columns.length &&
        row.every((cell) => isTextUpTo(cell, TABLE_LIMITS.cell)),
    )
  );
}
