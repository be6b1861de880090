// Marker files that name the process holding something. A marker appears whole or not at all; one whose owner is gone
// is removed under a guard named after that very marker, so that nobody removes a marker he did not inspect.
import { hash, randomUUID } from 'node:crypto';
import { linkSync, lstatSync, mkdirSync, readdirSync, unlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Failure, thrown } from '../../config/contracts/failure.ts';
import { isObject, isWholeNumber } from '../../config/contracts/json-values.ts';
import { discardFile, pauseThread, withSharingRetrySync } from '../files/atomic-file.ts';
import { errorCode } from '../files/error-code.ts';
import { optionalBytes } from '../files/optional-file.ts';
import { isProcessAlive, processIdentity, processStartedAt } from './process-alive.ts';

export interface ProjectLockMarker {
  pid: number;
  owner: string;
  /** Names one acquisition, so that its holder knows its own marker. */
  nonce: string;
  createdAt: number;
  /** Where the system tells it: after a restart in a container, another process may have the same id. */
  process?: string;
}

export interface MarkerSnapshot {
  /** Names one generation of a marker at a path; every process must compute it alike. */
  identity: string;
  /** What the file says, when it can be parsed. */
  record: unknown;
  modifiedAt: number;
}

export interface LockMarkerRecovery {
  /** Publishes a marker of its own at the path, after clearing a stale one; nothing when somebody holds it. */
  claim(file: string, depth?: number): (() => void) | undefined;
  /** Whether the path is free, after removing a stale marker from it. */
  recover(file: string, depth?: number): boolean;
  snapshot(file: string): MarkerSnapshot | undefined;
  stale(snapshot: MarkerSnapshot): boolean;
}

export interface RecoveryOptions {
  now?: () => number;
  /** How long a marker that says nothing of its owner is left alone. */
  corruptGraceMs?: number;
}

const MAX_DEPTH = 32;
/** File times may be two seconds coarse. */
const CLOCK_TOLERANCE_MS = 3000;
const PATIENCE_MS = 5000;
const POLL_MS = 2;
/** Nobody needs as long between writing a marker and putting it into its place. */
const REMAINS_MS = 60_000;
const TEMPORARY = /\.lock(?:\.(?:reap|repair-[0-9a-f]{64}))?\.tmp-[0-9a-f-]{36}$/;
const GUARD = /^(.+\.lock)\.(?:reap|repair-[0-9a-f]{64})$/;
/** Of this process: markers by their files that could not be removed when their work was done. */
const unremoved = new Map<string, string>();

export function lockMarkerOf(owner: string, nonce: string, createdAt: number): ProjectLockMarker {
  return { pid: process.pid, owner, nonce, createdAt, process: processIdentity(process.pid) };
}

/** Fails with EEXIST when the marker exists. */
export function publishLockMarker(file: string, record: ProjectLockMarker): void {
  const temporary = `${file}.tmp-${record.nonce}`;
  try {
    writeFileSync(temporary, JSON.stringify(record), { flag: 'wx', mode: 0o600 });
    linkSync(temporary, file);
  } catch (error) {
    // Some file systems refuse every hard link, with the code that otherwise means a moment's contention.
    if (errorCode(error) === 'EPERM' && !markerExists(file) && refusesLinks(temporary, file)) {
      throw new Error('project_lock_links_unsupported', { cause: error });
    }
    throw error;
  } finally {
    // The marker counts already: whoever was told of a failure here would never remove it.
    discardFile(temporary);
  }
}

/** Clears a folder of what lock markers left that were cut short. Never fails. */
export function removeLockRemains(folder: string): void {
  try {
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      if (TEMPORARY.test(name)) {
        const { mtimeMs = Number.POSITIVE_INFINITY } = lstatSync(path, { throwIfNoEntry: false }) ?? {};
        if (Date.now() - mtimeMs > REMAINS_MS) discardFile(path);
      }
      const [, base] = GUARD.exec(name) ?? [];
      if (base) createLockMarkerRecovery(join(folder, base), randomUUID()).recover(path);
    }
  } catch {
    // They are in nobody's way.
  }
}

