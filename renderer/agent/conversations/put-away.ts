// A conversation goes into the list of those that can be taken up again. What can't be written down leaves it where it is.
import { failureOf } from '../../../config/contracts/failure.ts';
import { hasMessage, messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import { allQueue, holdPendingQueue } from './message-queue.ts';

const NOT_ARCHIVED = '对话暂时无法归档，请重试。';

/** Fails with the reason. */
export async function putConversationAway(conversation: AgentConversationStore): Promise<void> {
  const now = Date.now();
  // Whoever takes it up again has forgotten what waits in it.
  const queue = holdPendingQueue(allQueue(conversation));
  const held = queue.length > 0 && { queue };
  conversation.edit({ status: 'closed', archivedAt: now, updatedAt: now, ...held });
  try {
    await conversation.flush();
  } catch (error) {
    conversation.edit({ status: 'open', archivedAt: undefined });
    throw error;
  }
}

/** In the conversation itself, since nobody looks at it. */
export function tellNotArchived(conversation: AgentConversationStore, error: unknown): void {
  const createdAt = Date.now();
  const text = hasMessage(failureOf(error)) ? messageFor(error, 'zh') : NOT_ARCHIVED;
  conversation.appendMessage({
    id: `archive-error-${createdAt}`,
    role: 'assistant',
    text,
    error: true,
    createdAt,
  });
}
