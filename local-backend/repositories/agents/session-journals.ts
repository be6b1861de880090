// A folder for every agent conversation, and one in it for each of its runs: a "meta.json" that names the latest
// checkpoint, and a log of all of them. Derived from the database after each save, and rebuilt from it at opening.
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import type { PayloadFileReference, PayloadFiles } from '../database/payload-files.ts';

type PayloadFile = PayloadFileReference['filePayload'];

/** "meta.json" of a conversation. */
interface SessionJournalMeta extends JournalPlace {
  format: 'fabrio-session.v1';
  id: string;
  projectId: unknown;
  canvasId: unknown;
  title: unknown;
  status: unknown;
  createdAt: unknown;
  updatedAt: unknown;
  archivedAt?: number;
  checkpoint: PayloadFile;
}

interface SessionJournalEvent {
  type: 'conversation.checkpoint';
  at: unknown;
  checkpoint: PayloadFile;
  status: unknown;
}

/** "meta.json" of a run. */
interface RunJournalMeta extends JournalPlace {
  format: 'fabrio-request.v1';
  requestId: string;
  threadId: string;
  /** Digest of the column as the database holds it. */
  checkpointHash: string;
  checkpoint: JsonObject;
}

interface RunJournalEvent {
  type: 'request.checkpoint';
  checkpoint: JsonObject;
}

/** The last event written, and the file of the log that it went to. */
interface JournalPlace {
  sequence: number;
  segment: number;
}

const SEGMENT_BYTES = 1048576;
/** The chats that were deleted, beside the database that may come back as an older copy. */
export const DELETION_LIST = 'sessions/project/deleted.json';
export const DELETED_SESSION = 'deleted_session:';

export function commitSessionIndex(payloads: PayloadFiles, db: ProjectDatabase): void {
  payloads.writeMetadata(DELETION_LIST, deletedSessions(db));
  for (const id of payloads.pendingConversationIds) {
    const row = db.get<{ conversation_json: string }>(
      'SELECT conversation_json FROM agent_conversations WHERE conversation_id = ?',
      id,
    );
    if (row) commitConversation(payloads, id, JSON.parse(row.conversation_json));
    payloads.pendingConversationIds.delete(id);
  }
  for (const id of payloads.pendingRunIds) {
    const row = db.get<{ run_json: string }>('SELECT run_json FROM agent_runs WHERE request_id = ?', id);
    if (row) commitRun(payloads, id, row.run_json);
    payloads.pendingRunIds.delete(id);
  }
}

/** The journal folder of a run, inside that of its conversation. */
export function runJournalDirectory(payloads: PayloadFiles, run: JsonObject): string {
  return `${payloads.writeSessionDirectory(threadOf(run))}/runs/r-${hash('sha256', String(run.requestId))}`;
}

/** Moves what the target lacks; of two files that differ, the target keeps both. */
export function mergeSessionDirectory(source: string, target: string): void {
  mergeFolder(source, target);
  rmSync(source, { recursive: true, force: true });
}

function mergeFolder(source: string, target: string): void {
  mkdirSync(target, { recursive: true });
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const from = join(source, entry.name);
    const to = join(target, entry.name);
    if (entry.isSymbolicLink()) throw new Error('project_payload_symlink_forbidden');
    if (entry.isDirectory()) {
      mergeFolder(from, to);
    } else if (!existsSync(to)) {
      renameSyncWithSharingRetry(from, to);
    } else {
      const bytes = readFileSync(from);
      if (bytes.equals(readFileSync(to))) continue;
      const extension = entry.name.endsWith('.jsonl') ? '.jsonl' : '.json';
      renameSyncWithSharingRetry(from, join(target, `recovered-${hash('sha256', bytes)}${extension}`));
    }
  }
}

function deletedSessions(db: ProjectDatabase): { id: string; at: number }[] {
  return db
    .all<{ key: string; value: string }>(
      `SELECT key, value FROM meta WHERE key GLOB '${DELETED_SESSION}*' ORDER BY rowid`,
    )
    .map(({ key, value }) => ({ id: key.slice(DELETED_SESSION.length), at: Number(value) }));
}

