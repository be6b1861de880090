// Sends files, whole or one byte range of them, so that players can seek.
import { createReadStream, type ReadStream } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { isObject } from '../config/contracts/json-values.ts';
import type { MarkDelivery } from './plugin-static-diagnostic.ts';

export interface BinaryFile {
  /** Resolved and checked by the service that names it. */
  filePath: string;
  size: number;
  mimeType: string;
  sha256: string;
}

/** For files of a project: whoever opens one in a tab of its own gives its scripts nothing of the workspace. */
export const FOREIGN = { 'X-Content-Type-Options': 'nosniff', 'Content-Security-Policy': 'sandbox' };

interface ByteRange {
  start: number;
  end: number;
}

/** Answers at once; the transfer goes on by itself. A file that can't be read to its end cuts the answer short. */
export function sendLocalBinary(
  req: IncomingMessage,
  res: ServerResponse,
  file: BinaryFile,
  mark?: MarkDelivery,
): void {
  const { filePath, size, mimeType, sha256 } = file;
  res.setHeader('Accept-Ranges', 'bytes');
  res.setHeader('Content-Type', mimeType);
  res.setHeader('ETag', `"sha256-${sha256}"`);
  res.setHeader('Cache-Control', 'private, no-cache');
  const header = req.headers.range;
  const range = header ? byteRange(header, size) : undefined;
  if (header && !range) {
    res.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
    return;
  }
  const length = range ? range.end - range.start + 1 : size;
  res.setHeader('Content-Length', length);
  if (range) res.setHeader('Content-Range', `bytes ${range.start}-${range.end}/${size}`);
  res.writeHead(range ? 206 : 200);
  mark?.('headers');
  if (length === 0) {
    // A stream can't be asked for no byte at all.
    res.end();
    return;
  }
  const content = createReadStream(filePath, range ?? { start: 0, end: size - 1 });
  if (mark) for (const point of ['open', 'data', 'end']) content.once(point, () => mark(point));
  void sendContent(content, length, res);
}

/** Breaks off where the file has become shorter than announced: the client would wait for the rest. */
export async function sendContent(content: ReadStream, length: number, res: ServerResponse): Promise<void> {
  content.once('end', () => {
    if (content.bytesRead < length) res.destroy();
  });
  // A player that seeks leaves in the middle of an answer.
  await pipeline(content, res).catch(() => {});
}

/** For answers of services that may hold something else. */
export function isBinaryFile(value: unknown): value is BinaryFile {
  return isObject(value) && typeof value.filePath === 'string';
}

/** One range of bytes, or nothing when it can't be served. */
export function byteRange(header: string, size: number): ByteRange | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === undefined || last === undefined) return undefined;
  const [from, to] = [Number(first), Number(last)];
  if (!Number.isSafeInteger(from) || !Number.isSafeInteger(to)) return undefined;
  const isSuffix = first === '' && last !== '';
  const start = isSuffix ? Math.max(0, size - to) : from;
  const end = isSuffix || last === '' ? size - 1 : Math.min(to, size - 1);
  return end < start || start >= size ? undefined : { start, end };
}
