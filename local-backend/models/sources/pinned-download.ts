// Brings one file to its place. It stands there only when it is whole and right, and one that stands there already is
// never replaced.

import { randomUUID } from 'node:crypto';
import { lstat, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { flushNames, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import { copyMetered, hashInBlocks } from '../../files/metered-copy.ts';
import { unlessMissing } from '../../files/optional-file.ts';
import { modelHostOrigin, requestHeaders } from './model-host.ts';
import { type DownloadedFile, downloadPinnedRanges, type TransferProgress } from './ranged-download.ts';
import { createModelSourceTransferDeadline, DOWNLOAD_IDLE_MS, reasonOf } from './transfer-deadline.ts';

export interface PinnedFileExpectation {
  /**
   * Also the upper limit while receiving. Without it, the length in the header is the only size to
   * compare with.
   */
  readonly bytes?: number;
  /**
   * Without it, a file that is there already is accepted by its size alone, and its hash isn't
   * worked out.
   */
  readonly sha256?: string;
  /** Sends no token. Its half-made file always has the same name, so that the next attempt finds it. */
  readonly anonymous?: boolean;
  /** Where it is written until it is whole; by default beside its place. */
  readonly partial?: string;
  /** A large file may come in parts, and go on where it was broken off. */
  readonly resumable?: boolean;
}

export type DownloadFile = (
  url: string,
  destination: string,
  expected?: PinnedFileExpectation,
  onProgress?: (progress: TransferProgress) => void,
) => Promise<DownloadedFile>;

/**
 * The limit for a file whose size isn't pinned: 200 GiB.
 */
const MAX_BYTES = 200 * 1024 ** 3;
const RANGED_FROM = 512 * 1024 ** 2;
/**
 * Fits what follows the file's name in a random partial name: a dot, the 36 characters of a UUID,
 * and the ending. The kept name with `.fabrio.partial` doesn't match, so the clean-up leaves alone
 * what a later attempt goes on with.
 */
const OWN_PARTIAL = /^\.[0-9a-f-]{36}\.partial$/;

/** The half-made file that the next attempt goes on with. */
export const keptPartial = (destination: string): string => `${destination}.fabrio.partial`;

/**
 * Exactly 512 MiB already counts as large.
 */
export const comesInParts = (bytes: number): boolean => bytes >= RANGED_FROM;

/** For a file that may go on where it was, with or without a token. Nobody else may fetch it to the same place. */
export const resumed = (
  pin: { readonly bytes: number; readonly sha256: string },
  destination: string,
): PinnedFileExpectation => ({
  ...pin,
  resumable: true,
  ...(comesInParts(pin.bytes) && { partial: keptPartial(destination) }),
});

/**
 * Looks first at what stands in the place, then chooses between parts and a single stream. Either
 * way the bytes go to a half-made file, which is renamed only after size and hash have been
 * checked against what is expected.
 */
export function createPinnedDownload(
  fetchImpl: typeof fetch,
  { idleMs = DOWNLOAD_IDLE_MS }: { idleMs?: number } = {},
): DownloadFile {
  return async function download(url, destination, expected = {}, onProgress = () => {}) {
    const { bytes, sha256, anonymous = false, resumable } = expected;
    // An empty file is accepted only when it is pinned as empty, with size 0 and a hash. Otherwise
    // at least one byte must come.
    const minimum = bytes === 0 && sha256 !== undefined ? 0 : 1;
    const present = await presentFile(destination, minimum, expected, onProgress);
    if (present) return present;

    // A random name keeps two downloads of the same file from writing into each other's half-made
    // file. The anonymous one gives that up for a name that can be found again.
    const beside = anonymous ? keptPartial(destination) : `${destination}.${randomUUID()}.partial`;
    const partial = expected.partial ?? beside;
    const headers = requestHeaders(anonymous);
    // Parts need a size to be cut from and a hash that ties the journal to the file. If any
    // condition fails, the file comes in one stream from the beginning.
    const isRanged =
      resumable &&
      sha256 !== undefined &&
      bytes !== undefined &&
      comesInParts(bytes) &&
      new URL(url).origin === modelHostOrigin();
    // Returns before the clean-up below, which would otherwise delete the half-made file that the
    // parts go on with.
    if (isRanged) {
      const pin = { bytes, sha256 };
      return downloadPinnedRanges({
        url,
        destination,
        partial,
        expected: pin,
        fetchImpl,
        headers,
        onProgress,
        idleMs,
      });
    }
    // A single stream starts at byte 0, so an earlier attempt under the fixed name is of no use to
    // it and would only occupy the name.
    if (anonymous) await rm(partial, { force: true });
    await removeLostPartials(destination, idleMs);
    try {
      const received = await receive({
        url,
        partial,
        expected,
        headers,
        fetchImpl,
        idleMs,
        minimum,
        onProgress,
      });
      await renameWithSharingRetry(partial, destination);
      flushNames(dirname(destination));
      // One that was too fresh at the beginning.
      await removeLostPartials(destination, idleMs);
      return { ok: true, status: 'downloaded', path: destination, ...received };
    } catch (error) {
      // With EEXIST the name was taken already, so the file there may belong to somebody else and
      // stays.
      if (errorCode(error) !== 'EEXIST') await rm(partial, { force: true });
      throw error;
    }
  };
}

/** What a killed program has left of this file, which may be many gigabytes. A transfer is never silent for so long. */
async function removeLostPartials(destination: string, idleMs: number): Promise<void> {
  const [folder, name] = [dirname(destination), basename(destination)];
  // Clearing up is a side matter: a folder that can't be read counts as empty, and a file that
  // can't be looked at or deleted is passed over. The download goes on regardless.
  for (const other of await readdir(folder).catch(() => [])) {
    // The rest after the name must match as a whole. Beside `model.bin`, a partial of `model.bin2`
    // begins alike, but its rest starts with `2` and is skipped.
    if (!other.startsWith(name) || !OWN_PARTIAL.test(other.slice(name.length))) continue;
    const path = join(folder, other);
    const found = await lstat(path).catch(() => undefined);
    // With the default of five minutes, a file last written six minutes ago goes, and one of four
    // minutes ago stays.
    if (found && Date.now() - found.mtimeMs > idleMs) await rm(path, { force: true }).catch(() => {});
  }
}

/**
 * Three outcomes: undefined when the place is free, a result when the file there fits, and a
 * failure when it doesn't. It changes nothing on the disk.
 */
async function presentFile(
  path: string,
  minimum: number,
  { bytes, sha256 }: PinnedFileExpectation,
  onProgress: (progress: TransferProgress) => void,
): Promise<DownloadedFile | undefined> {
  // Doesn't follow links, so a symbolic link in the place is refused as not being a plain file.
  const found = await lstat(path).catch(unlessMissing);
  if (!found) return undefined;
  const { size } = found;
  if (!found.isFile() || size < minimum || (bytes !== undefined && size !== bytes)) {
    throw failure('MODEL_SOURCE_EXISTING_FILE_INVALID');
  }
  if (sha256 !== undefined) {
    onProgress({ stage: 'verifying', receivedBytes: size, totalBytes: size });
    if ((await hashInBlocks(path)).sha256 !== sha256) throw failure('MODEL_SOURCE_EXISTING_HASH_MISMATCH');
  }
  // The hash is told only when it was compared just now.
  return { ok: true, status: 'already-present', path, bytes: size, ...(sha256 !== undefined && { sha256 }) };
}

interface Stream {
  readonly url: string;
  readonly partial: string;
  readonly expected: PinnedFileExpectation;
  readonly headers: Record<string, string>;
  readonly fetchImpl: typeof fetch;
  readonly idleMs: number;
  readonly minimum: number;
  onProgress(progress: TransferProgress): void;
}

async function receive(stream: Stream): Promise<{ bytes: number; sha256: string }> {
  const { url, partial, expected, headers, fetchImpl, minimum, onProgress } = stream;
  // Starts before the request, so a host that doesn't even answer runs into the same deadline.
  const deadline = createModelSourceTransferDeadline(stream.idleMs);
  try {
    const response = await fetchImpl(url, { headers, redirect: 'follow', signal: deadline.signal }).catch(
      (cause) => {
        throw reasonOf(deadline, Object.assign(failure('MODEL_SOURCE_NETWORK_UNAVAILABLE'), { cause }));
      },
    );
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      throw failure(`MODEL_SOURCE_DOWNLOAD_FAILED_${response.status}`);
    }
    deadline.progress();
    const declared = declaredLength(response);
    const limit = expected.bytes ?? MAX_BYTES;
    // Refuses before a byte is written. With 100 bytes pinned, a declared 101 ends here; a
    // declared 99 passes and fails as a size mismatch at the end.
    if (declared !== undefined && (declared < minimum || declared > limit)) {
      await response.body.cancel();
      throw failure('MODEL_SOURCE_SIZE_INVALID');
    }
    const total = expected.bytes ?? declared;
    const tell = (receivedBytes: number) =>
      onProgress({ stage: 'downloading', receivedBytes, ...(total !== undefined && { totalBytes: total }) });
    tell(0);
    // Counts on the way through, before the copy gets the chunk, so the one that exceeds the limit
    // isn't handed on. Each chunk also gives the deadline its full time back.
    async function* arriving(body: AsyncIterable<Uint8Array>) {
      let received = 0;
      for await (const chunk of body) {
        deadline.progress();
        received += chunk.length;
        if (received > limit) throw failure('MODEL_SOURCE_SIZE_INVALID');
        tell(received);
        yield chunk;
      }
    }
    const kept = { maxBytes: limit, tooLarge: 'MODEL_SOURCE_SIZE_INVALID', flush: true };
    const { size: bytes, sha256 } = await copyMetered(arriving(response.body), partial, kept);
    // A connection that closes early can look like a normal end, so the count is held against both
    // the header and the pin, as far as they are known.
    const isWhole =
      bytes >= minimum &&
      (declared === undefined || bytes === declared) &&
      (expected.bytes === undefined || bytes === expected.bytes);
    if (!isWhole) throw failure('MODEL_SOURCE_SIZE_MISMATCH');
    if (expected.sha256 !== undefined && sha256 !== expected.sha256)
      throw failure('MODEL_SOURCE_HASH_MISMATCH');
    return { bytes, sha256 };
  } catch (error) {
    // After a timeout, the error that arrives here may be a mere abort; the deadline's own failure
    // takes its place.
    throw reasonOf(deadline, error);
  } finally {
    deadline.close();
  }
}

/** Of a body that was packed for the way, the header counts the packed bytes. */
function declaredLength({ headers }: Response): number | undefined {
  const encoding = (headers.get('content-encoding') ?? 'identity').trim().toLowerCase();
  // Number(null) would be 0, and a missing header would look like an empty file. NaN keeps it
  // unknown.
  const length = Number(headers.get('content-length') ?? Number.NaN);
  return encoding === 'identity' && Number.isSafeInteger(length) ? length : undefined;
}
