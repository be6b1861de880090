// The conversations of a project as people see them. Each write names what it was based on, so that no window overwrites the
// words of another.
import { randomUUID } from 'node:crypto';
import { misshapenMembers } from '../../../config/contracts/agents/chat-message.ts';
import { isSettledRun } from '../../../config/contracts/agents/run-records.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import { removalOnFullDisk } from '../database/saved-write.ts';
import { forgetInBackups } from '../portable/project-backups.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite, revisionConflict } from '../writes/revisioned-write.ts';
import { unlessDamaged } from './conversation-checkpoints.ts';
import { deletedSessionIds } from './deleted-sessions.ts';
import { cleanupDeletedSession, removeSessionRows } from './deletion-sweep.ts';
import { noteOwnMessages } from './own-work.ts';
import { DELETED_SESSION } from './session-journals.ts';

export interface ConversationWrite {
  conversation: JsonObject;
  /** Left out where the body is basis enough: what others write to the project meanwhile is none of its business. */
  expectedRevision?: unknown;
  /** Of the body that this one was made from; without it the write overwrites whatever is there. */
  baseBodyHash?: string;
  fromPhone?: boolean;
}

export interface ConversationBodyConflict {
  ok: false;
  error: 'conversation_body_conflict';
}

export interface AgentSessionIndex {
  projectId: string;
  conversations: JsonObject[];
  deleted: string[];
  defaultSessionId: string;
  activeThreadIds: string[];
}

const MAX_CONVERSATION_BYTES = 50 * 1024 ** 2;
const MAX_ID = 240;
/** By the id of a conversation: when a phone has last written in it, or in its field. */
const ON_PHONE = 'conversation_on_phone:';

interface ConversationRow {
  conversation_json: string;
}

const rowOf = (store: ProjectStore, id: string) =>
  store.image.db.get<ConversationRow>(
    'SELECT conversation_json FROM agent_conversations WHERE conversation_id = ?',
    id,
  );

export function upsertAgentConversation(
  store: ProjectStore,
  { conversation, expectedRevision: given, baseBodyHash, fromPhone }: ConversationWrite,
): (RecordedWrite & { bodyHash: string }) | RevisionConflict | ConversationBodyConflict {
  if (!isObject(conversation) || !isNonBlank(conversation.id) || conversation.projectId !== store.projectId) {
    throw new Error('agent_conversation_invalid');
  }
  if (misshapenMembers(conversation).length > 0) throw new Error('agent_conversation_invalid');
  const { id } = conversation as { id: string };
  const current = requireSnapshot(store);
  requireNotDeleted(store, id);
  if (Buffer.byteLength(JSON.stringify(conversation)) > MAX_CONVERSATION_BYTES) {
    throw new Error('agent_conversation_too_large');
  }
  const expectedRevision = baseBodyHash === undefined ? given : (given ?? current.revision);
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const row = rowOf(store, id);
  // It would be shown with a canvas that nobody can open.
  const isMoved = row && canvasOf(JSON.parse(row.conversation_json)) !== canvasOf(conversation);
  if (fromPhone && isMoved) throw new Error('agent_conversation_invalid');
  const stored = row && store.payloadFiles.conversationBodyHash(row.conversation_json);
  if (stored !== undefined && baseBodyHash !== undefined && baseBodyHash !== stored) {
    return { ok: false, error: 'conversation_body_conflict' };
  }
  if (conversation.status === 'closed' && isAtWork(store, id)) {
    throw new Error('agent_conversation_active_request');
  }
  noteOwnMessages(store, conversation, fromPhone);
  let bodyHash = '';
  const lost = fromPhone && row ? conversationLosing(store, row, conversation) : undefined;
  const answer = recordedWrite(store, expectedRevision, ({ now }) => {
    if (lost) {
      const copy = { ...lost, id: `chat_kept_${randomUUID()}`, status: 'closed', archivedAt: now };
      putConversation(store, copy, now);
    }
    bodyHash = store.payloadFiles.conversationBodyHash(putConversation(store, { ...conversation, id }, now));
    if (fromPhone) writeMeta(store.image.db, ON_PHONE + id, String(now));
    const summary = `更新 Agent 对话 ${id}`;
    return { action: 'agent.conversation.upsert', summary, payload: { conversationId: id } };
  });
  return answer.ok ? { ...answer, bodyHash } : answer;
}

