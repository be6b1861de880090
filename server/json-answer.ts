import type { ServerResponse } from 'node:http';
import { type JsonText, jsonTextsOf } from '../config/contracts/transfer/lazy-document.ts';

/** Writes the whole answer; an absent body is an empty one. */
export function json(res: ServerResponse, status: number, body?: unknown): void {
  res.statusCode = status;
  res.setHeader('Content-Type', 'application/json; charset=utf-8');
  const parts = jsonTextsOf(body).map(bytesOfJson);
  const last = parts.pop();
  if (parts.length > 0) res.setHeader('Content-Length', lengthOf(parts) + last!.length);
  for (const part of parts) res.write(part);
  res.end(last);
}

/** As bytes: Node would first measure a text and then encode it. */
export const bytesOfJson = (json: JsonText): Uint8Array =>
  typeof json === 'string' ? Buffer.from(json) : json;

const lengthOf = (parts: readonly Uint8Array[]): number => parts.reduce((sum, { length }) => sum + length, 0);