/** Nothing when there is no marker. */
export function markerSnapshot(file: string): MarkerSnapshot | undefined {
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found) return undefined;
  if (!found.isFile()) throw new Error('project_lock_symlink_forbidden');
  const bytes = optionalBytes(file);
  if (!bytes) return undefined;
  const { dev, ino, ctimeMs, mtimeMs } = found;
  const identity = hash(
    'sha256',
    Buffer.concat([Buffer.from(`${dev}:${ino}:${ctimeMs}:${mtimeMs}:`), bytes]),
  );
  return { identity, record: parseRecord(bytes), modifiedAt: mtimeMs };
}

export function markerExists(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false }) !== undefined;
}

/** Removes a marker only while it is the one that this nonce published. */
export function removeMarker(file: string, nonce: string): void {
  const record = markerSnapshot(file)?.record;
  if (isObject(record) && record.nonce === nonce) removeFile(file);
}

/** Whether the process that published a marker still runs; another one may have its id by now. */
function ownerAlive({ record, modifiedAt }: MarkerSnapshot): boolean {
  const pid = ownerPid(record);
  if (pid === undefined || !isProcessAlive(pid)) return false;
  const published = isObject(record) ? record.process : undefined;
  const running = processIdentity(pid);
  if (typeof published === 'string' && running !== undefined) return published === running;
  return modifiedAt >= (processStartedAt(pid) ?? 0) - CLOCK_TOLERANCE_MS;
}

/**
 * Works on a small file while no other process does: what was read is still true when it is written. The thread waits for
 * the others, who need a few milliseconds each.
 */
export function whileMarked<Result>(file: string, work: () => Result): Result {
  const marker = `${file}.lock`;
  const { claim } = createLockMarkerRecovery(marker, randomUUID());
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    const release = claim(marker);
    if (release) {
      try {
        return work();
      } finally {
        release();
      }
    }
    if (performance.now() > deadline) throw new Error('project_write_lock_timeout');
    pauseThread(POLL_MS);
  }
}

/** For long work that one process at a time may do. Whoever has the lock gives it back by removing the file. */
export function takeOwnedLock(lock: string, held: Failure): void {
  mkdirSync(dirname(lock), { recursive: true });
  if (!createLockMarkerRecovery(lock, randomUUID()).claim(lock)) throw thrown(held);
}

/** `base` is the lock marker after which the guards are named. */
export function createLockMarkerRecovery(
  base: string,
  owner: string,
  options: RecoveryOptions = {},
): LockMarkerRecovery {
  const { now = Date.now, corruptGraceMs = 1000 } = options;

  function stale(seen: MarkerSnapshot): boolean {
    if (ownerPid(seen.record) !== undefined) return !ownerAlive(seen);
    // A time to come was written before the clock was set back: it says nothing of the marker's age.
    return Math.abs(now() - seen.modifiedAt) >= corruptGraceMs;
  }

  function claim(file: string, depth = 0): (() => void) | undefined {
    const nonce = randomUUID();
    const left = unremoved.get(file);
    if (left !== undefined) {
      removeMarker(file, left);
      unremoved.delete(file);
    }
    try {
      publishLockMarker(file, lockMarkerOf(owner, nonce, now()));
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      return recover(file, depth) ? claim(file, depth + 1) : undefined;
    }
    return () => {
      try {
        removeMarker(file, nonce);
      } catch {
        // The work is done all the same; the next claim removes the marker.
        unremoved.set(file, nonce);
      }
    };
  }

  function recover(file: string, depth = 0): boolean {
    const seen = markerSnapshot(file);
    if (!seen) return true;
    if (!stale(seen)) return false;
    if (depth >= MAX_DEPTH) throw new Error('project_lock_recovery_depth');
    const release = claim(`${base}.repair-${seen.identity}`, depth + 1);
    if (!release) return false;
    try {
      const current = markerSnapshot(file);
      if (current?.identity === seen.identity && stale(current)) removeFile(file);
      return !markerExists(file);
    } finally {
      release();
    }
  }

  return Object.freeze({ claim, recover, snapshot: markerSnapshot, stale });
}

function ownerPid(record: unknown): number | undefined {
  const pid = isObject(record) ? record.pid : undefined;
  return isWholeNumber(pid) && pid > 0 ? pid : undefined;
}

function refusesLinks(temporary: string, file: string): boolean {
  const probe = `${file}.tmp-${randomUUID()}`;
  try {
    linkSync(temporary, probe);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
  removeFile(probe);
  return false;
}

function removeFile(file: string): void {
  withSharingRetrySync(() => {
    try {
      unlinkSync(file);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  });
}

function parseRecord(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    return undefined;
  }
}
