// Reads an answer, and no more of it than is asked for.

const MAX_DOWNLOAD_BYTES = 100 * 1024 ** 2;

export async function boundedBytes(response: Response, limit = MAX_DOWNLOAD_BYTES): Promise<Uint8Array> {
  const tooLarge = () => new Error('COMFY_RESPONSE_TOO_LARGE');
  if (Number(response.headers.get('content-length') ?? 0) > limit) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the rest.
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > limit) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** An empty body is an empty object. */
export async function boundedJson(response: Response, limit?: number): Promise<unknown> {
  const text = Buffer.from(await boundedBytes(response, limit)).toString('utf8');
  return text === '' ? {} : JSON.parse(text);
}
