// Reads rows straight from the pages of a SQLite file. A project list needs a handful of short fields of every
// project; an engine would load each database whole, with all conversations and undo steps in it.
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

export type SqliteField = string | number | Uint8Array | null | undefined;
/** Indexed by column position; only the selected positions are filled. */
export type SqliteRow = readonly SqliteField[];

export interface VisitOptions {
  /** Longest field in bytes that is read. */
  maxFieldBytes?: number;
  /** Whether a longer selected field fails the read; otherwise it reads as absent. */
  strictSelected?: boolean;
}

export interface SqlitePages {
  /** Table name to the number of its root page. */
  readonly tables: ReadonlyMap<string, number>;
  rows(root: number, columns: readonly number[]): SqliteRow[];
  /** Rows in ascending order of their ids. */
  visitRows(
    root: number,
    columns: readonly number[],
    visit: (row: SqliteRow) => void,
    options?: VisitOptions,
  ): void;
}

const DEFAULT_FIELD_BYTES = 64 * 1024;
const HEADER_BYTES = 100;
const MAGIC = 'SQLite format 3\0';
const INTERIOR_PAGE = 5;
const LEAF_PAGE = 13;

export function withSqlitePageReader<T>(path: string, read: (pages: SqlitePages) => T): T {
  const handle = openSync(path, 'r');
  try {
    return read(createPages(openPageFile(handle)));
  } finally {
    closeSync(handle);
  }
}

interface PageFile {
  /** Bytes of a page that hold content. */
  usable: number;
  pageCount: number;
  readPage(pageNumber: number): Buffer;
}

function openPageFile(handle: number): PageFile {
  const fileSize = fstatSync(handle).size;
  const readAt = (position: number, length: number): Buffer => {
    const bytes = Buffer.allocUnsafe(length);
    check(readSync(handle, bytes, 0, length, position) === length);
    return bytes;
  };
  const header = readAt(0, HEADER_BYTES);
  check(header.toString('latin1', 0, MAGIC.length) === MAGIC);
  const stored = header.readUInt16BE(16);
  const pageSize = stored === 1 ? 65536 : stored;
  check(pageSize >= 512 && (pageSize & (pageSize - 1)) === 0);
  return {
    usable: pageSize - header[20]!,
    pageCount: Math.ceil(fileSize / pageSize),
    readPage(pageNumber) {
      check(Number.isInteger(pageNumber) && pageNumber >= 1 && pageNumber * pageSize <= fileSize);
      return readAt((pageNumber - 1) * pageSize, pageSize);
    },
  };
}

function createPages(file: PageFile): SqlitePages {
  const tables = new Map<string, number>();
  const visitRows: SqlitePages['visitRows'] = (root, columns, visit, options = {}) => {
    const { maxFieldBytes = DEFAULT_FIELD_BYTES, strictSelected = false } = options;
    const selection = { columns: new Set(columns), maxFieldBytes, strictSelected };
    visitCells(file, root, (page, cell) => visit(readRecord(openPayload(file, page, cell), selection)));
  };
  visitRows(1, [0, 1, 3], (row) => {
    if (row[0] === 'table') tables.set(String(row[1]), Number(row[3]));
  });
  return {
    tables,
    visitRows,
    rows(root, columns) {
      const rows: SqliteRow[] = [];
      visitRows(root, columns, (row) => rows.push(row));
      return rows;
    },
  };
}

/** Walks a table's tree from its lowest row id up and hands every leaf cell to the visitor. */
function visitCells(file: PageFile, root: number, visit: (page: Buffer, cell: number) => void): void {
  const visited = new Set<number>();
  const waiting = [root];
  for (let pageNumber = waiting.pop(); pageNumber !== undefined; pageNumber = waiting.pop()) {
    check(!visited.has(pageNumber));
    visited.add(pageNumber);
    const page = file.readPage(pageNumber);
    const header = pageNumber === 1 ? HEADER_BYTES : 0;
    const type = page[header];
    check(type === INTERIOR_PAGE || type === LEAF_PAGE);
    const cells = readCellOffsets(
      page,
      header + (type === LEAF_PAGE ? 8 : 12),
      page.readUInt16BE(header + 3),
      file,
    );
    if (type === LEAF_PAGE) {
      for (const cell of cells) visit(page, cell);
    } else {
      waiting.push(page.readUInt32BE(header + 8));
      for (const cell of cells.reverse()) {
        check(cell + 4 <= file.usable);
        waiting.push(page.readUInt32BE(cell));
      }
    }
  }
}

