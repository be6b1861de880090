// Writes ZIP archives whose entries are stored as they are: media doesn't get smaller. Everything has its place before the
// first byte is written, so an archive that the format can't hold is refused at once, and no file is ever held in memory.
import { closeSync, fstatSync, openSync, readSync, writeSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { crc32 } from 'node:zlib';

/** A name that ends in "/" is a folder. */
export interface StoredZipEntry {
  readonly name: string;
  readonly data?: string | Uint8Array;
  /** A file whose content is copied in. */
  readonly sourcePath?: string;
}

interface PlannedEntry {
  readonly name: Uint8Array;
  readonly content: Uint8Array | { readonly sourcePath: string };
  readonly size: number;
  /** Where its local header starts. */
  readonly offset: number;
  readonly isFolder: boolean;
}

export interface StoredZipPlan {
  readonly files: readonly PlannedEntry[];
  readonly directoryOffset: number;
  readonly directorySize: number;
}

/** From these on the format needs its 64-bit form, which not every program reads. */
const ZIP32_COUNT_SENTINEL = 0xffff;
const ZIP32_SIZE_SENTINEL = 0xffffffff;
const ZIP_LOCAL_HEADER_BYTES = 30;
const ZIP_DIRECTORY_HEADER_BYTES = 46;
const ZIP_END_BYTES = 22;
const ZIP_UTF8 = 0x0800;
const ZIP_VERSION = 20;
const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;
const FOLDER_ATTRIBUTE = 0x10;
const BLOCK_BYTES = 256 * 1024;

type Field = readonly [bytes: 2 | 4, value: number];

export async function planStoredZip(entries: readonly StoredZipEntry[]): Promise<StoredZipPlan> {
  if (entries.length >= ZIP32_COUNT_SENTINEL) throw new Error('clip_draft_zip32_limit');
  const files: PlannedEntry[] = [];
  let [offset, directorySize] = [0, 0];
  for (const { name: given, data = '', sourcePath } of entries) {
    const name = Buffer.from(given.replaceAll('\\', '/'));
    const content = sourcePath === undefined ? Buffer.from(data) : { sourcePath };
    const size = sourcePath === undefined ? (content as Buffer).length : await sizeOf(sourcePath);
    files.push({ name, content, size, offset, isFolder: given.endsWith('/') });
    offset += ZIP_LOCAL_HEADER_BYTES + name.length + size;
    directorySize += ZIP_DIRECTORY_HEADER_BYTES + name.length;
    const isTooLarge = offset + directorySize + ZIP_END_BYTES >= ZIP32_SIZE_SENTINEL;
    if (name.length > ZIP32_COUNT_SENTINEL || isTooLarge) throw new Error('clip_draft_zip32_limit');
  }
  return { files, directoryOffset: offset, directorySize };
}

/**
 * The destination is the descriptor of an empty file. Whoever opened it closes it, and removes it after a failure. Blocks its
 * thread: handing each block to and fro would take several times as long as the work on it.
 */
export function writeStoredZip(
  destination: number,
  { files, directoryOffset, directorySize }: StoredZipPlan,
): void {
  const headers: Uint8Array[] = [];
  for (const file of files) {
    const { name, offset, size, isFolder } = file;
    const start = offset + ZIP_LOCAL_HEADER_BYTES + name.length;
    const crc = writeContent(destination, file, start);
    const facts = factsOf(name, crc, size);
    writeAt(destination, Buffer.concat([packed([4, LOCAL_HEADER], ...facts), name]), offset);
    // No comment, the first disk, no internal attributes.
    const place: Field[] = [
      [2, 0],
      [2, 0],
      [2, 0],
      [4, isFolder ? FOLDER_ATTRIBUTE : 0],
      [4, offset],
    ];
    headers.push(packed([4, DIRECTORY_HEADER], [2, ZIP_VERSION], ...facts, ...place), name);
  }
  const counts: Field[] = [
    [2, files.length],
    [2, files.length],
  ];
  const directory: Field[] = [
    [4, directorySize],
    [4, directoryOffset],
  ];
  const end = packed([4, END_RECORD], [2, 0], [2, 0], ...counts, ...directory, [2, 0]);
  writeAt(destination, Buffer.concat([...headers, end]), directoryOffset);
}

/** What the header before the content and the one in the directory say alike. Entries have no time. */
const factsOf = (name: Uint8Array, crc: number, size: number): Field[] => [
  [2, ZIP_VERSION],
  [2, ZIP_UTF8],
  [2, 0],
  [2, 0],
  [2, 0],
  [4, crc],
  [4, size],
  [4, size],
  [2, name.length],
  [2, 0],
];

function packed(...fields: readonly Field[]): Buffer {
  const bytes = Buffer.alloc(fields.reduce((sum, [length]) => sum + length, 0));
  let at = 0;
  for (const [length, value] of fields) at = bytes.writeUIntLE(value, at, length);
  return bytes;
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error('clip_draft_source_not_file');
  return found.size;
}

/** Answers the content's checksum. */
function writeContent(destination: number, { content, size }: PlannedEntry, start: number): number {
  if (content instanceof Uint8Array) {
    writeAt(destination, content, start);
    return crc32(content);
  }
  const block = Buffer.allocUnsafe(BLOCK_BYTES);
  const source = openSync(content.sourcePath, 'r');
  try {
    let checksum = 0;
    for (let copied = 0; copied < size; ) {
      const count = readSync(source, block, 0, Math.min(BLOCK_BYTES, size - copied), copied);
      if (count === 0) throw new Error('clip_draft_source_size_changed');
      const read = block.subarray(0, count);
      checksum = crc32(read, checksum);
      writeAt(destination, read, start + copied);
      copied += count;
    }
    if (fstatSync(source).size !== size) throw new Error('clip_draft_source_size_changed');
    return checksum;
  } finally {
    closeSync(source);
  }
}

function writeAt(destination: number, bytes: Uint8Array, position: number): void {
  for (let at = 0; at < bytes.length; ) {
    const count = writeSync(destination, bytes, at, bytes.length - at, position + at);
    if (count === 0) throw new Error('clip_draft_zip_write_failed');
    at += count;
  }
}
