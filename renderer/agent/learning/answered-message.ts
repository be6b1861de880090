import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';

/** The newest answer, once it is whole, with what was done for it and proved. */
export function newestAnswer(messages: readonly AgentChatMessage[]) {
  const answer = messages.findLast(({ role, parentId }) => role === 'assistant' && !parentId);
  if (answer?.status !== 'completed' || answer.error) return undefined;
  const evidence = messages
    .filter(
      ({ parentId, kind, status }) => parentId === answer.id && kind === 'tool' && status === 'succeeded',
    )
    .map(({ data }) => `${textOf(objectOf(data).method)}: succeeded`);
  return { assistantText: answer.text, evidence };
}
