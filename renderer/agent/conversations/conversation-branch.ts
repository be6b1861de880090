// A conversation of its own that begins with another one up to a message.
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { canonicalRecoverySummary } from '../../../config/contracts/agents/conversation-seed.ts';
import { branchTitle } from '../../../config/contracts/agents/conversation-title.ts';

/** Nothing when there is no such message. The titles are those that are taken. */
export function branchOf(
  source: AgentConversation,
  messageId: string,
  titles: ReadonlySet<string>,
): Partial<AgentConversation> | undefined {
  const messages = messagesUpTo(source.messages, messageId);
  if (messages.length === 0) return undefined;
  const title = branchTitle(source.title, titles);
  return { title, messages, recoverySummary: canonicalRecoverySummary({ messages }) };
}

/** With everything that was done for the answers among them. */
function messagesUpTo(messages: readonly AgentChatMessage[], messageId: string): AgentChatMessage[] {
  const shown = messages.filter(({ parentId }) => !parentId);
  const at = shown.findIndex(({ id }) => id === messageId);
  const kept = new Set(shown.slice(0, at + 1).map(({ id }) => id));
  return messages.filter(({ id, parentId }) => kept.has(parentId ?? id));
}
