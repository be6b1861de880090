// The conversations of a canvas that were put away: they can be taken up again, or deleted for good.
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure, renamed } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { showConversation } from '../../chat/open-conversations.ts';
import { type ConversationCover, conversationCover } from './conversation-cover.ts';
import { changeStoredConversation, deleteStoredConversation } from './stored-conversations.ts';

type Chat = Pick<AgentConversation, 'id' | 'projectId'>;
type Archived = Chat & {
  canvasId: string;
  title: string;
  status: 'closed';
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
};

/**
 * What a failure is called depends on what was being done: the same missing conversation is
 * unreadable to who restores it, and not deleted to who wanted it gone.
 */
const UNREADABLE = { agent_conversation_not_found: 'AGENT_CONVERSATION_UNREADABLE' };
const NOT_DELETED = {
  PROJECT_AUTHORITY_UNAVAILABLE: 'AGENT_CONVERSATIONS_AWAY',
  agent_conversation_not_found: 'AGENT_CONVERSATION_NOT_DELETED',
};

/**
 * Makes a handler for catch that throws again under the new code and keeps the failure's values.
 * As it doesn't return, what follows the awaited call isn't reached.
 */
const toldAs = (names: Readonly<Record<string, string>>) => (error: unknown) => {
  const { code, values } = renamed(error, names);
  throw failure(code, values);
};

/**
 * An entry without a time of archiving is placed by its last change, so that the sort has a number
 * to work with.
 */
const putAwayAt = ({ archivedAt, updatedAt }: Archived): number => archivedAt ?? updatedAt;

export const archivedChats = Object.freeze({
  async archived(projectId: string, canvasId: string): Promise<Archived[]> {
    const index = objectOf(await getLocalBackend().projectAgentSessionIndex({ projectId }));
    // An entry that names no canvas counts as being on the one that bears the project's id: in
    // project 'film' it is listed for canvas 'film' and for no other.
    const closed = listOf(index.conversations)
      .map(objectOf)
      .filter((entry) => entry.status === 'closed' && (entry.canvasId ?? projectId) === canvasId);
    // Put away last comes first: for times 5 and 9 the difference puts 9 ahead. Equal times give
    // 0, and then the smaller id goes first, so the order doesn't hang on that of the index.
    return (closed as unknown as Archived[]).sort(
      (one, other) => putAwayAt(other) - putAwayAt(one) || (one.id < other.id ? -1 : 1),
    );
  },

  /** Nothing where no picture or film was spoken of. */
  async cover({ id, projectId }: Chat): Promise<ConversationCover | undefined> {
    const found = await getLocalBackend().projectAgentConversation({ projectId, conversationId: id });
    return conversationCover(listOf(objectOf(found).messages) as AgentChatMessage[]);
  },

  /** Into the panel, where its canvas is open. */
  async restore({ id, projectId, canvasId }: Chat & { canvasId: string }): Promise<void> {
    // Opened in the store before it is shown. If that fails, the renamed failure ends the method
    // here, and the panel isn't given a conversation that is still closed.
    await changeStoredConversation(getLocalBackend(), projectId, id, { status: 'open' }).catch(
      toldAs(UNREADABLE),
    );
    await showConversation(projectId, canvasId, id);
  },

  async delete({ id, projectId }: Chat): Promise<void> {
    const backend = getLocalBackend();
    // Asked before anything is tried, so that a backend without deletion is told apart from a
    // deletion that failed.
    if (!backend.offers('projectDeleteAgentConversation'))
      throw failure('AGENT_CONVERSATION_DELETION_UNAVAILABLE');
    await deleteStoredConversation(backend, projectId, id).catch(toldAs(NOT_DELETED));
  },
});
