// What was said, in the forms that the templates of some models want.

import { isText, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from './chat-message.ts';

const BETWEEN = '…';

/** At most one system message, at the beginning, and two speakers that take turns. */
export function spokenInTurn(messages: readonly ChatMessage[], hasSystem: boolean): ChatMessage[] {
  const turns: ChatMessage[] = [];
  for (const message of messages) {
    const last = turns.at(-1);
    const isRule = message.role === 'system' && !(hasSystem && last === undefined);
    const next = isRule ? { ...message, role: 'user' } : message;
    const isSame = last?.role === next.role && next.role !== 'tool' && !last.tool_calls;
    if (last && isSame) {
      turns[turns.length - 1] = { ...last, ...next, content: joined(last.content, next.content) };
      continue;
    }
    // Whoever has called for something speaks after its result.
    if (last?.role === 'tool' && next.role === 'user') turns.push({ role: 'assistant', content: BETWEEN });
    if (next.role === 'assistant' && (last?.role ?? 'system') === 'system')
      turns.push({ role: 'user', content: BETWEEN });
    turns.push(next);
  }
  return turns;
}

function joined(one: unknown, other: unknown): unknown {
  if (isText(one) && isText(other)) return [one, other].filter(Boolean).join('\n\n');
  const parts = (content: unknown) => (isText(content) ? [{ type: 'text', text: content }] : listOf(content));
  return [...parts(one), ...parts(other)];
}

/** For a model without tools: earlier calls and their results are told in words. */
export const withoutToolMessages = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.map(({ tool_calls: calls, tool_call_id: _, ...message }) => {
    if (message.role === 'tool')
      return { role: 'user', content: `Result of a tool: ${textOf(message.content)}` };
    const named = listOf(calls).map((call) => textOf(objectOf(objectOf(call).function).name));
    if (named.length === 0) return message;
    return { ...message, content: `${textOf(message.content)}\n(Tools used: ${named.join(', ')})`.trim() };
  });
