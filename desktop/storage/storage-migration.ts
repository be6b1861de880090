// Moves a storage folder: copies it beside its new place, proves the copy, and puts it there by one rename. The old folder
// stays as it was. Nothing else may use the folder meanwhile, so this runs before the application opens it.
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmdirSync,
  rmSync,
  statfsSync,
  statSync,
} from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import {
  flushFileSync,
  flushNames,
  renameSyncWithSharingRetry,
} from '../../local-backend/files/atomic-file.ts';
import { isInside } from '../../local-backend/files/contained-path.ts';
import type { ProjectStorageRelocator } from '../../local-backend/repositories/relocation/storage-relocation.ts';
import {
  markerName,
  readPublicationMarker,
  readStorageJournal,
  requireAbsoluteDirectory,
  type StorageMigrationJournal,
  writeStorageRecord,
} from './storage-journal.ts';
import { manifestDigest, storageFiles, storageManifest } from './storage-manifest.ts';

/** The journal, and the folder that the application has to use. */
export type StorageOutcome = StorageMigrationJournal & { activeRoot: string };

/**
 * Written by completed() and recognised by returnedDisk(), which takes back this failure and no
 * other.
 */
const TARGET_MISSING = 'STORAGE_COMPLETED_TARGET_MISSING';

export function scheduleStorageMigration(
  journalPath: string,
  source: unknown,
  target: unknown,
): StorageMigrationJournal {
  // Nothing is copied yet. Files and bytes are those of this moment; the start runs the same
  // checks again, because both folders may change until then.
  const checked = preflight(source, target);
  const journal: StorageMigrationJournal = {
    schemaVersion: 1,
    operationId: randomUUID(),
    status: 'pending',
    source: checked.source,
    target: checked.target,
    files: checked.manifest.length,
    bytes: checked.bytes,
    createdAt: Date.now(),
  };
  writeStorageRecord(journalPath, journal);
  return journal;
}

export function applyPendingMigration(
  journalPath: string,
  defaultRoot: string,
  relocate?: ProjectStorageRelocator,
): StorageOutcome {
  // Comes before the status is looked at, so that a disk that is back counts as complete in this
  // same start.
  const journal = returnedDisk(journalPath, readStorageJournal(journalPath));
  const { status, source } = journal;
  const fallback = source && isAbsolute(source) ? resolve(source) : resolve(defaultRoot);
  if (status === 'idle') return { ...journal, activeRoot: resolve(defaultRoot) };
  // A failed move isn't tried again by itself; it takes a new schedule, which replaces the
  // journal.
  if (status === 'failed') return { ...journal, activeRoot: fallback };
  if (status === 'complete') return completed(journalPath, journal, fallback, relocate);
  return movePending(journalPath, journal, fallback, relocate);
}

/** A disk that was away at one start may be back at the next. */
function returnedDisk(journalPath: string, journal: StorageMigrationJournal): StorageMigrationJournal {
  // Drops the error and its time but keeps completedAt, which shows that the move had once
  // succeeded. A move that failed on the way has none.
  const { error, failedAt: _, ...before } = journal;
  const isBack =
    journal.status === 'failed' &&
    error === TARGET_MISSING &&
    journal.completedAt !== undefined &&
    journal.target !== undefined &&
    existsSync(journal.target);
  if (!isBack) return journal;
  const complete = { ...before, status: 'complete' as const };
  writeStorageRecord(journalPath, complete);
  return complete;
}

function completed(
  journalPath: string,
  journal: StorageMigrationJournal,
  fallback: string,
  relocate?: ProjectStorageRelocator,
): StorageOutcome {
  const activeRoot = journal.target ?? '';
  if (!activeRoot || !existsSync(activeRoot)) {
    const failed = { ...journal, status: 'failed' as const, failedAt: Date.now(), error: TARGET_MISSING };
    writeStorageRecord(journalPath, failed);
    return { ...failed, activeRoot: fallback };
  }
  // The usual start ends here, without writing anything.
  if (!relocate || journal.projectPathsRebased) return { ...journal, activeRoot };
  const { relocationError: _, ...rest } = journal;
  try {
    const source = requireAbsoluteDirectory(journal.source, 'STORAGE_SOURCE_INVALID');
    const target = requireAbsoluteDirectory(activeRoot);
    refuseOverlap(source, target);
    refuseLink(target);
    // The copy is already in its place, so the folder to work on and the target are the same.
    const damagedProjects = relocate(target, source, target);
    const rebased = { ...rest, projectPathsRebased: true, damagedProjects };
    writeStorageRecord(journalPath, rebased);
    return { ...rebased, activeRoot };
  } catch (thrown) {
    const error = messageOf(thrown);
    // On disk the status stays complete, so a later start with a relocator tries again. The
    // outcome says failed, yet names the new folder, where the data lies.
    writeStorageRecord(journalPath, { ...rest, relocationError: error });
    return { ...rest, relocationError: error, status: 'failed', error, activeRoot };
  }
}

