// The conversations of a canvas that were put away: they can be taken up again, or deleted for good.
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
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

  /** In place of the one that is open there, which is put away: a canvas shows one. */
  async restore({ id, projectId }: Chat): Promise<void> {
    const index = objectOf(await getLocalBackend()?.projectAgentSessionIndex?.({ projectId }));
    const known = listOf(index.conversations).map(objectOf);
    const canvasId = known.find((entry) => entry.id === id)?.canvasId;
    const open = known.filter((entry) => entry.status === 'open' && entry.canvasId === canvasId);
    for (const other of open) {
      await rewrite(projectId, String(other.id), { status: 'closed', archivedAt: Date.now() });
    }
    const opened = { status: 'open', archivedAt: undefined, updatedAt: Date.now() };
    if (!(await rewrite(projectId, id, opened))) throw failure('agent_conversation_not_found');
    await refresh(projectId);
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

/** Answers whether there was anything to write. */
async function rewrite(projectId: string, conversationId: string, change: JsonObject): Promise<boolean> {
  const read = { projectId, conversationId, includeMetadata: true };
  const stored = objectOf(await getLocalBackend()?.projectAgentConversation?.(read));
  if (!isObject(stored.conversation)) return false;
  const conversation = withoutAbsent({ ...stored.conversation, ...change });
  await write(projectId, (expectedRevision) =>
    getLocalBackend()?.projectUpsertAgentConversation?.({
      projectId,
      conversation,
      expectedRevision,
      baseBodyHash: stored.bodyHash,
    }),
  );
  return true;
}

async function write(
  projectId: string,
  change: (expectedRevision: number) => Promise<unknown> | undefined,
): Promise<void> {
  const answer: JsonObject = await writeOnNewest(getLocalBackend(), projectId, change);
  if (answer.ok !== true) throw failure(String(answer.error));
}

const refresh = async (projectId: string) =>
  (await loadConversations()).refreshRemoteConversations(projectId);
