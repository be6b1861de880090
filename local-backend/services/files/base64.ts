const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;

/** Only the one form that encoding gives: two texts never stand for the same bytes. */
export function bytesFromBase64(value: unknown): Buffer {
  if (typeof value === 'string' && value.length % 4 === 0 && BASE64.test(value)) {
    const bytes = Buffer.from(value, 'base64');
    if (bytes.toString('base64') === value) return bytes;
  }
  throw new Error('upload_base64_invalid');
}
