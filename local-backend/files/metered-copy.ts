// Writes a stream of bytes to a new file and learns on the way what it is: size, digest and first bytes.
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, open, stat } from 'node:fs/promises';
import { addAbortSignal, Readable } from 'node:stream';
import { isObject } from '../../config/contracts/json-values.ts';
import type { FileIdentity } from './file-identity.ts';

/** Streams of Node and of the web are such sequences as well. */
export type ByteSource = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

export interface MeteredFile extends FileIdentity {
  /** At most 32 bytes. */
  header: Uint8Array;
}

export interface MeterLimit {
  maxBytes: number;
  /** The code of the failure when there are more bytes than that. */
  tooLarge: string;
  signal?: AbortSignal;
  /** Waits until the disk has the content. */
  flush?: boolean;
  /** The pieces are nobody else's, as those of an answer are: their memory is given back at once. */
  ownsPieces?: boolean;
}

const HEADER_BYTES = 32;
const BLOCK_BYTES = 256 * 1024;
const OWNER_WRITES = 0o200;

/** The target must not exist. What a failed copy leaves of it is the caller's to remove. */
export async function copyMetered(
  source: ByteSource,
  target: string,
  { maxBytes, tooLarge, signal, flush, ownsPieces }: MeterLimit,
): Promise<MeteredFile> {
  const hash = createHash('sha256');
  // A download comes in thousands of small pieces: they are gathered, for each write has its price.
  const block = Buffer.allocUnsafeSlow(BLOCK_BYTES);
  let filled = 0;
  let size = 0;
  let header = Buffer.alloc(0);
  const file = await open(target, 'wx');
  async function writeBlock(): Promise<void> {
    const full = block.subarray(0, filled);
    filled = 0;
    hash.update(full);
    for (let at = 0; at < full.length; ) at += (await file.write(full, at)).bytesWritten;
  }
  const isStream = source instanceof Readable || source instanceof ReadableStream;
  if (signal && isStream) addAbortSignal(signal, source as Readable);
  try {
    for await (const chunk of source) {
      signal?.throwIfAborted();
      if (!(chunk instanceof Uint8Array)) throw new Error('upload_source_invalid');
      size += chunk.byteLength;
      if (size > maxBytes) throw new Error(tooLarge);
      if (header.length < HEADER_BYTES) header = Buffer.concat([header, chunk]).subarray(0, HEADER_BYTES);
      for (let at = 0; at < chunk.byteLength; ) {
        const part = chunk.subarray(at, at + block.length - filled);
        block.set(part, filled);
        filled += part.length;
        at += part.length;
        if (filled === block.length) await writeBlock();
      }
      const { buffer } = chunk;
      if (ownsPieces && buffer instanceof ArrayBuffer && buffer.byteLength === chunk.byteLength) {
        buffer.transfer(0);
      }
    }
    await writeBlock();
    if (flush) await file.sync();
  } finally {
    await file.close();
  }
  return { sha256: hash.digest('hex'), size, header: Uint8Array.from(header) };
}

/**
 * Copies a file and tells what the copy is. The system copies many times faster than a stream does, and shares the content
 * where the disk can. The target must not exist; what a failed copy leaves of it is the caller's to remove.
 */
export async function copyHashed(source: string, target: string): Promise<FileIdentity> {
  await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  // The copy of a file that nobody may change would be one as well.
  await chmod(target, (await stat(target)).mode | OWNER_WRITES);
  const file = await open(target, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
  return hashInBlocks(target);
}

/** As `hashFile`, for files so large that the thread has to do other work meanwhile. */
export async function hashInBlocks(path: string, signal?: AbortSignal): Promise<FileIdentity> {
  const hash = createHash('sha256');
  const block = Buffer.allocUnsafe(BLOCK_BYTES);
  let size = 0;
  const file = await open(path);
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, size);
      if (bytesRead === 0) return { sha256: hash.digest('hex'), size };
      hash.update(block.subarray(0, bytesRead));
      size += bytesRead;
    }
  } finally {
    await file.close();
  }
}

export function isByteSource(value: unknown): value is ByteSource {
  return (
    (isObject(value) || Array.isArray(value)) &&
    !ArrayBuffer.isView(value) &&
    (Symbol.asyncIterator in value || Symbol.iterator in value)
  );
}
