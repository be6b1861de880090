import type { IncomingMessage } from 'node:http';
import { failure } from '../config/contracts/failure.ts';

export const MAX_REQUEST_BODY_BYTES = 16 * 1024 * 1024;

/** The body as text. An oversized one is read to its end, so that the client hears the refusal, but not kept. */
export async function readBody(req: IncomingMessage, maxBytes = MAX_REQUEST_BODY_BYTES): Promise<string> {
  let chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of req as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) chunks = [];
    else chunks.push(chunk);
  }
  if (size <= maxBytes) return Buffer.concat(chunks).toString('utf8');
  throw failure('REQUEST_BODY_TOO_LARGE', { maxBytes });
}
