// Mutual exclusion per key among all threads and processes that share a folder. A key is held while its marker file
// exists. Callers of one lock wait in order of arrival, and only the first of them watches the marker.
import { hash, randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, unlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isObject } from '../../../config/contracts/json-values.ts';
import { isSharingError } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import {
  createLockMarkerRecovery,
  type LockMarkerRecovery,
  lockMarkerOf,
  markerExists,
  markerSnapshot,
  publishLockMarker,
  removeLockRemains,
  removeMarker,
} from '../../processes/lock-markers.ts';
import { createTurns, type EndTurn } from '../../processes/turns.ts';

export type ReleaseLock = () => void;

export interface ProjectFileLock {
  /** Waits until every key is held. Not re-entrant: a key that the caller holds already is waited for. */
  acquire(keys: readonly string[]): Promise<ReleaseLock>;
  /** Removes the markers that this lock still holds. */
  dispose(): void;
}

export interface ProjectFileLockOptions {
  now?: () => number;
  timeoutMs?: number;
  /** How long a marker that says nothing of its owner is left alone. */
  corruptGraceMs?: number;
}

interface Hold {
  path: string;
  nonce: string;
  endTurn: EndTurn;
}

const POLL_MS = 10;
/** After so many turns in a row the marker stays away for two polls, or other processes would never find it free. */
const TURNS_IN_A_ROW = 32;
const LOCK_FILE =
  /^[a-f0-9]{64}\.lock(?:\.reap|\.repair-[a-f0-9]{64}|(?:\.reap|\.repair-[a-f0-9]{64})?\.tmp-[a-f0-9-]{36})?$/;

export function createProjectFileLock(
  rootDirectory: string,
  owner: string = randomUUID(),
  options: ProjectFileLockOptions = {},
): ProjectFileLock {
  const { now = Date.now, timeoutMs = 120000, corruptGraceMs } = options;
  const folder = lockFolder(rootDirectory);
  removeLockRemains(folder);
  const turns = createTurns();
  const held = new Map<string, Hold>();

  async function acquire(keys: readonly string[]): Promise<ReleaseLock> {
    prepareFolder(folder);
    const holds: Hold[] = [];
    const release = () => {
      for (const hold of holds.splice(0).reverse()) releaseHold(hold);
    };
    try {
      // One order for all callers, so that two of them never wait for each other.
      for (const key of [...new Set(keys)].sort()) holds.push(await acquireKey(key));
    } catch (error) {
      release();
      throw error;
    }
    return release;
  }

  async function acquireKey(key: string): Promise<Hold> {
    const path = join(folder, `${hash('sha256', key)}.lock`);
    const startedAt = now();
    const turn = await turns.take(path, timeoutMs + 1);
    if (!turn) throw new Error('project_write_lock_timeout');
    const hold: Hold = { path, nonce: randomUUID(), endTurn: turn.end };
    const recovery = createLockMarkerRecovery(path, owner, { now, corruptGraceMs });
    try {
      if (turn.predecessors > 0 && turn.predecessors % TURNS_IN_A_ROW === 0) await sleep(2 * POLL_MS);
      for (;;) {
        const outcome = tryToHold(hold, recovery);
        if (outcome === 'held') return hold;
        if (outcome === 'again') continue;
        if (now() - startedAt > timeoutMs) throw new Error('project_write_lock_timeout');
        await sleep(POLL_MS);
      }
    } catch (error) {
      releaseHold(hold);
      throw error;
    }
  }

  function tryToHold(hold: Hold, recovery: LockMarkerRecovery): 'held' | 'again' | 'wait' {
    const { path, nonce } = hold;
    const reaper = `${path}.reap`;
    try {
      // Whoever has the turn finds here only what an earlier attempt or release could not remove.
      const leftover = held.get(path);
      if (leftover) removeMarker(path, leftover.nonce);
      held.set(path, hold);
      if (markerExists(reaper) && !recovery.recover(reaper)) return 'wait';
      try {
        publishLockMarker(path, lockMarkerOf(owner, nonce, now()));
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
        try {
          reapStaleMarker(path, recovery);
        } catch (reading) {
          // The marker of another user, which only he may read, is waited for like any other.
          if (errorCode(reading) !== 'EACCES') throw reading;
        }
        return 'wait';
      }
      if (!markerExists(reaper)) return 'held';
      // The reaper may be about to remove what it saw here, and would remove this marker instead.
      removeMarker(path, nonce);
      return 'again';
    } catch (error) {
      // On Windows a marker can refuse to open for a moment while its owner removes it.
      if (isSharingError(error)) return 'wait';
      throw error;
    }
  }

  function releaseHold(hold: Hold): void {
    try {
      removeMarker(hold.path, hold.nonce);
      if (held.get(hold.path) === hold) held.delete(hold.path);
    } catch {
      // The work is done all the same; the next turn removes the marker.
    }
    hold.endTurn();
  }

  function dispose(): void {
    for (const hold of held.values()) releaseHold(hold);
    held.clear();
  }

  return Object.freeze({ acquire, dispose });
}

/** Clears what a worker thread of this process left in the lock folder when it ended. Never fails. */
export function releaseWorkerLocks(rootDirectory: string, owner: string): void {
  const folder = lockFolder(rootDirectory);
  for (const name of entriesOf(folder)) {
    if (LOCK_FILE.test(name)) removeMarkersOf(join(folder, name), owner);
  }
}

function reapStaleMarker(path: string, recovery: LockMarkerRecovery): void {
  const seen = markerSnapshot(path);
  if (!seen || !recovery.stale(seen)) return;
  const release = recovery.claim(`${path}.reap`);
  if (!release) return;
  try {
    const current = markerSnapshot(path);
    if (current?.identity === seen.identity && recovery.stale(current)) unlinkSync(path);
  } finally {
    release();
  }
}

/** Removes a marker that this process and owner published, if it can. */
function removeMarkersOf(path: string, owner: string): void {
  try {
    const record = markerSnapshot(path)?.record;
    if (isObject(record) && record.pid === process.pid && record.owner === owner) unlinkSync(path);
  } catch {
    // Another contender's temporary file may vanish at any moment.
  }
}

function lockFolder(rootDirectory: string): string {
  return join(resolve(rootDirectory), '.locks');
}

function prepareFolder(folder: string): void {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (found?.isSymbolicLink()) throw new Error('project_lock_symlink_forbidden');
  if (!found) mkdirSync(folder, { recursive: true });
}

function entriesOf(folder: string): string[] {
  try {
    return lstatSync(folder).isSymbolicLink() ? [] : readdirSync(folder);
  } catch {
    return [];
  }
}
