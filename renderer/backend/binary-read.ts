// Whole files on their way to and from the local server, bounded where the caller says so.

export async function readBounded(answer: Response, maxBytes?: number): Promise<Blob> {
  const type = answer.headers.get('content-type') ?? '';
  if (maxBytes === undefined) return new Blob([await answer.arrayBuffer()], { type });
  const announced = Number(answer.headers.get('content-length') ?? 0);
  if (!Number.isInteger(maxBytes) || maxBytes < 1 || announced > maxBytes) {
    await answer.body?.cancel();
    throw new Error('PROJECT_ASSET_SIZE_LIMIT');
  }
  if (!answer.body) throw new Error('PROJECT_ASSET_STREAM_UNAVAILABLE');
  const chunks: BlobPart[] = [];
  const reader = answer.body.getReader();
  for (let total = 0; ; ) {
    const { done, value } = await reader.read();
    if (done) break;
    total += value.length;
    if (total > maxBytes) {
      await reader.cancel();
      throw new Error('PROJECT_ASSET_SIZE_LIMIT');
    }
    chunks.push(value);
  }
  return new Blob(chunks, { type: type || 'application/octet-stream' });
}

const SLICE = 32_768;

/** The bytes of a file, or of a text, as they travel in JSON. */
export async function toBase64(content: Blob | string): Promise<string> {
  const bytes = new Uint8Array(await new Blob([content]).arrayBuffer());
  if ('toBase64' in Uint8Array.prototype) return bytes.toBase64();
  // On an older phone, where a large file holds up the page for a while.
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE));
  }
  return btoa(binary);
}

export function blobFromBase64(base64: string, mimeType = 'audio/wav'): Blob {
  const type = { type: mimeType };
  if ('toBase64' in Uint8Array.prototype) return new Blob([Uint8Array.fromBase64(base64)], type);
  // On an older phone, where a large file holds up the page for a while.
  return new Blob([Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))], type);
}
