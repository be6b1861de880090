// The archives of a reviewed ComfyUI: each is pinned, fetched once, and kept for the next preparation.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { createPinnedDownload } from '../sources/pinned-download.ts';

export interface ReviewedFile {
  readonly url: string;
  readonly filename: string;
  readonly size: number;
  readonly sha256: string;
}

const WRONG_BYTES = [
  'MODEL_SOURCE_EXISTING_FILE_INVALID',
  'MODEL_SOURCE_EXISTING_HASH_MISMATCH',
  'MODEL_SOURCE_HASH_MISMATCH',
  'MODEL_SOURCE_SIZE_MISMATCH',
];

/** Answers where the file lies. One that lies there already and is another stays, and fails every attempt. */
export async function downloadReviewedFile(
  { url, filename, size, sha256 }: ReviewedFile,
  folder: string,
  fetchImpl: typeof fetch = fetch,
): Promise<string> {
  const destination = join(folder, filename);
  const partial = `${destination}.part-${randomUUID()}`;
  try {
    const pin = { bytes: size, sha256, anonymous: true, partial };
    return (await createPinnedDownload(fetchImpl)(url, destination, pin)).path;
  } catch (error) {
    const { code } = failureOf(error);
    if (WRONG_BYTES.includes(code)) throw failure('COMFY_RUNTIME_DOWNLOAD_HASH_MISMATCH');
    if (code === 'MODEL_SOURCE_SIZE_INVALID') throw failure('COMFY_RUNTIME_DOWNLOAD_SIZE_INVALID');
    const status = /^MODEL_SOURCE_DOWNLOAD_FAILED_(\d+)$/.exec(code)?.[1];
    throw status ? failure(`COMFY_RUNTIME_DOWNLOAD_FAILED:${status}`) : error;
  }
}