const canvasOf = ({ canvasId, projectId }: JsonObject) => canvasId ?? projectId;

/** Answers how it is stored. */
function putConversation(
  { image, payloadFiles }: ProjectStore,
  conversation: JsonObject & { id: string },
  now: number,
): string {
  const reference = payloadFiles.putConversation(conversation);
  image.db.run(
    `INSERT INTO agent_conversations (conversation_id, conversation_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (conversation_id) DO UPDATE
     SET conversation_json = excluded.conversation_json, updated_at = excluded.updated_at`,
    conversation.id,
    reference,
    now,
  );
  return reference;
}

/**
 * The stored conversation, if `next` no longer holds all that was said in it. It is put away then: whoever has found a phone could empty
 * whatever its user has talked about.
 */
function conversationLosing(
  { payloadFiles }: ProjectStore,
  { conversation_json }: ConversationRow,
  next: JsonObject,
): JsonObject | undefined {
  const stored = unlessDamaged(() => payloadFiles.readConversation(conversation_json), null);
  const { queue: _, ...before } = objectOf(stored);
  const messagesOf = ({ messages }: JsonObject) => listOf(messages).map(objectOf);
  const texts = new Map(messagesOf(next).map(({ id, text }) => [id, text]));
  const isLost = messagesOf(before).some(
    ({ id, role, status, text }) =>
      isNonBlank(text) && (role === 'user' || status === 'completed') && texts.get(id) !== text,
  );
  return isLost ? before : undefined;
}

/** Nothing for one of which nothing can be read any more: its canvas gets another one. */
export function getAgentConversation(store: ProjectStore, wanted: unknown): unknown {
  const { conversationId, includeMetadata } = isObject(wanted) ? wanted : { conversationId: wanted };
  requireSnapshot(store);
  const row = isNonBlank(conversationId) ? rowOf(store, conversationId) : undefined;
  if (!row) return null;
  const conversation = unlessDamaged(() => store.payloadFiles.readConversation(row.conversation_json), null);
  if (includeMetadata !== true || conversation === null) return conversation;
  return { conversation, bodyHash: store.payloadFiles.conversationBodyHash(row.conversation_json) };
}

export interface ConversationViewWrite {
  conversationId: string;
  view: unknown;
  /** Of the body that the view belongs to. */
  bodyHash?: string;
  expectedRevision?: unknown;
  fromPhone?: boolean;
}

/** What changes while one reads and types. The messages are neither read nor written. */
export function updateAgentConversationView(
  store: ProjectStore,
  { conversationId: id, view, bodyHash, fromPhone, ...basis }: ConversationViewWrite,
) {
  const { payloadFiles, image } = store;
  const current = requireSnapshot(store);
  requireNotDeleted(store, id);
  const { expectedRevision = current.revision } = basis;
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const row = isNonBlank(id) ? rowOf(store, id) : undefined;
  if (!row) throw new Error('agent_conversation_not_found');
  if (!bodyHash || bodyHash !== payloadFiles.conversationBodyHash(row.conversation_json)) {
    return { ok: false, error: 'conversation_body_conflict' } as const;
  }
  let column = '';
  const answer = recordedWrite(store, expectedRevision, ({ now }) => {
    column = payloadFiles.patchConversationView(row.conversation_json, view);
    image.db.run(
      'UPDATE agent_conversations SET conversation_json = ?, updated_at = ? WHERE conversation_id = ?',
      column,
      now,
      id,
    );
    if (fromPhone) writeMeta(image.db, ON_PHONE + id, String(now));
    const payload = { conversationId: id, viewOnly: true };
    return { action: 'agent.conversation.upsert', summary: `更新 Agent 对话视图 ${id}`, payload };
  });
  if (!answer.ok) return answer;
  const { ledgerId: _, ...written } = answer;
  return { ...written, bodyHash, view: payloadFiles.readConversationView(column) };
}

export interface ConversationDeletion {
  conversationId: string;
  expectedRevision?: unknown;
}

/** For good: also from the copies that stand by. Once more, it finishes what was cut short. */
export const deleteAgentConversation = (store: ProjectStore, deletion: ConversationDeletion) =>
  removalOnFullDisk(store, () => deleteConversation(store, deletion));

