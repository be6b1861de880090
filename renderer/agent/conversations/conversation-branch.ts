// A conversation of its own that begins with another one up to a message.
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { canonicalRecoverySummary } from '../../../config/contracts/agents/conversation-seed.ts';
import { branchTitle } from '../../../config/contracts/agents/conversation-title.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { chatTurns } from '../answers/chat-turns.ts';

/** Nothing when there is no such message. The titles are those that are taken. */
export function branchOf(
  source: AgentConversation,
  messageId: string,
  titles: ReadonlySet<string>,
): Partial<AgentConversation> | undefined {
  const messages = messagesUpTo(source.messages, messageId);
  if (messages.length === 0) return undefined;
  const title = branchTitle(source.title, titles);
  const branchedFrom = [...listOf(source.branchedFrom), source.id];
  return { title, branchedFrom, messages, recoverySummary: canonicalRecoverySummary({ messages }) };
}

/** Its model still knows what was read for another one. Once that is deleted, nobody can tell whose words those were. */
export async function isLeftByDeleted(
  { projectId, branchedFrom }: AgentConversation,
  { projectAgentSessionIndex }: Pick<LocalBackend, 'projectAgentSessionIndex'>,
): Promise<boolean> {
  const from = listOf(branchedFrom);
  if (from.length === 0) return false;
  const deleted = listOf(objectOf(await projectAgentSessionIndex({ projectId })).deleted);
  return from.some((id) => deleted.includes(id));
}

/** As one reads them: what was done for the answers stays with the requests that did it. */
function messagesUpTo(messages: readonly AgentChatMessage[], messageId: string): AgentChatMessage[] {
  const said = chatTurns(messages).flatMap((turn) => (turn.kind === 'message' ? turn.message : []));
  // Of an answer whose words came while it was made, only those are read.
  const last = said.findLastIndex(({ id, parentId }) => id === messageId || parentId === messageId);
  const kept = said.slice(0, last + 1);
  const ids = new Set(kept.map(({ id }) => id));
  return kept.map((message) => {
    if (!message.parentId || ids.has(message.parentId)) return message;
    const { parentId: _, ...own } = message;
    return own as AgentChatMessage;
  });
}
