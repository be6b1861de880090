// The conversations of a canvas that were put away: they can be taken up again, or deleted for good.
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { writeOnNewest } from '../journal/write-on-newest.ts';
import { loadConversations } from './open-conversations.ts';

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

  async restore({ id, projectId }: Chat): Promise<void> {
    const read = { projectId, conversationId: id, includeMetadata: true };
    const stored = objectOf(await getLocalBackend()?.projectAgentConversation?.(read));
    const { archivedAt: _, ...conversation } = objectOf(stored.conversation);
    const opened = { ...conversation, status: 'open', updatedAt: Date.now() };
    await write(projectId, (expectedRevision) =>
      getLocalBackend()?.projectUpsertAgentConversation?.({
        projectId,
        conversation: opened,
        expectedRevision,
        baseBodyHash: stored.bodyHash,
      }),
    );
  },

  delete: ({ id, projectId }: Chat): Promise<void> =>
    write(projectId, (expectedRevision) =>
      getLocalBackend()?.projectDeleteAgentConversation?.({
        projectId,
        conversationId: id,
        expectedRevision,
      }),
    ),
});

async function write(
  projectId: string,
  change: (expectedRevision: number) => Promise<unknown> | undefined,
): Promise<void> {
  const answer: JsonObject = await writeOnNewest(getLocalBackend(), projectId, change);
  if (answer.ok !== true) throw failure(String(answer.error));
  await (await loadConversations()).refreshRemoteConversations(projectId);
}