/** Where the copy lies until it is whole. */
export const stagingFolder = ({
  target,
  operationId,
}: Pick<StorageMigrationJournal, 'target' | 'operationId'>): string => `${target}.migrating-${operationId}`;

function movePending(
  journalPath: string,
  journal: StorageMigrationJournal,
  fallback: string,
  relocate?: ProjectStorageRelocator,
): StorageOutcome {
  // These two tell the catch below how far this start came: what it may delete, and whether the
  // new folder already counts.
  let createdStaging = '';
  let published = '';
  try {
    const { operationId = '' } = journal;
    // The id becomes part of file names, so separators must not get in. A UUID fits with 32 hex
    // digits and 4 hyphens, 36 characters.
    if (!/^[0-9a-f-]{36}$/i.test(operationId)) throw new Error('STORAGE_OPERATION_ID_INVALID');
    const target = requireAbsoluteDirectory(journal.target);
    const source = requireAbsoluteDirectory(journal.source, 'STORAGE_SOURCE_INVALID');
    const identity = { operationId, source, target };
    const marker = markerName(operationId);
    const staging = stagingFolder({ target, operationId });

    // The rename takes the staging folder away. While it exists the copy isn't published, so the
    // target is searched only when it is gone.
    const earlier = existsSync(staging) ? undefined : publishedDigest(journal, identity);
    if (earlier) {
      // Set before the journal is written: if that fails, the new folder is used all the same.
      published = target;
      return complete(journalPath, journal, target, marker, earlier);
    }

    const checked = preflight(source, target);
    if (dirname(staging) !== dirname(target)) throw new Error('STORAGE_STAGING_PATH_INVALID');
    if (!existsSync(staging)) {
      // Noted before copying, so that half a copy is removed too. A staging folder from an earlier
      // start isn't copied over; the digests below decide whether it is whole.
      createdStaging = staging;
      cpSync(source, staging, {
        recursive: true,
        force: false,
        errorOnExist: true,
        preserveTimestamps: true,
      });
    }
    const sourceDigest = manifestDigest(checked.manifest);
    // The marker is left out, so that writing it into the copy doesn't change the digest.
    const stagingDigest = () => manifestDigest(storageManifest(staging, marker));
    let preparedDigest = stagingDigest();
    const known = readPublicationMarker(staging, identity);
    let { damagedProjects } = journal;
    let projectPathsRebased = known?.projectPathsRebased ?? journal.projectPathsRebased === true;
    if (known) {
      // A marker means that an earlier start proved this copy. It holds only if neither the source
      // nor the copy has changed since.
      if (known.sourceDigest !== sourceDigest || known.preparedDigest !== preparedDigest) {
        throw new Error('STORAGE_COPY_VERIFY_FAILED');
      }
    } else {
      // If the journal already knows this digest, the copy is prepared and must not be relocated
      // twice. Otherwise it has to equal the source before relocation may change it.
      if (preparedDigest !== journal.preparedManifestSha256) {
        if (preparedDigest !== sourceDigest) throw new Error('STORAGE_COPY_VERIFY_FAILED');
        if (relocate) {
          damagedProjects = relocate(staging, source, target);
          // Relocation may rewrite records, so from here on the copy is proven by its own digest
          // and no longer by that of the source.
          preparedDigest = stagingDigest();
          projectPathsRebased = true;
        }
      }
      // Written into the copy before the rename, so that it arrives together with it and a later
      // start can recognise the published folder.
      writeStorageRecord(join(staging, marker), {
        ...identity,
        sourceDigest,
        preparedDigest,
        projectPathsRebased,
      });
    }
    const prepared = {
      ...journal,
      preparedManifestSha256: preparedDigest,
      projectPathsRebased,
      damagedProjects,
    };
    // Has to be on disk before the rename: publishedDigest accepts a target only if its digest
    // matches this one.
    if (journal.preparedManifestSha256 !== preparedDigest) writeStorageRecord(journalPath, prepared);
    flushTree(staging);
    // Unlike existsSync, lstat also finds a link that leads nowhere, which is then refused.
    if (lstatSync(target, { throwIfNoEntry: false })) {
      refuseLink(target);
      // Only while it is empty: what came into it since stays where it is.
      rmdirSync(target);
    }
    renameSyncWithSharingRetry(staging, target);
    published = target;
    flushNames(dirname(target));
    return complete(journalPath, prepared, target, marker, preparedDigest);
  } catch (thrown) {
    const error = messageOf(thrown);
    // After the rename there is no way back to the old folder. The failure isn't journaled: a
    // journal still pending lets the next start finish the record.
    if (published) return { ...journal, status: 'complete', error, activeRoot: published };
    // Only a copy begun by this start is deleted; one found here is kept.
    if (createdStaging) attempt(() => rmSync(createdStaging, { recursive: true, force: true }));
    const failed = { ...journal, status: 'failed' as const, failedAt: Date.now(), error };
    writeStorageRecord(journalPath, failed);
    return { ...failed, activeRoot: fallback };
  }
}

