// A file at a fixed address, known by its digest.
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { count, loose, type Of, optional, record, text } from '../../../config/contracts/schema.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { createPinnedDownload } from '../../models/sources/pinned-download.ts';
import type { DownloadStep } from './downloads.ts';

/**
 * Turns a table row with an address and a digest into a download step. The file is fetched to a
 * hidden name beside the target folder, checked there, and handed to the caller's `place`, which
 * moves or unpacks it. What remains of it is removed afterwards.
 */
export const PINNED = record({
  url: text,
  size: optional(count),
  /** For people, where only the digest is known exactly. */
  aboutSize: optional(count),
  sha256: text,
  license: optional(loose<License>()),
});
type PinnedAddress = Of<typeof PINNED>;

/** `place` gets the proven file, which it may take away. */
export function pinnedStep(
  { url, size, aboutSize = 0, sha256, license }: PinnedAddress,
  folder: string,
  place: (file: string, signal: AbortSignal) => Promise<void>,
): DownloadStep {
  const { protocol, hostname, pathname, origin } = new URL(url);
  // Plain http is accepted from this machine alone; any other address fails while planning, before
  // a request is made.
  if (protocol !== 'https:' && !isLoopbackHost(hostname)) throw failure('download_unknown', { id: url });
  const name = decodeURIComponent(basename(pathname));
  // The page is the address without its file name, and a release path is turned to its page:
  // /a/b/releases/download/v1/x.gz gives /a/b/releases/tag/v1.
  return {
    name,
    bytes: size ?? aboutSize,
    page: `${origin}${dirname(pathname).replace('/releases/download/', '/releases/tag/')}`,
    ...(license && { license }),
    async fetch(signal, tell) {
      // Joins the step's signal with the one the downloader may pass, so that either can end a
      // request.
      const fetchUntilStopped: typeof fetch = (address, { signal: own, ...init } = {}) =>
        fetch(address, { ...init, signal: own ? AbortSignal.any([signal, own]) : signal });
      // Beside the folder and not in it, because `place` may delete and replace the whole folder,
      // as unpacking a Python does.
      const file = join(dirname(folder), `.${name}`);
      await mkdir(dirname(folder), { recursive: true });
      // An approximate size never becomes part of the check; it would refuse a good file.
      const pin = {
        sha256: sha256.toLowerCase(),
        anonymous: true,
        ...(size !== undefined && { bytes: size }),
      };
      const download = () =>
        createPinnedDownload(fetchUntilStopped)(url, file, pin, ({ receivedBytes }) => tell(receivedBytes));
      await download().catch(async (error) => {
        if (!/^MODEL_SOURCE_EXISTING_/.test(failureOf(error).code)) throw error;
        // Left by an earlier attempt, perhaps for another release: nobody else puts a file there.
        await rm(file, { force: true });
        // One more try only: a second failure goes to the caller.
        await download();
      });
      await place(file, signal);
      // With `force`, as `place` may have renamed the file away already.
      await rm(file, { force: true });
    },
  };
}
