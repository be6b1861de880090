// A service hears of its calls by the ids that it gave them itself: some want theirs back to the letter.

import { isNonEmptyText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from './chat-message.ts';

/** Only where they tell the calls of a reply apart. */
export function withGivenCallIds(messages: readonly ChatMessage[]): ChatMessage[] {
  let given = new Map<unknown, string>();
  return messages.map((message) => {
    const calls = listOf(message.tool_calls).map(objectOf);
    if (calls.length > 0) {
      const ids = calls.map((call) => call.given_id).filter(isNonEmptyText);
      const areApart = new Set(ids).size === calls.length;
      given = new Map(areApart ? calls.map(({ id }, at) => [id, ids[at]!]) : []);
      const told = calls.map(({ given_id: _, ...call }) => ({ ...call, id: given.get(call.id) ?? call.id }));
      return { ...message, tool_calls: told };
    }
    const id = message.role === 'tool' ? given.get(message.tool_call_id) : undefined;
    return id === undefined ? message : { ...message, tool_call_id: id };
  });
}
