// The conversations of a canvas that were put away: they can be taken up again, or deleted for good.
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { writeOnNewest } from '../journal/write-on-newest.ts';
import { loadConversations, showConversation } from './open-conversations.ts';

type Chat = Pick<AgentConversation, 'id' | 'projectId'>;
type Archived = Chat & {
  canvasId: string;
  title: string;
  status: 'closed';
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
};

const putAwayAt = ({ archivedAt, updatedAt }: Archived): number => archivedAt ?? updatedAt;

export const archivedChats = Object.freeze({
  async archived(projectId: string, canvasId: string): Promise<Archived[]> {
    const index = objectOf(await getLocalBackend()?.projectAgentSessionIndex?.({ projectId }));
    const closed = listOf(index.conversations)
      .map(objectOf)
      .filter((entry) => entry.status === 'closed' && (entry.canvasId ?? projectId) === canvasId);
    return (closed as unknown as Archived[]).sort((one, other) => putAwayAt(other) - putAwayAt(one));
  },

  /** Into the panel, where its canvas is open. */
  async restore({ id, projectId, canvasId }: Chat & { canvasId: string }): Promise<void> {
    const read = { projectId, conversationId: id, includeMetadata: true };
    const stored = objectOf(await getLocalBackend()?.projectAgentConversation?.(read));
    if (!isObject(stored.conversation)) throw failure('agent_conversation_not_found');
    const { archivedAt: _, ...conversation } = stored.conversation;
    const opened = { ...conversation, status: 'open', updatedAt: Date.now() };
    await write(projectId, (expectedRevision) =>
      getLocalBackend()?.projectUpsertAgentConversation?.({
        projectId,
        conversation: opened,
        expectedRevision,
        baseBodyHash: stored.bodyHash,
      }),
    );
    await refresh(projectId);
    await showConversation(projectId, canvasId, id);
  },

  async delete({ id, projectId }: Chat): Promise<void> {
    await write(projectId, (expectedRevision) =>
      getLocalBackend()?.projectDeleteAgentConversation?.({
        projectId,
        conversationId: id,
        expectedRevision,
      }),
    );
    await refresh(projectId);
  },
});

async function write(
  projectId: string,
  change: (expectedRevision: number) => Promise<unknown> | undefined,
): Promise<void> {
  const answer: JsonObject = await writeOnNewest(getLocalBackend(), projectId, change);
  if (answer.ok !== true) throw failure(String(answer.error));
}

const refresh = async (projectId: string) =>
  (await loadConversations()).refreshRemoteConversations(projectId);
