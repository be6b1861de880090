// The digests that several processes must compute alike. A page served over plain HTTP has no platform digest,
// so there is always a software one.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';

/** The lower-case hexadecimal SHA-256 of a text's UTF-8 bytes. */
export function sha256Hex(text: string): string {
  return bytesToHex(sha256(new TextEncoder().encode(text)));
}

export const sha256BytesHexNow = (bytes: Uint8Array): string => bytesToHex(sha256(bytes));

/** The same for bytes; large ones are digested off this thread where the platform can. */
export async function sha256BytesHex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const platform = globalThis.crypto?.subtle as SubtleCrypto | undefined;
  const digest = platform ? new Uint8Array(await platform.digest('SHA-256', bytes)) : sha256(bytes);
  return bytesToHex(digest);
}
