// Reads what an archive holds from the directory at its end. Nothing is unpacked.

export interface ZipEntry {
  /** With a slash at the end for a folder. */
  path: string;
  isFolder: boolean;
  /** Unpacked, in bytes. */
  size: number;
}

/**
 * The message is a short code such as zip_too_large, not a sentence for the user; the tests
 * compare it.
 */
export class ZipArchiveError extends Error {}

export const MAX_ZIP_BYTES = 64 * 1024 ** 2;
const MAX_ENTRIES = 20_000;

const END_SIGNATURE = 0x06054b50;
const END_LENGTH = 22;
/**
 * The comment's length is a 16-bit field, so the end record starts at most this far before its
 * last possible place.
 */
const MAX_COMMENT = 0xffff;
const LARGE_END_SIGNATURE = 0x06064b50;
const LARGE_END_LENGTH = 56;
const LOCATOR_SIGNATURE = 0x07064b50;
const LOCATOR_LENGTH = 20;
const HEADER_SIGNATURE = 0x02014b50;
const HEADER_LENGTH = 46;
const UTF8_FLAG = 1 << 11;
/** Stands where a number did not fit; a longer one is found elsewhere. */
const LARGE_16 = 0xffff;
const LARGE_32 = 0xffffffff;
const LARGE_SIZES = 1;

/**
 * Walks the central directory header by header, starting where directoryPlace says. Names that
 * come to nothing, such as '/', are left out, so the result may be shorter than the count.
 */
export function readZipDirectory(bytes: ArrayBuffer | Uint8Array): ZipEntry[] {
  const array = bytes instanceof Uint8Array ? bytes : new Uint8Array(bytes);
  if (array.byteLength > MAX_ZIP_BYTES) throw new ZipArchiveError('zip_too_large');
  // A Uint8Array may show part of a larger buffer; without its offset and length, positions would
  // count from the wrong byte.
  const view = new DataView(array.buffer, array.byteOffset, array.byteLength);
  const { count, offset } = directoryPlace(view);
  const entries: ZipEntry[] = [];
  let at = offset;
  for (let index = 0; index < count; index += 1) {
    if (at + HEADER_LENGTH > view.byteLength) throw new ZipArchiveError('zip_central_directory_truncated');
    if (view.getUint32(at, true) !== HEADER_SIGNATURE) {
      throw new ZipArchiveError('zip_central_directory_signature_invalid');
    }
    // Name, extra fields and comment follow the 46 fixed bytes in this order, and their three
    // lengths lead to the next header.
    const nameAt = at + HEADER_LENGTH;
    const extraAt = nameAt + view.getUint16(at + 28, true);
    const commentAt = extraAt + view.getUint16(at + 30, true);
    const next = commentAt + view.getUint16(at + 32, true);
    // This stands before the name is read, because subarray would cut a range that is too long
    // without an error.
    if (next > view.byteLength) throw new ZipArchiveError('zip_central_directory_truncated');
    const isUtf8 = (view.getUint16(at + 8, true) & UTF8_FLAG) !== 0;
    const path = plainPath(nameOf(array.subarray(nameAt, extraAt), isUtf8));
    if (path !== '') {
      entries.push({ path, isFolder: path.endsWith('/'), size: sizeOf(view, at, extraAt, commentAt) });
    }
    at = next;
  }
  return entries;
}

function directoryPlace(view: DataView): { count: number; offset: number } {
  const end = endOfDirectory(view);
  if (end === undefined) throw new ZipArchiveError('zip_end_of_central_directory_missing');
  let count = view.getUint16(end + 10, true);
  let offset = view.getUint32(end + 16, true);
  // One full field is enough to ask the 64-bit record, which then gives both numbers. Without such
  // a record the short values stay, and the checks below refuse them: 65,535 entries are over the
  // limit, and the full offset lies beyond the largest archive.
  if (count === LARGE_16 || offset === LARGE_32)
    ({ count, offset } = largePlace(view, end) ?? { count, offset });
  if (!Number.isFinite(count) || count < 0) throw new ZipArchiveError('zip_entry_count_invalid');
  if (count > MAX_ENTRIES) throw new ZipArchiveError('zip_entry_count_exceeded');
  if (offset < 0 || offset >= view.byteLength) {
    throw new ZipArchiveError('zip_central_directory_out_of_range');
  }
  return { count, offset };
}

/** It ends the file, but for a comment. */
function endOfDirectory(view: DataView): number | undefined {
  const last = view.byteLength - END_LENGTH;
  // Searches backwards from the last place where the record fits. With fewer than 22 bytes that
  // place is negative and the loop doesn't run.
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT); at -= 1) {
    const isEnd = view.getUint32(at, true) === END_SIGNATURE;
    // The signature may also occur by chance, so the comment it announces must fit in what
    // remains.
    if (isEnd && at + END_LENGTH + view.getUint16(at + 20, true) <= view.byteLength) return at;
  }
  return undefined;
}

/**
 * The 20-byte locator stands right before the end record and tells where the 64-bit record lies.
 * Undefined means that one of them isn't there.
 */
function largePlace(view: DataView, end: number): { count: number; offset: number } | undefined {
  const locator = end - LOCATOR_LENGTH;
  if (locator < 0 || view.getUint32(locator, true) !== LOCATOR_SIGNATURE) return undefined;
  const at = Number(view.getBigUint64(locator + 8, true));
  // The range is tested first, since getUint32 throws a RangeError outside the view.
  if (at + LARGE_END_LENGTH > locator || view.getUint32(at, true) !== LARGE_END_SIGNATURE) return undefined;
  return {
    count: Number(view.getBigUint64(at + 32, true)),
    offset: Number(view.getBigUint64(at + 48, true)),
  };
}

function sizeOf(view: DataView, header: number, extraAt: number, extraEnd: number): number {
  const size = view.getUint32(header + 24, true);
  if (size !== LARGE_32) return size;
  // Programs may note times and owners before it.
  for (let at = extraAt; at + 12 <= extraEnd; at += 4 + view.getUint16(at + 2, true)) {
    // A field is a 2-byte id, a 2-byte length and its data, so the value starts 4 bytes in.
    if (view.getUint16(at, true) === LARGE_SIZES) return Number(view.getBigUint64(at + 4, true));
  }
  return size;
}

/** Without the mark, a name is often UTF-8 all the same, or in the letters of a Chinese system. */
function nameOf(bytes: Uint8Array, isUtf8: boolean): string {
  if (isUtf8) return new TextDecoder().decode(bytes);
  // A fatal decoder throws on bytes that aren't UTF-8, and that chooses the other encoding: 0xba
  // 0xa3 fails here and becomes 海.
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}

/**
 * Takes both kinds of slash and drops empty and '.' parts: './a\b.txt' becomes 'a/b.txt'. An empty
 * last part marks a folder, which keeps one slash at its end.
 */
function plainPath(name: string): string {
  const parts = name.split(/[\\/]/);
  const isFolder = parts.at(-1) === '';
  const path = parts.filter((part) => part !== '' && part !== '.').join('/');
  return path !== '' && isFolder ? `${path}/` : path;
}
