// Earlier states of the memory, kept by this browser.
import { listOf, objectOf, parsedJson, textOf } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { recall, remember } from '../../backend/stored-text.ts';
import { type MemoryEntry, memoryEntriesIn, ofScope } from '../../settings/memory-entry.ts';

export interface MemorySnapshot {
  id: string;
  /**
   * Milliseconds since 1970, as Date.now gives them.
   */
  createdAt: number;
  entries: MemoryEntry[];
  /** Whose project entries it holds. */
  projectId: string;
  /** Whether the user's entries were there; without them it says nothing about them. */
  holdsUserEntries: boolean;
}

const STORAGE_KEY = 'fabrio:memory-snapshots:v1';
/**
 * With 20 stored, adding one makes 21 and slice(-20) drops the first, which is the oldest.
 */
const MOST = 20;

/**
 * The list last read or written, returned when storage yields nothing that can be parsed.
 */
let cached: MemorySnapshot[] = [];

export function readMemorySnapshots(): MemorySnapshot[] {
  const stored = parsedJson(recall(STORAGE_KEY) ?? '');
  // The check comes last, on converted values: a missing createdAt has become NaN by then, and
  // that snapshot is dropped while the others stay.
  if (stored !== undefined) cached = listOf(stored).map(objectOf).map(snapshotIn).filter(isSound);
  return cached;
}

const snapshotIn = (stored: Record<string, unknown>): MemorySnapshot => ({
  id: textOf(stored.id),
  createdAt: Number(stored.createdAt),
  entries: memoryEntriesIn(stored.entries),
  projectId: String(stored.projectId ?? ''),
  holdsUserEntries: stored.holdsUserEntries === true,
});

const isSound = ({ id, createdAt }: MemorySnapshot) => id !== '' && Number.isFinite(createdAt);

/**
 * Returns the whole new list, not just the added snapshot.
 */
export function createMemorySnapshot(
  content: Pick<MemorySnapshot, 'entries' | 'projectId' | 'holdsUserEntries'>,
  now = Date.now(),
): MemorySnapshot[] {
  // Cloned, so that later edits of the live entries cannot reach into the snapshot.
  const snapshot = { ...structuredClone(content), id: snapshotId(now), createdAt: now };
  return keepMemorySnapshots([...readMemorySnapshots(), snapshot].slice(-MOST));
}

/**
 * Replaces the whole list; to delete one snapshot, pass the list without it.
 */
export function keepMemorySnapshots(snapshots: MemorySnapshot[]): MemorySnapshot[] {
  cached = snapshots;
  remember(STORAGE_KEY, JSON.stringify(snapshots));
  return snapshots;
}

function snapshotId(now: number): string {
  try {
    return randomUUID();
  } catch {
    return `memory-snapshot-${now}`;
  }
}

/** Replaces only what the snapshot knows of: another project's entries and unread ones stay. */
export function restoredMemory(
  entries: readonly MemoryEntry[],
  snapshot: MemorySnapshot,
  projectId: string,
): MemoryEntry[] {
  // Decides for each scope separately. For a snapshot of project A without user entries, restored
  // in project B, both scopes keep the present entries.
  const choose = (scope: MemoryEntry['scope'], isHeld: boolean) =>
    ofScope(isHeld ? structuredClone(snapshot.entries) : entries, scope);
  return [
    ...choose('project', snapshot.projectId === projectId),
    ...choose('user', snapshot.holdsUserEntries),
  ];
}
