// What a request leaves to those after it: the words of both, the calls and their results. What the workspace has told its model for
// the work of that one request goes with it, or a long conversation would soon hold little else.

import { controllerMessageSource } from '../../../config/contracts/agents/controller-context.ts';
import { withoutMessageText } from '../../../config/contracts/agents/system-text.ts';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { isText, listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';

const isContext = (message: ChatMessage): boolean => controllerMessageSource(message)?.kind === 'context';
const isPlainAnswer = ({ role, tool_calls: calls }: ChatMessage): boolean =>
  role === 'assistant' && listOf(calls).length === 0;

/** As its user has read it: a verdict is written for the workspace. */
function asRead(message: ChatMessage): ChatMessage {
  const verdict = isPlainAnswer(message) ? parseWholeJsonObject(textOf(message.content)) : undefined;
  return verdict?.kind === 'final' && isText(verdict.text) ? { ...message, content: verdict.text } : message;
}

export function withoutEarlierContext(messages: readonly ChatMessage[]): ChatMessage[] {
  const kept: ChatMessage[] = [];
  let isAfterContext = false;
  for (const message of messages) {
    if (isContext(message)) {
      isAfterContext = true;
      continue;
    }
    const before = kept.at(-1);
    // Said anew once the workspace had asked for more.
    if (isAfterContext && message.role === 'assistant' && before && isPlainAnswer(before)) kept.pop();
    isAfterContext = false;
    const shown = message.role === 'system' ? withoutNote(message) : asRead(message);
    if (shown) kept.push(shown);
  }
  return kept;
}

/** What was told for one message alone, such as what the canvas looked like by then. */
function withoutNote(message: ChatMessage): ChatMessage | undefined {
  const text = textOf(message.content);
  const rules = withoutMessageText(text);
  if (rules === text) return message;
  return rules === '' ? undefined : { ...message, content: rules };
}
