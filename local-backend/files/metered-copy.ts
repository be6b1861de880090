// Writes a stream of bytes to a new file and learns on the way what it is: size, digest and first bytes.
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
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
}

const HEADER_BYTES = 32;
const BLOCK_BYTES = 256 * 1024;

/** In blocks so large that handing them on takes no time beside the work on them. */
export const readBlocks = (path: string) => createReadStream(path, { highWaterMark: BLOCK_BYTES });

/** The target must not exist. What a failed copy leaves of it is the caller's to remove. */
export async function copyMetered(
  source: ByteSource,
  target: string,
  limit: MeterLimit,
): Promise<MeteredFile> {
  const hash = createHash('sha256');
  let size = 0;
  let header = Buffer.alloc(0);
  async function* meter(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      if (!(chunk instanceof Uint8Array)) throw new Error('upload_source_invalid');
      size += chunk.byteLength;
      if (size > limit.maxBytes) throw new Error(limit.tooLarge);
      if (header.length < HEADER_BYTES) header = Buffer.concat([header, chunk]).subarray(0, HEADER_BYTES);
      hash.update(chunk);
      yield chunk;
    }
  }
  const output = createWriteStream(target, { flags: 'wx', flush: limit.flush });
  const closed = new Promise((resolve) => output.once('close', resolve));
  try {
    await pipeline(source, meter, output, { signal: limit.signal });
  } catch (error) {
    // A file that is still being opened would come into being after its caller has removed it.
    output.destroy();
    await closed;
    throw error;
  }
  return { sha256: hash.digest('hex'), size, header: Uint8Array.from(header) };
}

/** As `hashFile`, for files so large that the thread has to do other work meanwhile. */
export async function hashInBlocks(path: string): Promise<FileIdentity> {
  const hash = createHash('sha256');
  const block = Buffer.allocUnsafe(BLOCK_BYTES);
  let size = 0;
  const file = await open(path);
  try {
    for (;;) {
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
