// The call that a message of an action stands for. Earlier versions kept that of a plain answer in the message itself, and not in a list.
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';

/** Nothing for a message that tells of no action. */
export const messageCall = ({ kind, data }: AgentChatMessage): JsonObject | undefined =>
  kind === 'tool' ? objectOf(listOf(data?.toolCalls)[0] ?? data) : undefined;

export function withCallOutcome(
  message: AgentChatMessage,
  status: AgentChatMessage['status'],
  outcome: JsonObject = {},
): AgentChatMessage {
  const told = { ...messageCall(message), ...outcome, status: outcome.status ?? status };
  const isListed = listOf(message.data?.toolCalls).length > 0;
  const data = isListed ? { ...message.data, toolCalls: [told] } : { ...message.data, ...told };
  return { ...message, status, data };
}
