// Writes ZIP archives whose entries are stored as they are: media doesn't get smaller. Everything has its place before the
// first byte is written, so an archive that the format can't hold is refused at once, and no file is ever held in memory.
import { writeSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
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

/** What one thread copies. */
export interface CopyWork {
  readonly destination: number;
  readonly copies: readonly { readonly sourcePath: string; readonly size: number; readonly start: number }[];
}

/** From these on the format needs its 64-bit form, which not every program reads. */
const ZIP32_COUNT_SENTINEL = 0xffff;
const ZIP32_SIZE_SENTINEL = 0xffffffff;
const ZIP_LOCAL_HEADER_BYTES = 30;
const ZIP_DIRECTORY_HEADER_BYTES = 46;
const ZIP_END_BYTES = 22;
const ZIP_UTF8 = 0x0800;
const ZIP_VERSION = 20;
/** Of a Unix system: where the mark alone says that names are UTF-8, some programs don't believe it. */
const MADE_BY = (3 << 8) | ZIP_VERSION;
const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;
/** The rights that a Unix system gives them, above the mark of a folder. */
const FOLDER_ATTRIBUTES = 0o40755 * 0x10000 + 0x10;
const FILE_ATTRIBUTES = 0o100644 * 0x10000;
/** A third one would take longer to start than it saves. */
const MOST_THREADS = 2;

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
 * The destination is the descriptor of an empty file. Whoever opened it closes it, and removes it after a failure. Nothing is
 * written to it any more once this has settled.
 */
export async function writeStoredZip(
  destination: number,
  { files, directoryOffset, directorySize }: StoredZipPlan,
): Promise<void> {
  const checksums = await copySources(destination, files);
  const headers: Uint8Array[] = [];
  for (const file of files) {
    const { name, content, offset, size, isFolder } = file;
    if (content instanceof Uint8Array) writeAt(destination, content, startOf(file));
    const crc = content instanceof Uint8Array ? crc32(content) : checksums.get(file)!;
    const facts = factsOf(name, crc, size);
    writeAt(destination, Buffer.concat([packed([4, LOCAL_HEADER], ...facts), name]), offset);
    // No comment, the first disk, no internal attributes.
    const place: Field[] = [
      [2, 0],
      [2, 0],
      [2, 0],
      [4, isFolder ? FOLDER_ATTRIBUTES : FILE_ATTRIBUTES],
      [4, offset],
    ];
    headers.push(packed([4, DIRECTORY_HEADER], [2, MADE_BY], ...facts, ...place), name);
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

const startOf = ({ offset, name }: PlannedEntry): number => offset + ZIP_LOCAL_HEADER_BYTES + name.length;

/**
 * Copies the files on threads of their own, several at once, and answers their checksums: handing each block to and fro would
 * take longer than the work on it.
 */
async function copySources(
  destination: number,
  files: readonly PlannedEntry[],
): Promise<ReadonlyMap<PlannedEntry, number>> {
  const sources = files.flatMap((file) =>
    file.content instanceof Uint8Array
      ? []
      : { file, copy: { sourcePath: file.content.sourcePath, size: file.size, start: startOf(file) } },
  );
  // Each thread gets large and small ones.
  sources.sort((one, other) => other.copy.size - one.copy.size);
  const shares = Map.groupBy(sources, (_, index) => index % MOST_THREADS);
  const copied = await Promise.allSettled(
    [...shares.values()].map(async (share) => {
      const checksums = await onThread({ destination, copies: share.map(({ copy }) => copy) });
      return share.map(({ file }, index) => [file, checksums[index]!] as const);
    }),
  );
  return new Map(
    copied.flatMap((share) => {
      if (share.status === 'rejected') throw share.reason;
      return share.value;
    }),
  );
}

function onThread(workerData: CopyWork): Promise<readonly number[]> {
  const worker = new Worker(new URL('./stored-zip-worker.ts', import.meta.url), { workerData });
  return new Promise((resolve, reject) => {
    let checksums: readonly number[] | undefined;
    worker.once('message', (answer) => {
      checksums = answer;
    });
    worker.once('error', reject);
    worker.once('exit', () =>
      checksums ? resolve(checksums) : reject(new Error('clip_draft_zip_write_failed')),
    );
  });
}

export function writeAt(destination: number, bytes: Uint8Array, position: number): void {
  for (let at = 0; at < bytes.length; ) {
    const count = writeSync(destination, bytes, at, bytes.length - at, position + at);
    if (count === 0) throw new Error('clip_draft_zip_write_failed');
    at += count;
  }
}