function commitConversation(payloads: PayloadFiles, id: string, reference: PayloadFileReference): void {
  const { filePayload: checkpoint, projectId, canvasId, title, createdAt, updatedAt, archivedAt } = reference;
  if (!checkpoint) return;
  const status = reference.status ?? 'open';
  const folder = settleFolder(payloads, id, status === 'closed');
  const meta = readMeta(payloads, folder);
  if (isObject(meta?.checkpoint) && meta.checkpoint.sha256 === checkpoint.sha256 && meta.status === status)
    return;
  const place = appendEvent(payloads, folder, meta, {
    type: 'conversation.checkpoint',
    at: updatedAt,
    checkpoint,
    status,
  });
  const changed: SessionJournalMeta = {
    format: 'fabrio-session.v1',
    id,
    projectId,
    canvasId: canvasId ?? projectId,
    title,
    status,
    createdAt,
    updatedAt,
    ...(isFiniteNumber(archivedAt) && { archivedAt }),
    checkpoint,
    ...place,
  };
  payloads.writeMetadata(`${folder}/meta.json`, changed);
}

function commitRun(payloads: PayloadFiles, requestId: string, column: string): void {
  const checkpoint = JSON.parse(column) as JsonObject;
  const folder = runJournalDirectory(payloads, { ...checkpoint, requestId });
  const checkpointHash = hash('sha256', column);
  const meta = readMeta(payloads, folder);
  if (meta?.checkpointHash === checkpointHash) return;
  const place = appendEvent(payloads, folder, meta, { type: 'request.checkpoint', checkpoint });
  const changed: RunJournalMeta = {
    format: 'fabrio-request.v1',
    requestId,
    threadId: threadOf({ ...checkpoint, requestId }),
    checkpointHash,
    ...place,
    checkpoint,
  };
  payloads.writeMetadata(`${folder}/meta.json`, changed);
}

/** Moves a conversation's journal to the family that its status calls for, and answers its folder there. */
function settleFolder(payloads: PayloadFiles, id: string, isClosed: boolean): string {
  const active = payloads.sessionDirectory(id);
  const archived = payloads.archivedSessionDirectory(id);
  const folder = isClosed ? archived : active;
  const target = payloads.folder(folder);
  const other = payloads.folder(isClosed ? active : archived);
  if (existsSync(other)) {
    if (existsSync(target)) {
      mergeSessionDirectory(other, target);
    } else {
      mkdirSync(dirname(target), { recursive: true });
      renameSyncWithSharingRetry(other, target);
    }
  }
  return folder;
}

/** The log is flushed before the meta that counts it: after a crash in between, one event stands there twice. */
function appendEvent(
  payloads: PayloadFiles,
  folder: string,
  meta: JsonObject | undefined,
  event: SessionJournalEvent | RunJournalEvent,
): JournalPlace {
  const sequence = Number(meta?.sequence ?? 0) + 1;
  const current = Number(meta?.segment ?? 1);
  const size = statSync(segmentFile(payloads, folder, current), { throwIfNoEntry: false })?.size ?? 0;
  const segment = size >= SEGMENT_BYTES ? current + 1 : current;
  const file = segmentFile(payloads, folder, segment);
  mkdirSync(dirname(file), { recursive: true });
  writeFlushedFileSync(file, `${JSON.stringify({ sequence, ...event })}\n`, 'a');
  return { sequence, segment };
}

function segmentFile(payloads: PayloadFiles, folder: string, segment: number): string {
  return payloads.target(`${folder}/events/${String(segment).padStart(6, '0')}.jsonl`);
}

function readMeta(payloads: PayloadFiles, folder: string): JsonObject | undefined {
  try {
    const meta: unknown = JSON.parse(readFileSync(payloads.target(`${folder}/meta.json`), 'utf8'));
    return isObject(meta) ? meta : undefined;
  } catch {
    return undefined;
  }
}

function threadOf(run: JsonObject): string {
  const identity = objectOf(run.identity);
  return String(run.threadKey || identity.threadKey || run.requestId);
}
