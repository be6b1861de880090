// The record of what agents were allowed and refused on this machine: lines of JSON in small files, the oldest of which go. What
// can't be recorded isn't done, so every failure to write is told.

import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import type {
  PermissionRecord,
  PermissionRecords,
} from '../../config/contracts/agents/permission-records.ts';
import type { WorkspaceAuthorizationPolicy } from '../../config/contracts/agents/workspace-command-policy.ts';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  parsedJson,
} from '../../config/contracts/json-values.ts';
import { digest } from '../files/desktop-configuration.ts';
import { optionalNames } from '../files/optional-file.ts';

export interface PermissionAuditOptions {
  now?: () => number;
  maxBytes?: number;
  segmentBytes?: number;
  retentionDays?: number;
}

export interface WorkspacePermissionAudit {
  /** Once it is answered, the record is on the disk. */
  record(kind: string, facts: JsonObject): PermissionRecord;
  /** Told each time that the permissions are read: they may have been changed by hand. */
  observe(policyDigest: string, marker: unknown, policy: WorkspaceAuthorizationPolicy): void;
  /**
   * Takes any value: nothing, 0 or what is no number gives 30, and the rest is held between 1 and
   * 100 and rounded down, so 500 gives at most 100 events.
   */
  recent(limit?: unknown): PermissionRecords;
  /**
   * Bytes in `reserved` count as if they were already on the disk.
   */
  prune(reserved?: number): void;
  close(): void;
}

/**
 * Day and number have a fixed width, so sorting the names as text sorts them by time: 00000009
 * comes before 00000010.
 */
const SEGMENT = /^(\d{4}-\d\d-\d\d)-(\d{8})\.jsonl$/;
const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;
const MAX_RECORD = 4096;
const SHOWN = { usual: 30, most: 100 };
/**
 * Without these two bounds a policy with many rules could push its record over MAX_RECORD, and
 * observe would throw. A change behind the sixteenth rule shows in the digest, not in the ids.
 */
const MAX_RULES = 16;
const MAX_CHANGED_RULES = 8;
const SOURCES: readonly unknown[] = ['settings', 'chat-menu', 'chat-always'];
const MARKER_ID = /^[0-9a-fA-F-]{36}$/;
const LINE_FEED = 10;

const dayOf = (at: number) => new Date(at).toISOString().slice(0, 10);
const segmentName = (day: string, sequence: number) => `${day}-${String(sequence).padStart(8, '0')}.jsonl`;
const isRecord = (value: unknown): value is PermissionRecord => isObject(value) && isFiniteNumber(value.at);
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** By the names of the files in the order of their time. */
export const permissionSegments = (directory: string): string[] =>
  optionalNames(directory)
    .filter((name) => SEGMENT.test(name))
    .sort();

