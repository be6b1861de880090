/** The bytes of a file, or of a text, as they travel in JSON. */
export async function base64Of(content: Blob | string): Promise<string> {
  const bytes = new Uint8Array(await new Blob([content]).arrayBuffer());
  return bytes.toBase64();
}
