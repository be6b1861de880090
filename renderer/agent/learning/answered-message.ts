import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { messageCall } from '../conversations/runs/message-call.ts';

/** The newest answer, once it is whole, with what was done for it and proved. */
export function newestAnswer(messages: readonly AgentChatMessage[]) {
  const answer = messages.findLast(({ role, parentId }) => role === 'assistant' && !parentId);
  if (answer?.status !== 'completed' || answer.error) return undefined;
  const parts = messages.filter(({ parentId }) => parentId === answer.id);
  // It may have been said while its request still worked.
  const said = parts.findLast(({ data }) => data?.streamedAnswer === true);
  const evidence = parts
    .filter(({ kind, status }) => kind === 'tool' && status === 'succeeded')
    .map((message) => `${textOf(messageCall(message)?.method)}: succeeded`);
  return { assistantText: answer.text || (said?.text ?? ''), evidence };
}