function readCellOffsets(page: Buffer, start: number, count: number, { usable }: PageFile): number[] {
  check(start + 2 * count <= usable);
  return Array.from({ length: count }, (_, index) => page.readUInt16BE(start + 2 * index));
}

/** Reads a record's bytes in ascending order, one overflow page at a time. */
interface Payload {
  size: number;
  /** The bytes that stand in the leaf page itself: all of a short record, at least the start of a long one. */
  local: Buffer;
  read(start: number, length: number): Buffer;
}

function openPayload(file: PageFile, page: Buffer, cell: number): Payload {
  const { usable } = file;
  const [size, afterSize] = readVarint(page, cell, usable);
  const [, start] = readVarint(page, afterSize, usable);
  const localSize = localBytes(size, usable);
  const end = start + localSize;
  check(end + (localSize < size ? 4 : 0) <= usable);
  const local = page.subarray(start, end);

  let chunk = local;
  let chunkStart = 0;
  let nextPage = localSize < size ? page.readUInt32BE(end) : 0;
  let pagesRead = 0;
  const advance = () => {
    pagesRead += 1;
    check(nextPage !== 0 && pagesRead <= 4 * file.pageCount);
    const overflow = file.readPage(nextPage);
    chunkStart += chunk.length;
    chunk = overflow.subarray(4, usable);
    nextPage = overflow.readUInt32BE(0);
  };
  return {
    size,
    local,
    read(from, length) {
      check(from + length <= size);
      const bytes = Buffer.allocUnsafe(length);
      for (let filled = 0; filled < length; ) {
        while (from + filled >= chunkStart + chunk.length) advance();
        filled += chunk.copy(bytes, filled, from + filled - chunkStart);
      }
      return bytes;
    },
  };
}

/** How many bytes of a record stand in its leaf page; the rest fills overflow pages. */
function localBytes(size: number, usable: number): number {
  const most = usable - 35;
  if (size <= most) return size;
  const least = Math.floor(((usable - 12) * 32) / 255) - 23;
  const fitting = least + ((size - least) % (usable - 4));
  return fitting <= most ? fitting : least;
}

interface Selection {
  columns: ReadonlySet<number>;
  maxFieldBytes: number;
  strictSelected: boolean;
}

function readRecord(payload: Payload, selection: Selection): SqliteRow {
  const [headerSize, firstType] = readVarint(payload.local, 0, payload.local.length);
  check(headerSize <= selection.maxFieldBytes && headerSize >= firstType);
  const header = payload.read(0, headerSize);
  const row: SqliteField[] = [];
  let offset = headerSize;
  for (let at = firstType, column = 0; at < headerSize; column += 1) {
    const [type, next] = readVarint(header, at, headerSize);
    const length = fieldLength(type);
    check(offset + length <= payload.size);
    if (selection.columns.has(column)) {
      if (length <= selection.maxFieldBytes) row[column] = decodeField(type, payload.read(offset, length));
      else if (selection.strictSelected) throw new Error('project_metadata_field_too_large');
    }
    offset += length;
    at = next;
  }
  return row;
}

function fieldLength(type: number): number {
  check(type !== 10 && type !== 11);
  return type >= 12 ? Math.floor((type - 12) / 2) : [0, 1, 2, 3, 4, 6, 8, 8, 0, 0][type]!;
}

function decodeField(type: number, bytes: Buffer): SqliteField {
  if (type === 0) return null;
  if (type === 8 || type === 9) return type - 8;
  if (type === 7) return bytes.readDoubleBE(0);
  if (type === 6) return Number(bytes.readBigInt64BE(0));
  if (type < 7) return bytes.readIntBE(0, bytes.length);
  return type % 2 === 0 ? bytes : bytes.toString('utf8');
}

/** The value and the offset after it. */
function readVarint(bytes: Buffer, start: number, end: number): [value: number, next: number] {
  let value = 0;
  for (let at = start; ; at += 1) {
    check(at < end);
    const byte = bytes[at]!;
    const isNinth = at === start + 8;
    value = isNinth ? value * 256 + byte : value * 128 + (byte & 127);
    check(value <= Number.MAX_SAFE_INTEGER);
    if (isNinth || byte < 128) return [value, at + 1];
  }
}

function check(holds: boolean): asserts holds {
  if (!holds) throw new Error('project_database_corrupt');
}
