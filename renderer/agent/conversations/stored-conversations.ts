// Changes of a conversation as the project has it, whether it is open somewhere or not: every window that shows it follows.
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { forgetConversations } from '../../backend/forget-conversations.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { loadConversations } from '../../chat/open-conversations.ts';
import { holdPendingQueue, normalizeQueuedMessages } from './message-queue.ts';

type Members = Partial<Pick<AgentConversation, 'title' | 'status' | 'archivedAt' | 'ofOthers'>>;

async function written(projectId: string, change: Promise<unknown>): Promise<void> {
  const answer = objectOf(await change);
  if (answer.ok !== true) throw failure(String(answer.error));
  await (await loadConversations()).refreshRemoteConversations(projectId);
}

/** On what is stored now: somebody may be writing in it. */
export async function changeStoredConversation(
  backend: LocalBackend,
  projectId: string,
  conversationId: string,
  { archivedAt, ...members }: Members,
): Promise<void> {
  const read = { projectId, conversationId, includeMetadata: true };
  const stored = objectOf(await backend.projectAgentConversation(read));
  if (!isObject(stored.conversation)) throw failure('agent_conversation_not_found');
  const { archivedAt: _, ...known } = objectOf(stored.conversation);
  // Whoever takes a conversation up again has forgotten what waits in it: nothing of that is sent unasked.
  const queue = members.status ? holdPendingQueue(normalizeQueuedMessages(known.queue)) : [];
  const conversation = {
    ...known,
    ...members,
    ...(queue.length > 0 && { queue }),
    ...(archivedAt !== undefined && { archivedAt }),
    updatedAt: Date.now(),
  };
  const given = { projectId, conversation, baseBodyHash: stored.bodyHash };
  await written(projectId, backend.projectUpsertAgentConversation(given));
}

export async function deleteStoredConversation(
  backend: LocalBackend,
  projectId: string,
  conversationId: string,
): Promise<void> {
  await written(projectId, backend.projectDeleteAgentConversation({ projectId, conversationId }));
  await forgetConversations({ threadKey: conversationId });
}

export interface ConversationReadback {
  readonly readback: 'host' | 'host-missing' | 'host-error';
  readonly conversation: JsonObject | null;
  readonly readError?: string;
}

/** Whether a change has really taken place. */
export async function readConversationBack(
  backend: LocalBackend,
  projectId: string,
  conversationId: string,
): Promise<ConversationReadback> {
  try {
    const found = await backend.projectAgentConversation({ projectId, conversationId });
    return isObject(found)
      ? { readback: 'host', conversation: found }
      : { readback: 'host-missing', conversation: null };
  } catch (error) {
    return { readback: 'host-error', conversation: null, readError: messageOf(error) };
  }
}
