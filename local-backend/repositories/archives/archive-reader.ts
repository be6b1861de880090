// Reads an archive piece by piece: half a gigabyte is too long for one text, and too much for the memory of the others.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync, writeSync } from 'node:fs';
import { isCount, type JsonObject } from '../../../config/contracts/json-values.ts';
import { ARCHIVE_FORMAT, ARCHIVE_VERSION, MAX_ARCHIVE_BYTES, MAX_ARCHIVE_FILES } from './archive-format.ts';

/**
 * The values come straight from the JSON. `extractArchive` tests `size` and compares `sha256` with
 * the written bytes, but ignores `path`: whoever opens the targets must check it.
 */
export interface ArchiveEntry {
  path: unknown;
  size: unknown;
  sha256: unknown;
}

export interface ArchiveContents {
  projectId: unknown;
  files: ArchiveEntry[];
}

const READ_BYTES = 4 * 256 * 1024;
/** Of everything but the contents of files. */
const MAX_VALUE_BYTES = 1024 * 1024;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/** What the archive holds. `data` is left unread: `readArchivedContents` takes it in the same order. */
export function readArchiveContents(path: string): ArchiveContents {
  const files: ArchiveEntry[] = [];
  const header = readArchive(
    path,
    () => undefined,
    (entry) => {
      const { path: name, size, sha256 } = entry;
      files.push({ path: name, size, sha256 });
      // Thrown during the walk, so an overlong list ends the reading at its first entry too many.
      if (files.length > MAX_ARCHIVE_FILES) throw invalid();
    },
  );
  const { format, version, projectId } = header;
  // Checked after the walk, because members may stand in any order, even behind `files`.
  if (format !== ARCHIVE_FORMAT || version !== ARCHIVE_VERSION || files.length === 0) throw invalid();
  return { projectId, files };
}

/** Writes the files one after the other to where `pathOf` says; every one must be what its entry says. */
export function extractArchive(
  archivePath: string,
  files: readonly ArchiveEntry[],
  openTarget: (index: number) => number,
): void {
  // A size that is no count becomes infinite, so the sum exceeds the limit and nothing is opened:
  // 10 and "5" add up to Infinity.
  const sizes = files.map(({ size }) => (isCount(size) ? size : Number.POSITIVE_INFINITY));
  if (sizes.reduce((total, size) => total + size, 0) > MAX_ARCHIVE_BYTES) throw notIntact();
  let index = 0;
  // Targets are matched by position alone, so `files` must be the unchanged list that
  // `readArchiveContents` gave for this archive.
  readArchive(
    archivePath,
    () => {
      const target = openTarget(index);
      const size = sizes[index]!;
      const { sha256 } = files[index]!;
      index += 1;
      return contentSink(target, size, sha256);
    },
    () => {},
  );
}

interface ContentSink {
  write(base64: string): void;
  /** Always called, also when the reading fails. */
  close(): void;
  finish(): void;
}

/** Writes no more than the recorded size. */
function contentSink(target: number, recordedSize: number, sha256: unknown): ContentSink {
  const hash = createHash('sha256');
  let size = 0;
  // Characters that do not yet make a group of four.
  let rest = '';
  const store = (base64: string) => {
    const bytes = Buffer.from(base64, 'base64');
    size += bytes.length;
    // Tested before writing, so surplus bytes never reach the target.
    if (size > recordedSize) throw notIntact();
    hash.update(bytes);
    for (let start = 0; start < bytes.length; ) start += writeSync(target, bytes, start);
  };
  return {
    write(base64) {
      const text = rest + base64;
      // Pieces may end anywhere, but only four characters give whole bytes. Of a first piece of 10
      // characters, 8 are decoded to six bytes and 2 wait; a next piece of 6 completes them.
      const whole = text.length - (text.length % 4);
      store(text.slice(0, whole));
      rest = text.slice(whole);
    },
    finish() {
      store(rest);
      // The digest is compared as lower-case hex, so one recorded in capitals does not match.
      if (size !== recordedSize || hash.digest('hex') !== sha256) throw notIntact();
    },
    close: () => closeSync(target),
  };
}

/** Walks through the archive; answers its members but the files. */
function readArchive(
  path: string,
  sinkOf: () => ContentSink | undefined,
  onEntry: (entry: JsonObject) => void,
): JsonObject {
  const file = openSync(path, 'r');
  try {
    const reader = createJsonReader(file);
    const header: JsonObject = {};
    reader.object((name) => {
      if (name !== 'files') {
        header[name] = reader.value();
        return;
      }
      reader.list(() => {
        const entry: JsonObject = {};
        let hasData = false;
        reader.object((member) => {
          // `data` is streamed, since `value` stops at `MAX_VALUE_BYTES`. A second `data` would
          // ask for another sink and shift the files after it to wrong targets.
          if (member !== 'data') entry[member] = reader.value();
          else if (hasData) throw invalid();
          else {
            hasData = true;
            readContent(reader, sinkOf());
          }
        });
        // Without data, the file is an empty one.
        if (!hasData) finishContent(sinkOf());
        // Called once the entry is closed, because `size` and `sha256` may follow `data`, as they
        // do in what `writeArchive` writes.
        onEntry(entry);
      });
    });
    reader.end();
    return header;
  } finally {
    closeSync(file);
  }
}

