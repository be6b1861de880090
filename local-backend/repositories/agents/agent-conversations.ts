// The conversations of a project as people see them. Each write names what it was based on, so that no window overwrites the
// words of another.
import { isSettledRun } from '../../../config/contracts/agents/run-records.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { readMeta } from '../database/meta-table.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite, revisionConflict } from '../writes/revisioned-write.ts';
import { deletedSessionIds } from './deleted-sessions.ts';
import { DELETED_SESSION } from './session-journals.ts';

export interface ConversationWrite {
  conversation: JsonObject;
  expectedRevision: unknown;
  /** Of the body that this one was made from; without it the write overwrites whatever is there. */
  baseBodyHash?: string;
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
  { conversation, expectedRevision, baseBodyHash }: ConversationWrite,
): (RecordedWrite & { bodyHash: string }) | RevisionConflict | ConversationBodyConflict {
  if (!isObject(conversation) || !isNonBlank(conversation.id) || conversation.projectId !== store.projectId) {
    throw new Error('agent_conversation_invalid');
  }
  const { id } = conversation as { id: string };
  const current = requireSnapshot(store);
  requireNotDeleted(store, id);
  if (Buffer.byteLength(JSON.stringify(conversation)) > MAX_CONVERSATION_BYTES) {
    throw new Error('agent_conversation_too_large');
  }
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const row = rowOf(store, id);
  const stored = row && store.payloadFiles.conversationBodyHash(row.conversation_json);
  if (stored !== undefined && baseBodyHash !== undefined && baseBodyHash !== stored) {
    return { ok: false, error: 'conversation_body_conflict' };
  }
  if (conversation.status === 'closed' && isAtWork(store, id)) {
    throw new Error('agent_conversation_active_request');
  }
  let bodyHash = '';
  const answer = recordedWrite(store, expectedRevision, ({ now }) => {
    const reference = store.payloadFiles.putConversation(conversation);
    bodyHash = store.payloadFiles.conversationBodyHash(reference);
    store.image.db.run(
      `INSERT INTO agent_conversations (conversation_id, conversation_json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (conversation_id) DO UPDATE
       SET conversation_json = excluded.conversation_json, updated_at = excluded.updated_at`,
      id,
      reference,
      now,
    );
    const summary = `更新 Agent 对话 ${id}`;
    return { action: 'agent.conversation.upsert', summary, payload: { conversationId: id } };
  });
  return answer.ok ? { ...answer, bodyHash } : answer;
}

export function getAgentConversation(store: ProjectStore, wanted: unknown): unknown {
  const { conversationId, includeMetadata } = isObject(wanted) ? wanted : { conversationId: wanted };
  requireSnapshot(store);
  const row = isNonBlank(conversationId) ? rowOf(store, conversationId) : undefined;
  if (!row) return null;
  const conversation = store.payloadFiles.readConversation(row.conversation_json);
  if (includeMetadata !== true) return conversation;
  return { conversation, bodyHash: store.payloadFiles.conversationBodyHash(row.conversation_json) };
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
      const { id, canvasId, title, status, createdAt, updatedAt, bodyHash, archivedAt } = JSON.parse(
        conversation_json,
      ) as JsonObject;
      return {
        id,
        projectId,
        canvasId: canvasId ?? projectId,
        title,
        status: status ?? 'open',
        createdAt,
        updatedAt,
        ...(bodyHash !== undefined && { bodyHash }),
        ...(isFiniteNumber(archivedAt) && { archivedAt }),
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