export function createWorkspacePermissionAudit(
  directory: string,
  {
    now = Date.now,
    maxBytes = 4 * 1024 ** 2,
    segmentBytes = 128 * 1024,
    retentionDays = 30,
  }: PermissionAuditOptions = {},
): WorkspacePermissionAudit {
  // The segment that is written to, with its size counted along instead of asked from the disk. It
  // is undefined at the start and after prune has deleted that file.
  let active: { name: string; day: string; size: number } | undefined;
  let nextPrune = 0;
  /** Nothing: nobody has looked; null: there is none. */
  let observed: PermissionRecord | null | undefined;

  function prune(reserved = 0): void {
    const oldest = now() - retentionDays * DAY_MS;
    const segments = permissionSegments(directory).map((name) => ({
      name,
      size: sizeOf(join(directory, name)),
    }));
    let total = segments.reduce((sum, { size }) => sum + size, reserved);
    // Goes from the oldest to the newest. With maxBytes 4000, 1000 reserved and four segments of
    // 980, the total is 4920: the first one goes, 3940 is left, and the others stay unless their
    // day is too old.
    for (const { name, size } of segments) {
      if (Date.parse(name.slice(0, 10)) >= oldest && total <= maxBytes) continue;
      rmSync(join(directory, name), { force: true });
      total -= size;
      // Otherwise the next record would go on counting from the size of a file that is gone.
      if (active?.name === name) active = undefined;
    }
    // Set only at the end, so that after a failed run the next record tries again.
    nextPrune = now() + HOUR_MS;
  }

  function segmentFor(day: string, size: number): NonNullable<typeof active> {
    if (active?.day === day && active.size + size <= segmentBytes) {
      // This may delete the active segment itself. Then the search below starts anew from what is
      // on the disk.
      if (now() >= nextPrune) prune();
      if (active) return active;
    }
    const last = permissionSegments(directory).findLast((name) => name.startsWith(day));
    const known = last === undefined ? 0 : sizeOf(join(directory, last));
    const sequence = last === undefined ? 0 : Number(SEGMENT.exec(last)![2]);
    const fits = last === undefined || known + size <= segmentBytes;
    const name = segmentName(day, fits ? sequence : sequence + 1);
    active = { name, day, size: fits ? known : 0 };
    // Reserves a whole segment, as the chosen one may still grow to that size before the next
    // search.
    prune(segmentBytes);
    // Prune has taken the chosen segment too. That happens only after the older ones of the same
    // day went, so the number 0 is free again.
    active ??= { name: segmentName(day, 0), day, size: 0 };
    return active;
  }

  function record(kind: string, facts: JsonObject): PermissionRecord {
    const made = { id: randomUUID(), at: now(), kind, ...facts };
    const line = Buffer.from(`${JSON.stringify(made)}\n`);
    // Counted in bytes with the line feed, and before anything is written. A line longer than a
    // segment would not fit into a new one either.
    if (line.length > Math.min(MAX_RECORD, segmentBytes, maxBytes)) {
      throw new Error('WORKSPACE_AUDIT_RECORD_TOO_LARGE');
    }
    const segment = segmentFor(dayOf(made.at), line.length);
    mkdirSync(directory, { recursive: true });
    segment.size += appendLine(join(directory, segment.name), line);
    return made;
  }

  // Reads one file at a time and only as far as somebody asks, so finding the last observation
  // seldom needs the whole record. Lines past the retention are left out even while their file
  // still stands.
  function* newestFirst(): Generator<PermissionRecord> {
    const oldest = now() - retentionDays * DAY_MS;
    for (const name of permissionSegments(directory).reverse()) {
      // A line that was cut off is none.
      const lines = readFileSync(join(directory, name), 'utf8').split('\n').reverse();
      yield* lines
        .map(parsedJson)
        .filter(isRecord)
        .filter(({ at }) => at >= oldest);
    }
  }

  // Lets old records go even when nothing new is recorded. The timer doesn't keep the process
  // alive.
  const timer = setInterval(() => {
    try {
      prune();
    } catch {
      // Whoever records something next hears of it.
    }
  }, HOUR_MS).unref();

  return Object.freeze({
    record,
    observe(policyDigest: string, given: unknown, policy: WorkspaceAuthorizationPolicy) {
      // After a restart the last observation comes from the disk, so an unchanged policy isn't
      // recorded a second time.
      observed ??= newestFirst().find(({ kind }) => kind === 'policy-observed') ?? null;
      const marker = markerIn(given);
      // A marker counts only if it names the policy at hand and its id wasn't observed before. A
      // new marker is recorded even when the digest is the same as last time.
      const committed = marker?.digest === policyDigest && marker.id !== observed?.observedMarkerId && marker;
      if (observed?.policyDigest === policyDigest && !committed) return;
      const ruleIds = policy.rules.slice(0, MAX_RULES).map(digest);
      const earlier = Array.isArray(observed?.ruleIds) ? listOf(observed.ruleIds) : undefined;
      // The facts are put together before the assignment, so previousDigest and source still look
      // at the earlier observation. If record throws, that one stays, and the next call tries
      // again.
      observed = record('policy-observed', {
        policyDigest,
        previousDigest: observed?.policyDigest,
        ruleIds,
        ...(earlier && {
          addedRuleIds: ruleIds.filter((id) => !earlier.includes(id)).slice(0, MAX_CHANGED_RULES),
          removedRuleIds: earlier.filter((id) => !ruleIds.includes(String(id))).slice(0, MAX_CHANGED_RULES),
        }),
        mode: policy.commandApproval,
        fullAccess: policy.fullAccess,
        authorizedRootCount: policy.authorizedRoots.length,
        ruleCount: policy.rules.length,
        observedMarkerId: marker?.id ?? observed?.observedMarkerId,
        source: committed ? committed.source : observed ? 'external-json' : 'initial',
        ...(committed && { changeId: committed.id }),
      });
    },
    recent(limit?: unknown) {
      const wished = Math.min(Math.max(Number(limit) || SHOWN.usual, 1), SHOWN.most);
      return { retentionDays, maxBytes, directory, events: newestFirst().take(Math.floor(wished)).toArray() };
    },
    prune,
    close: () => clearInterval(timer),
  } satisfies WorkspacePermissionAudit);
}

/** Answers by how much the file has grown. */
function appendLine(path: string, line: Buffer): number {
  // Opened for appending, so each write lands at the end, while the last byte can still be read. A
  // new file is readable and writable by its owner alone.
  const file = openSync(path, 'a+', 0o600);
  try {
    const { size } = fstatSync(file);
    const end = Buffer.alloc(1);
    // A last byte that is no line feed means an earlier write broke off. The line feed put in
    // front closes that remnant, so that it doesn't spoil the new line.
    const isTorn = size > 0 && readSync(file, end, 0, 1, size - 1) === 1 && end[0] !== LINE_FEED;
    const bytes = isTorn ? Buffer.concat([Buffer.from('\n'), line]) : line;
    // One call may write fewer bytes than it was given, so the loop goes on from where it stopped.
    for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
    fsyncSync(file);
    return bytes.length;
  } finally {
    closeSync(file);
  }
}

interface ChangeMarker {
  id: string;
  digest: unknown;
  source: unknown;
}

/** Left in the settings by a change that went through the server. */
function markerIn(given: unknown): ChangeMarker | undefined {
  if (!isObject(given)) return undefined;
  const { id, digest: changed, source } = given;
  // An unknown source or a malformed id makes the whole marker count as none, and a changed policy
  // is then recorded as 'external-json'.
  return typeof id === 'string' && MARKER_ID.test(id) && SOURCES.includes(source)
    ? { id, digest: changed, source }
    : undefined;
}