function deleteConversation(store: ProjectStore, { conversationId: id, ...basis }: ConversationDeletion) {
  if (!isNonBlank(id) || id.length > MAX_ID) throw new Error('agent_conversation_invalid');
  const current = requireSnapshot(store);
  const { expectedRevision = current.revision } = basis;
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  if (isAtWork(store, id)) throw new Error('agent_conversation_active_request');
  const { db } = store.image;
  const isThere = rowOf(store, id) !== undefined;
  if (!isThere && readMeta(db, DELETED_SESSION + id) === undefined)
    throw new Error('agent_conversation_not_found');
  if (isThere) {
    const usual = readMeta(db, 'default_session_id') ?? `chat_default_${store.projectId}`;
    const defaultSessionId = usual === id ? `chat_default_${randomUUID()}` : usual;
    const deleted = recordedWrite(store, expectedRevision, ({ now }) => {
      // Else the database would keep the words in its free pages, and hand them on to the next copy.
      db.exec('PRAGMA secure_delete = ON');
      removeSessionRows(db, { conversationId: id, deletedAt: String(now), defaultSessionId });
      return { action: 'agent.conversation.delete', summary: '删除对话', payload: { conversationId: id } };
    });
    if (!deleted.ok) return deleted;
  }
  store.payloadFiles.removeSession(id);
  forgetInBackups(store, id);
  cleanupDeletedSession(store, id, agentSessionIndex(store).defaultSessionId);
  const { revision } = requireSnapshot(store);
  return { ok: true, projectId: store.projectId, revision, deleted: true, idempotent: !isThere } as const;
}

/** From the rows alone: no message is read. */
export function agentSessionIndex(store: ProjectStore): AgentSessionIndex {
  const { db } = store.image;
  const { projectId } = store;
  const rows = db.all<ConversationRow>(
    'SELECT conversation_json FROM agent_conversations ORDER BY updated_at DESC',
  );
  return {
    projectId,
    conversations: rows.map(({ conversation_json }) => {
      const { id, canvasId, title, ofOthers, status, createdAt, updatedAt, bodyHash, archivedAt } =
        JSON.parse(conversation_json) as JsonObject;
      const changedOnPhoneAt = Number(readMeta(db, ON_PHONE + id));
      return {
        id,
        projectId,
        canvasId: canvasId ?? projectId,
        title,
        ...(ofOthers === true && { ofOthers }),
        status: status ?? 'open',
        createdAt,
        updatedAt,
        ...(bodyHash !== undefined && { bodyHash }),
        ...(isFiniteNumber(archivedAt) && { archivedAt }),
        ...(changedOnPhoneAt > 0 && { changedOnPhoneAt }),
      };
    }),
    deleted: deletedSessionIds(db),
    defaultSessionId: readMeta(db, 'default_session_id') ?? `chat_default_${projectId}`,
    activeThreadIds: activeThreadIds(store),
  };
}

/** The conversations with a request or an action that isn't settled. */
const activeThreadIds = (store: ProjectStore): string[] => [
  ...new Set(unsettledRuns(store).map(({ thread }) => thread)),
];

/** A request whose end nobody saw keeps no conversation open: it may stay like that for good. */
const isAtWork = (store: ProjectStore, id: string): boolean =>
  unsettledRuns(store).some(({ thread, status }) => thread === id && status !== 'outcome-unknown');

function unsettledRuns(store: ProjectStore): { thread: string; status: string }[] {
  const rows = store.image.db.all<{ thread: string | null; status: string | null }>(
    `SELECT coalesce(json_extract(run_json, '$.threadKey'), json_extract(run_json, '$.identity.threadKey')) AS thread,
            json_extract(run_json, '$.status') AS status
     FROM agent_runs`,
  );
  return rows.flatMap(({ thread, status }) =>
    thread && status && !isSettledRun(status) ? [{ thread, status }] : [],
  );
}

/** What was deleted is gone: nothing that comes late brings it back. */
export function requireNotDeleted(store: ProjectStore, threadKey: unknown): void {
  const isDeleted =
    isNonBlank(threadKey) && readMeta(store.image.db, DELETED_SESSION + threadKey) !== undefined;
  if (isDeleted) throw new Error('agent_conversation_deleted');
}