/** Of a copy that an earlier start has put into its place without coming to say so. */
function publishedDigest(
  { preparedManifestSha256 }: StorageMigrationJournal,
  identity: { operationId: string; source: string; target: string },
): string | undefined {
  const { target } = identity;
  const found = lstatSync(target, { throwIfNoEntry: false });
  // No published copy here; movePending goes on with its checks and copies.
  if (!found || found.isSymbolicLink()) return undefined;
  const marker = readPublicationMarker(target, identity);
  if (marker) {
    // The marker fits this move, so a digest other than the journal's is an error and no reason to
    // copy again.
    if (marker.preparedDigest === preparedManifestSha256) return marker.preparedDigest;
    throw new Error('STORAGE_PUBLICATION_IDENTITY_INVALID');
  }
  // Written before there were markers.
  if (!preparedManifestSha256) return undefined;
  return manifestDigest(storageManifest(target)) === preparedManifestSha256
    ? preparedManifestSha256
    : undefined;
}

function complete(
  journalPath: string,
  { preparedManifestSha256: _, ...journal }: StorageMigrationJournal,
  target: string,
  marker: string,
  manifestSha256: string,
): StorageOutcome {
  const done = { ...journal, status: 'complete' as const, manifestSha256, completedAt: Date.now() };
  // The journal comes first, since until it says complete the marker is what proves the published
  // copy.
  writeStorageRecord(journalPath, done);
  attempt(() => rmSync(join(target, marker), { force: true }));
  return { ...done, activeRoot: target };
}

function preflight(givenSource: unknown, givenTarget: unknown) {
  const source = requireAbsoluteDirectory(givenSource, 'STORAGE_SOURCE_INVALID');
  const target = requireAbsoluteDirectory(givenTarget);
  refuseOverlap(source, target);
  refuseDisk(target);
  // The cheap checks come before storageManifest, which reads and hashes every file of the source.
  if (existsSync(target) && readdirSync(target).length > 0) throw new Error('STORAGE_TARGET_NOT_EMPTY');
  const manifest = storageManifest(source);
  const bytes = manifest.reduce((sum, { size }) => sum + size, 0);
  // Free space can only be asked of a folder that exists: the target itself, or else its parent,
  // created here if need be.
  const place = existsSync(target) ? target : dirname(target);
  mkdirSync(place, { recursive: true });
  const free = freeSpace(place);
  // For 3,000,002 bytes, a disk with 3,000,001 free is refused and one with exactly as many
  // passes. An unknown amount passes too; the copy then shows whether it fits.
  if (free !== undefined && free < bytes) throw new Error('STORAGE_TARGET_SPACE_INSUFFICIENT');
  return { source, target, manifest, bytes };
}

export function inspectStorageFiles(root: string): { files: number; bytes: number } {
  let files = 0;
  let bytes = 0;
  // Takes sizes without hashing, so it is cheaper than a manifest. A link or special file ends it
  // with an error, as in a move.
  for (const { file } of storageFiles(root)) {
    files += 1;
    bytes += lstatSync(file).size;
  }
  return { files, bytes };
}

function refuseOverlap(source: string, target: string): void {
  // Asked both ways, since either folder may lie in the other; the same folder for both is refused
  // too.
  if (isInside(source, target) || isInside(target, source)) throw new Error('STORAGE_ROOTS_OVERLAP');
}

/** The copy is made beside its place and renamed, which no disk can be. */
function refuseDisk(target: string): void {
  // The root of a file system is its own parent. A target that doesn't exist has no device and
  // passes.
  const beside = dirname(target);
  const deviceOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.dev;
  const device = deviceOf(target);
  if (beside === target || (device !== undefined && device !== deviceOf(beside))) {
    throw new Error('STORAGE_TARGET_IS_DISK');
  }
}

function refuseLink(path: string): void {
  if (lstatSync(path).isSymbolicLink()) throw new Error('STORAGE_TARGET_SYMLINK_UNSUPPORTED');
}

/** Unknown where the system doesn't tell. */
function freeSpace(folder: string): number | undefined {
  try {
    const { bavail, bsize } = statfsSync(folder);
    // Blocks open to ordinary users times their size: 100 blocks of 4096 bytes give 409,600.
    return bavail * bsize;
  } catch {
    return undefined;
  }
}

/** Nobody looks into the old folder any more once the copy counts, so a power cut must not take any of it. */
function flushTree(folder: string): void {
  // On Linux one sync of the whole file system spares opening each file. If the command is missing
  // or fails, status isn't 0 and the files are flushed one by one.
  const isFlushed = process.platform === 'linux' && spawnSync('sync', ['-f', folder]).status === 0;
  if (!isFlushed) for (const { file } of storageFiles(folder)) flushFileSync(file);
}

/**
 * For removals whose failure must not change an outcome that is already decided.
 */
function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // A leftover does no harm.
  }
}
