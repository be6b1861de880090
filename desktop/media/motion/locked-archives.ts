// The archives of packages, as the lock file of a motion project names them. What was fetched once serves every project, also
// without a network.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { sha256BytesHexNow } from '../../../config/contracts/values/sha256.ts';
import { atomicFile } from '../../../local-backend/files/atomic-file.ts';
import { unlessMissing } from '../../../local-backend/files/optional-file.ts';
import { boundedBytes } from '../../../local-backend/network/bounded-body.ts';
import type { LockedPackageRecord } from './motionPackageLock.ts';

export interface LockedArchives {
  /** The folder that keeps them. */
  cache: string;
  fetch: typeof fetch;
  signal: AbortSignal;
}

/**
 * The lock record's part that matters here: url says where to fetch, integrity what must arrive,
 * and name serves the error messages.
 */
type Wanted = Pick<LockedPackageRecord, 'name' | 'url' | 'integrity'>;

const MAX_ARCHIVE_BYTES = 32 * 1024 * 1024;

/**
 * The integrity holds base64, which may contain slashes, so its hash becomes the file name.
 * Projects that lock the same integrity share one file.
 */
export const archiveFile = (cache: string, integrity: string): string =>
  join(cache, `${sha256BytesHexNow(new TextEncoder().encode(integrity))}.tgz`);

/**
 * Takes the kept archive if it still matches, else fetches it. Bytes are checked before they are
 * stored or returned, whichever way they came.
 */
export async function lockedArchive(wanted: Wanted, archives: LockedArchives): Promise<Uint8Array> {
  const file = archiveFile(archives.cache, wanted.integrity);
  const kept = await readFile(file).catch(unlessMissing);
  // A damaged copy isn't an error: it is fetched again and replaced.
  if (kept && isWhole(kept, wanted.integrity)) return kept;
  const fetched = await download(wanted, archives);
  if (!isWhole(fetched, wanted.integrity)) throw failure('motion_package_differs', { name: wanted.name });
  await atomicFile(file, fetched);
  return fetched;
}

function isWhole(bytes: Uint8Array, integrity: string): boolean {
  // Splits at the first hyphen only: sha512-abc= gives sha512 and abc=.
  const [algorithm, expected] = integrity.split(/-(.*)/s) as [string, string];
  const digest = createHash(algorithm).update(bytes).digest('base64');
  return withoutPadding(digest) === withoutPadding(expected);
}

/**
 * Base64 may be written with or without its closing equals signs, so both sides are compared
 * without them.
 */
const withoutPadding = (text: string): string => text.replace(/=+$/, '');

async function download({ name, url }: Wanted, { fetch, signal }: LockedArchives): Promise<Uint8Array> {
  // Never returns. A cancelled download throws the reason for the cancelling, not that the
  // registry can't be reached.
  const broken = (error: unknown): never => {
    signal.throwIfAborted();
    if (messageOf(error) === 'COMFY_RESPONSE_TOO_LARGE') throw failure('motion_package_large', { name });
    throw failure('motion_package_unreachable', { name, reason: failureOf(error) }, { cause: error });
  };
  // A registry that points elsewhere isn't the one that the lock file means.
  const answer = await fetch(url, { redirect: 'manual', signal }).catch(broken);
  // With manual redirects, an answer that points elsewhere isn't ok and ends in
  // motion_package_unread below.
  if (answer.ok && answer.body) return boundedBytes(answer, MAX_ARCHIVE_BYTES).catch(broken);
  // The body isn't read, so it is cancelled to let go of the connection.
  await answer.body?.cancel();
  throw failure('motion_package_unread', { name, status: answer.status });
}
