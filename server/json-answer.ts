import type { ServerResponse } from 'node:http';
import { jsonTextsOf } from '../config/contracts/transfer/lazy-document.ts';

/** Writes the whole answer; an absent body is an empty one. */
export function json(res: ServerResponse, status: number, body?: unknown): void {
  res.statusCode = status;
  res.setHeader('Content-Type', 'application/json; charset=utf-8');
  // As bytes: Node would first measure a text and then encode it.
  res.end(Buffer.concat(jsonTextsOf(body).map((text) => Buffer.from(text))));
}
