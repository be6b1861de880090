// Reads what providers send: whole answers up to a limit, films piece by piece, and nothing that carries a key back.
import { MAX_ASSET_BYTES, MAX_RESPONSE_BYTES } from '../../../config/contracts/cloud-media/answer-sizes.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { withoutSecrets } from '../../../local-backend/network/without-secrets.ts';

const QUIET_MS = 60_000;
const FIRST_ROOM = 1024 * 1024;
const SECRET_NAME = /(?:api|access).?key|signature|authorization|token|secret/i;

/** Hides what is named like a secret, and the given ones wherever they stand. */
export function redact(value: unknown, secrets: Iterable<string> = []): unknown {
  if (typeof value === 'string') return withoutSecrets(value, secrets);
  if (Array.isArray(value)) return value.map((member) => redact(member, secrets));
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      SECRET_NAME.test(name) ? '[REDACTED]' : redact(member, secrets),
    ]),
  );
}

export async function readText(response: Response): Promise<string> {
  return (await readBytes(response, 'media_provider_response_too_large')).toString('utf8');
}

export async function readBytes(response: Response, tooLargeCode: string): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_RESPONSE_BYTES) throw new Error(tooLargeCode);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const detailOf = (value: unknown, length: number) => JSON.stringify(redact(value)).slice(0, length);

/** The answer to a generation: an empty one is an empty object, and text that is no JSON is kept as text. */
export async function readBody(response: Response): Promise<JsonObject> {
  const text = await readText(response);
  const value = text ? parsedJson(text) : {};
  const body = isObject(value) ? value : { text: text.slice(0, 2000) };
  if (!response.ok) throw new Error(`media_provider_http_${response.status}:${detailOf(body, 2000)}`);
  return body;
}

/** The answer to a step around it, which must be JSON. */
export async function readProviderJson(response: Response): Promise<JsonObject> {
  const value = parsedJson(await readText(response));
  if (value === undefined) throw new Error('media_provider_response_invalid');
  if (!response.ok) throw new Error(`media_provider_http_${response.status}:${detailOf(value, 500)}`);
  return objectOf(value);
}

export interface FetchedAsset {
  base64: string;
  firstBytes: Buffer;
}

/** Ends when nothing has come for a minute; a long film on a slow line takes what it takes. */
export async function readAsset(response: Response, stop: () => void): Promise<FetchedAsset> {
  const invalid = () => new Error('media_provider_output_size_invalid');
  const announced = Number(response.headers.get('content-length'));
  if (announced > MAX_ASSET_BYTES) {
    await response.body?.cancel();
    throw invalid();
  }
  let timer = setTimeout(stop, QUIET_MS);
  let bytes = Buffer.allocUnsafeSlow(announced || FIRST_ROOM);
  let size = 0;
  try {
    for await (const chunk of response.body ?? []) {
      clearTimeout(timer);
      timer = setTimeout(stop, QUIET_MS);
      const end = size + chunk.length;
      if (end > MAX_ASSET_BYTES) throw invalid();
      // What comes packed is longer than announced.
      if (end > bytes.length) bytes = withRoom(bytes.subarray(0, size), Math.max(end, 2 * size));
      bytes.set(chunk, size);
      size = end;
    }
  } finally {
    clearTimeout(timer);
  }
  if (size === 0) throw invalid();
  return {
    base64: bytes.toString('base64', 0, size),
    firstBytes: Buffer.from(bytes.subarray(0, Math.min(4, size))),
  };
}

function withRoom(bytes: Buffer, length: number): Buffer<ArrayBuffer> {
  const larger = Buffer.allocUnsafeSlow(length);
  larger.set(bytes);
  return larger;
}

export function findMediaUrl(value: unknown): string | undefined {
  return findText(value, ['image_url', 'audio_url', 'url'], (text) => /^https:\/\//i.test(text));
}

export function findMediaBase64(value: unknown): string | undefined {
  return findText(value, ['b64_json', 'b64', 'base64'], isNonEmptyText);
}

function findText(
  value: unknown,
  names: readonly string[],
  test: (text: string) => boolean,
): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  for (const [name, member] of Object.entries(value)) {
    if (typeof member === 'string' && names.includes(name.toLowerCase()) && test(member)) return member;
    const found = findText(member, names, test);
    if (found !== undefined) return found;
  }
  return undefined;
}
