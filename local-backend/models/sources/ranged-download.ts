// A very large file comes in parts, several at once, into one half-made file. A journal beside it says which parts are
// whole, so that an interruption costs only those under way.
import { type FileHandle, lstat, open, readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, isWholeNumber } from '../../../config/contracts/json-values.ts';
import { flushNames, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { unlessMissing } from '../../files/optional-file.ts';
import { createModelSourceTransferDeadline, reasonOf } from './transfer-deadline.ts';

/**
 * The bytes received count for the whole file, including those kept from an earlier attempt.
 */
export interface TransferProgress {
  readonly stage: 'preparing' | 'downloading' | 'verifying';
  readonly receivedBytes: number;
  readonly totalBytes?: number;
}

export interface DownloadedFile {
  readonly ok: true;
  readonly status: 'downloaded' | 'already-present';
  readonly path: string;
  readonly bytes: number;
  /** Not known of a file that was there already and isn't pinned. */
  readonly sha256?: string;
}

export interface RangedDownload {
  readonly url: string;
  readonly destination: string;
  readonly partial: string;
  readonly expected: { readonly bytes: number; readonly sha256: string };
  readonly fetchImpl: typeof fetch;
  readonly headers: Record<string, string>;
  readonly idleMs: number;
  /**
   * Must be the same from one attempt to the next, or the journal is refused. The concurrency
   * isn't recorded and may change.
   */
  readonly rangeBytes?: number;
  readonly concurrency?: number;
  onProgress(progress: TransferProgress): void;
}

/**
 * Hash and piece size tie the journal to one file and one way of cutting it, since the indexes
 * mean nothing without them.
 */
interface RangedDownloadJournal {
  readonly sha256: string;
  readonly rangeBytes: number;
  /** Bytes that were there in one piece before the parts began. */
  readonly prefix: number;
  /**
   * Indexes, not offsets: piece i begins at prefix + i * rangeBytes. They may have gaps, because
   * pieces finish in any order.
   */
  readonly completed: readonly number[];
}

/**
 * Pieces of 32 MiB, eight at once: an interruption costs at most 256 MiB that must be fetched
 * again.
 */
const RANGE_BYTES = 32 * 1024 ** 2;
const CONCURRENCY = 8;

const invalid = () => failure('MODEL_SOURCE_RESUME_INVALID');

/** Whoever calls holds the lock of the package: nobody else writes into the half-made file. */
export async function downloadPinnedRanges(download: RangedDownload): Promise<DownloadedFile> {
  const { destination, partial, expected, onProgress } = download;
  const { rangeBytes = RANGE_BYTES, concurrency = CONCURRENCY } = download;
  const { bytes: size, sha256 } = expected;
  const journalPath = `${partial}.ranges.json`;
  const journal = await openJournal(download, journalPath, rangeBytes);
  const { prefix } = journal;
  // The end is exclusive, and the last piece may be short. With a size of 3145745, pieces of
  // 262144 and no prefix, index 12 runs from 3145728 to 3145745, which is 17 bytes.
  const rangeOf = (index: number) => {
    const start = prefix + index * rangeBytes;
    return { start, end: Math.min(size, start + rangeBytes) };
  };
  const completed = new Set(journal.completed);
  // When the prefix already covers the whole file, the list is empty and only the check of the
  // hash remains.
  const pending = Array.from({ length: Math.ceil((size - prefix) / rangeBytes) }, (_, index) => index).filter(
    (index) => !completed.has(index),
  );
  // One write at a time: two would rename each other's file away.
  let written = Promise.resolve();
  // The text is made at the call and the writing waits its turn. Since pieces are only ever added,
  // each later text contains all that the earlier ones had.
  const record = () => {
    const text = JSON.stringify({ ...journal, completed: [...completed].sort((a, b) => a - b) });
    written = written.then(() => replaceJournal(journalPath, text));
    return written;
  };
  // Must come before the first piece. Pieces written out of order leave gaps, and without a
  // journal the next attempt would take the whole length of the file for a finished prefix.
  await record();

  let received = prefix;
  for (const index of completed) received += rangeOf(index).end - rangeOf(index).start;
  const tell = (more = 0) => {
    received += more;
    onProgress({ stage: 'downloading', receivedBytes: received, totalBytes: size });
  };
  tell();
  const stop = new AbortController();
  // Wrapped in an object, so that even a thrown undefined counts. Only the first error is kept,
  // because those after it may just come from the stop it caused.
  let problem: { error: unknown } | undefined;
  const work = async () => {
    while (!stop.signal.aborted) {
      // Taking an index involves no waiting, so two workers can't get the same one.
      const index = pending.shift();
      if (index === undefined) return;
      try {
        await fetchRange(download, rangeOf(index), stop.signal, tell);
        // Only after the piece has been flushed to the disk. The other way round, a crash could
        // leave a piece marked as whole that isn't.
        completed.add(index);
        await record();
      } catch (error) {
        problem ??= { error };
        stop.abort(error);
      }
    }
  };
  // A worker catches its own errors and doesn't reject, so this waits for all of them. Nobody
  // still writes into the file when the error is thrown, and file and journal stay for the next
  // attempt.
  await Promise.all(Array.from({ length: concurrency }, work));
  if (problem) throw problem.error;

  onProgress({ stage: 'verifying', receivedBytes: size, totalBytes: size });
  const found = await hashInBlocks(partial);
  // The hash doesn't tell which piece is wrong, so nothing can be kept: journal and file both go,
  // and the next attempt begins at zero.
  if (found.size !== size || found.sha256 !== sha256) {
    await rm(journalPath, { force: true });
    await rm(partial, { force: true });
    throw failure('MODEL_SOURCE_HASH_MISMATCH');
  }
  // First: a journal without its file would refuse every later download of a model that was deleted again.
  await rm(journalPath, { force: true });
  // If the program ends just before this, a file of full length is left without a journal. The
  // next attempt takes it all as prefix, fetches nothing, checks the hash and renames it.
  await renameWithSharingRetry(partial, destination);
  flushNames(dirname(destination));
  return { ok: true, status: 'downloaded', path: destination, bytes: size, sha256 };
}

async function openJournal(
  { partial, expected }: RangedDownload,
  path: string,
  rangeBytes: number,
): Promise<RangedDownloadJournal> {
  const { bytes: size, sha256 } = expected;
  const text = await readFile(path, 'utf8').catch(unlessMissing);
  const staged = await lstat(partial).catch(unlessMissing);
  // Without a journal, whatever is there counts as one unbroken beginning. After a single stream
  // that stopped at 100 MiB, the pieces begin at that offset.
  const journal: unknown =
    text === undefined ? { sha256, rangeBytes, prefix: staged?.size ?? 0, completed: [] } : JSON.parse(text);
  if (!isObject(journal)) throw invalid();
  const { prefix, completed } = journal;
  const isOfThisFile =
    journal.sha256 === sha256 &&
    journal.rangeBytes === rangeBytes &&
    Array.isArray(completed) &&
    isWholeNumber(prefix) &&
    prefix >= 0 &&
    prefix <= size &&
    (text === undefined || staged !== undefined) &&
    (!staged || (staged.isFile() && staged.size <= size && staged.size >= prefix));
  if (!isOfThisFile) throw invalid();
  // The workers open the file without creating it, so it has to exist by now. The flag fails if
  // one has appeared since the look above.
  if (!staged) await (await open(partial, 'wx')).close();
  const count = Math.ceil((size - prefix) / rangeBytes);
  // The file must reach at least to the end of each piece that is called whole. With no prefix and
  // pieces of 256 KiB, index 3 needs a file of 1 MiB, or of the full size if that is less.
  const isRange = (index: unknown) =>
    isWholeNumber(index) &&
    index >= 0 &&
    index < count &&
    (staged?.size ?? 0) >= Math.min(size, prefix + (index + 1) * rangeBytes);
  if (new Set(completed).size !== completed.length || !completed.every(isRange)) throw invalid();
  return journal as unknown as RangedDownloadJournal;
}

async function replaceJournal(path: string, text: string): Promise<void> {
  // Written beside the journal, flushed, then renamed over it: an interruption leaves the old text
  // or the new one, not half of either.
  const next = `${path}.next`;
  const file = await open(next, 'w');
  try {
    await file.writeFile(text);
    await file.sync();
  } finally {
    await file.close();
  }
  await renameWithSharingRetry(next, path);
}

async function fetchRange(
  { url, partial, expected, fetchImpl, headers, idleMs }: RangedDownload,
  { start, end }: { start: number; end: number },
  stop: AbortSignal,
  tell: (more: number) => void,
): Promise<void> {
  const deadline = createModelSourceTransferDeadline(idleMs, stop);
  try {
    // The end of an HTTP range is inclusive, hence the minus one: the first 262144 bytes are asked
    // for as 0-262143. Packed bytes wouldn't match these offsets, so no encoding is accepted.
    const response = await fetchImpl(url, {
      headers: { ...headers, range: `bytes=${start}-${end - 1}`, 'accept-encoding': 'identity' },
      redirect: 'follow',
      signal: deadline.signal,
    });
    const encoding = (response.headers.get('content-encoding') ?? 'identity').trim().toLowerCase();
    // A host may ignore the range and answer 200 with the file from its beginning, which would
    // land at the wrong offset. The total in the header must match the pin as well.
    const isRange =
      response.status === 206 &&
      response.body &&
      response.headers.get('content-range') === `bytes ${start}-${end - 1}/${expected.bytes}` &&
      encoding === 'identity';
    if (!isRange || !response.body) {
      await response.body?.cancel();
      throw failure('MODEL_SOURCE_RANGE_UNAVAILABLE');
    }
    // Opens without emptying the file, since other workers write their own pieces into it at the
    // same time.
    const file = await open(partial, 'r+');
    let position = start;
    try {
      for await (const chunk of response.body) {
        deadline.progress();
        // Checked before the write, so that an overlong answer doesn't spill into the next piece.
        if (position + chunk.length > end) throw failure('MODEL_SOURCE_SIZE_INVALID');
        await writeWhole(file, chunk, position);
        position += chunk.length;
        tell(chunk.length);
      }
      // The journal must not know of bytes that the disk doesn't.
      await file.datasync();
    } finally {
      await file.close();
    }
    // An answer that ended early throws here, so its index doesn't reach the journal and the piece
    // is fetched again as a whole.
    if (position !== end) throw failure('MODEL_SOURCE_SIZE_MISMATCH');
  } catch (error) {
    throw reasonOf(deadline, error);
  } finally {
    deadline.close();
  }
}

/** The system may take less at a time than it is given. */
async function writeWhole(file: FileHandle, chunk: Uint8Array, position: number): Promise<void> {
  // Goes on after the bytes that were taken, in the chunk and in the file alike. If 40 of 100 are
  // written, the next call gives the other 60 at position + 40.
  for (let done = 0; done < chunk.length; ) {
    done += (await file.write(chunk, done, chunk.length - done, position + done)).bytesWritten;
  }
}
