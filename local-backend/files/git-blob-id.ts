import { createHash } from 'node:crypto';

/** The name that Git gives to a content. */
export const gitBlobId = (bytes: Uint8Array): string =>
  createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex');