/**
 * Without a sink the text is still read through, which brings the reader to the member after it.
 * With one, the target is closed even if reading or checking fails.
 */
function readContent(reader: JsonReader, sink: ContentSink | undefined): void {
  try {
    reader.text((piece) => sink?.write(piece));
    sink?.finish();
  } finally {
    sink?.close();
  }
}

/**
 * Nothing was written, so this passes only for a recorded size of 0 and the digest of empty
 * content.
 */
function finishContent(sink: ContentSink | undefined): void {
  try {
    sink?.finish();
  } finally {
    sink?.close();
  }
}

interface JsonReader {
  object(onMember: (name: string) => void): void;
  list(onElement: () => void): void;
  /** A short value of any kind. */
  value(): unknown;
  /** A long text, in pieces. */
  text(onPiece: (piece: string) => void): void;
  end(): void;
}

function createJsonReader(file: number): JsonReader {
  const buffer = Buffer.allocUnsafe(READ_BYTES);
  let length = 0;
  let position = 0;

  // Reads on only when the buffer is used up, and then overwrites it: a slice of the buffer must
  // be used before the next call.
  const fill = (): boolean => {
    if (position < length) return true;
    length = readSync(file, buffer, 0, READ_BYTES, null);
    position = 0;
    return length > 0;
  };
  const next = (): number => {
    if (!fill()) throw invalid();
    const byte = buffer[position]!;
    position += 1;
    return byte;
  };
  /** The next byte that is no white space, which stays unread. */
  const peek = (): string => {
    while (fill() && [0x20, 0x0a, 0x0d, 0x09].includes(buffer[position]!)) position += 1;
    // An empty text stands for the end of the file, which `end` relies on.
    return position < length ? String.fromCharCode(buffer[position]!) : '';
  };
  const take = (character: string) => {
    if (peek() !== character) throw invalid();
    position += 1;
  };

  // `onMember` must consume exactly one member, since a comma or the closing character is expected
  // right after it.
  const members = (open: string, close: string, onMember: () => void) => {
    take(open);
    if (peek() === close) return take(close);
    for (;;) {
      onMember();
      if (peek() === close) return take(close);
      take(',');
    }
  };

  /** The bytes of the next value, up to what follows it. */
  const rawValue = (): string => {
    const bytes: number[] = [];
    let depth = 0;
    let isInText = false;
    const first = peek();
    for (;;) {
      if (!fill()) break;
      const byte = buffer[position]!;
      const character = String.fromCharCode(byte);
      // Numbers and words have no end of their own, so they stop before what follows: of
      // `1,"files"` the comma stays unread. Bytes of multi-byte UTF-8 characters are 0x80 or
      // higher and match none of these.
      const isEnd = depth === 0 && bytes.length > 0 && !isInText && ',]} \n\r\t'.includes(character);
      if (isEnd) break;
      bytes.push(next());
      if (bytes.length > MAX_VALUE_BYTES) throw invalid();
      // The byte after a backslash is taken unseen, so an escaped quote does not end the text.
      if (isInText && byte === BACKSLASH) bytes.push(next());
      else if (byte === QUOTE) isInText = !isInText;
      else if (!isInText && '[{'.includes(character)) depth += 1;
      else if (!isInText && ']}'.includes(character)) depth -= 1;
      // Texts, lists and objects end with their own last byte: in `{"a":[1]}` the depth goes 1, 2,
      // 1, 0.
      if (depth === 0 && !isInText && '"[{'.includes(first)) break;
    }
    // Decoded in one go, so a character split between two reads stays whole.
    return Buffer.from(bytes).toString('utf8');
  };
  const value = (): unknown => {
    const text = rawValue();
    try {
      // The scan above only finds the end of the value; whether it is valid JSON is decided here.
      return JSON.parse(text);
    } catch (cause) {
      throw invalid(cause);
    }
  };

  return {
    value,
    object: (onMember) =>
      members('{', '}', () => {
        const name = value();
        if (typeof name !== 'string') throw invalid();
        take(':');
        onMember(name);
      }),
    list: (onElement) => members('[', ']', onElement),
    text(onPiece) {
      take('"');
      for (;;) {
        if (!fill()) throw invalid();
        // Without a quote in the buffer, the rest of it is one piece and the loop reads on.
        const end = buffer.subarray(position, length).indexOf(QUOTE);
        const piece = buffer.subarray(position, end < 0 ? length : position + end);
        // Base64 has no letter that needs one.
        if (piece.includes(BACKSLASH)) throw invalid();
        position += piece.length;
        onPiece(piece.toString('latin1'));
        if (end < 0) continue;
        position += 1;
        return;
      }
    },
    end() {
      if (peek() !== '') throw invalid();
    },
  };
}

function notIntact(): Error {
  return new Error('project_archive_integrity_failed');
}

function invalid(cause?: unknown): Error {
  return new Error('project_archive_invalid', { cause });
}
