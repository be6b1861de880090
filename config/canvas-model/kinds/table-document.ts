// Table files: typed columns, rows with stable ids, attachments and a filter. The editor owns the column types and
// the filter operators; they are carried as they are.
import { isFiniteNumber, isObject, type JsonObject, objectOf } from '../../contracts/json-values.ts';

export interface TableColumn {
  id: string;
  title: string;
  type: string;
  visible: boolean;
  width?: number;
}

export interface TableAttachment {
  assetId: string;
  name: string;
  kind: string;
  [detail: string]: unknown;
}

export type TableCell = string | number | boolean | null | TableAttachment[];

export interface TableRow {
  id: string;
  /**
   * Keyed by column id, so the order of the columns can change without touching the rows.
   */
  cells: Record<string, TableCell | undefined>;
  height?: number;
}

export interface TableCondition {
  id: string;
  columnId: string;
  op: string;
  value?: unknown;
}

export interface TableFilter {
  match: 'all' | 'any';
  conditions: TableCondition[];
}

export type TableRowHeight = (typeof ROW_HEIGHT_ORDER)[number];

export interface TableDocument {
  version: typeof TABLE_DOCUMENT_VERSION;
  columns: TableColumn[];
  rows: TableRow[];
  filter?: TableFilter;
  rowHeight?: TableRowHeight;
}

export const TABLE_DOCUMENT_VERSION = 1;
export const ROW_HEIGHT_ORDER = ['low', 'medium', 'tall', 'extraTall'] as const;
export const MIN_ROW_HEIGHT_PX = 28;
export const MAX_ROW_HEIGHT_PX = 600;

const BASE_36 = '0123456789abcdefghijklmnopqrstuvwxyz';

/**
 * The list is compared strictly, so a value of whatever type may be passed; the cast only
 * satisfies the type of `includes`.
 */
export function isTableRowHeight(value: unknown): value is TableRowHeight {
  return ROW_HEIGHT_ORDER.includes(value as TableRowHeight);
}

/**
 * Rounds before it clamps, so the result is a whole number from 28 to 600: 33.6 gives 34, and 12
 * gives 28.
 */
export function clampRowHeightPx(value: number): number {
  return Math.min(Math.max(Math.round(value), MIN_ROW_HEIGHT_PX), MAX_ROW_HEIGHT_PX);
}

/**
 * Undefined means that the row has no height of its own. Text such as '40' is not converted.
 */
export function sanitizeRowHeightOverride(value: unknown): number | undefined {
  return isFiniteNumber(value) ? clampRowHeightPx(value) : undefined;
}

export function newColumnId(): string {
  return `col_${randomBase36(8)}`;
}

export function newRowId(): string {
  return `row_${randomBase36(8)}`;
}

export function newConditionId(): string {
  return `cond_${randomBase36(8)}`;
}

/** Relative; the caller knows the folder it belongs to. */
export function newTablePath(): string {
  return `.vesk/tables/${randomBase36(12)}.vesktable`;
}

export function defaultColumnWidth(type: string): number {
  return type === 'number' ? 120 : 200;
}

/**
 * Starts with one visible text column, 200 wide, and no rows.
 */
export function createEmptyDocument(defaultColumnTitle = 'Text'): TableDocument {
  const type = 'text';
  const column = { id: newColumnId(), title: defaultColumnTitle, type, visible: true };
  return {
    version: TABLE_DOCUMENT_VERSION,
    columns: [{ ...column, width: defaultColumnWidth(type) }],
    rows: [],
  };
}

export function serializeTableDocument(document: TableDocument): string {
  return JSON.stringify(document, null, 2);
}

/**
 * Checks from the outside in: JSON syntax, object, version, then the two arrays, and throws at the
 * first that fails. Top-level keys other than those read here are not carried over.
 */
export function parseTableDocument(text: string): TableDocument {
  const parsed: unknown = JSON.parse(text);
  // Lets arrays through; they fail at the version check below.
  if (typeof parsed !== 'object' || parsed === null) {
    throw new Error('Invalid table document: not an object');
  }
  const { version, columns, rows, filter: rawFilter, rowHeight } = parsed as JsonObject;
  if (version !== TABLE_DOCUMENT_VERSION) {
    throw new Error(`Unsupported table document version: ${version}`);
  }
  if (!Array.isArray(columns) || !Array.isArray(rows)) {
    throw new Error('Invalid table document: columns/rows must be arrays');
  }
  const filter = migrateFilter(rawFilter);
  // Filter and row height are spread in only when valid, so their keys are absent rather than
  // undefined, and a document without them equals itself after a round trip.
  return {
    version,
    columns,
    rows: rows.map(withValidHeight),
    ...(filter && { filter }),
    ...(isTableRowHeight(rowHeight) && { rowHeight }),
  };
}

/** Reads the single condition that a filter once was as a list of one. */
export function migrateFilter(raw: unknown): TableFilter | undefined {
  if (!isObject(raw)) return undefined;
  // The list decides which form this is. An empty one counts as no filter, so the result has at
  // least one condition.
  if (Array.isArray(raw.conditions)) {
    if (raw.conditions.length === 0) return undefined;
    return { match: raw.match === 'all' ? 'all' : 'any', conditions: raw.conditions.map(readCondition) };
  }
  if (!raw.columnId || !raw.op) return undefined;
  // The id is cleared so that readCondition gives a fresh one: { columnId: 'c', op: 'is', value: 1
  // } becomes a list of one condition, matched by 'any'.
  return { match: 'any', conditions: [readCondition({ ...raw, id: undefined })] };
}

/**
 * An empty or missing id is replaced by a new random one; column id, operator and value pass
 * through as they are.
 */
function readCondition(raw: unknown): TableCondition {
  const { id, columnId, op, value } = objectOf(raw);
  return { id: (id as string) || newConditionId(), columnId: columnId as string, op: op as string, value };
}

function withValidHeight(row: unknown): TableRow {
  if (!isObject(row)) throw new TypeError();
  const { height, ...rest } = row;
  // An untouched row is returned as the same object, and a null height is kept as null.
  if (height === undefined || height === null) return row as unknown as TableRow;
  const valid = sanitizeRowHeightOverride(height);
  if (valid === height) return row as unknown as TableRow;
  // Reached only when the height has to change: 900 becomes 600, while one that is not a number is
  // left out together with its key.
  return { ...rest, ...(valid !== undefined && { height: valid }) } as unknown as TableRow;
}

function randomBase36(length: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length));
  // Each random byte picks one digit by its remainder: byte 40 gives 40 % 36 = 4, the digit '4'.
  return Array.from(bytes, (byte) => BASE_36[byte % BASE_36.length]).join('');
}
