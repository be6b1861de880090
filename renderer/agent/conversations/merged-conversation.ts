// Two windows, or a window and one that is gone, have written to the same conversation: what each has said is kept.
import {
  type AgentChatMessage,
  type AgentConversation,
  VIEW_KEYS,
} from '../../../config/contracts/agents/chat-message.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { UnsavedConversation } from './unsaved-copies.ts';

/** Ours on top of what others have stored since the last common state; the stored one itself where nothing is ours. */
export function mergedConversation(
  base: AgentConversation | undefined,
  own: AgentConversation,
  stored: AgentConversation,
): AgentConversation {
  const theirs = stored.messages;
  const merged = mergedMessages(base?.messages ?? [], own.messages, theirs);
  const isSame = merged.length === theirs.length && merged.every((message, at) => message === theirs[at]);
  // What was changed here stays on top. What is being written, and where one reads, is each window's own.
  const mine = Object.keys({ ...own, ...stored }).filter(
    (name) =>
      name !== 'messages' &&
      name !== 'updatedAt' &&
      (VIEW_KEYS.includes(name) || (base !== undefined && base[name] !== own[name])) &&
      !equalJson(own[name], stored[name]),
  );
  if (isSame && mine.length === 0) return stored;
  const kept = Object.fromEntries(mine.map((name) => [name, own[name]]));
  // The very list: otherwise two windows would write to each other for ever.
  return { ...stored, ...kept, messages: isSame ? theirs : merged };
}

/** What a window has left, on top of what the project has by now. */
export function withLeft(
  { bodyHash, members, messages }: UnsavedConversation,
  stored: AgentConversation | undefined,
): AgentConversation | undefined {
  // What the project had and has no more was deleted.
  if (!stored) return bodyHash ? undefined : ({ ...members, messages } as unknown as AgentConversation);
  return { ...stored, ...members, messages: mergedMessages([], messages, stored.messages) };
}

/** What we have changed or added since the last common state, and everything else as it is stored now. */
function mergedMessages(
  base: readonly AgentChatMessage[],
  own: readonly AgentChatMessage[],
  stored: readonly AgentChatMessage[],
): AgentChatMessage[] {
  const before = new Map(base.map((message) => [message.id, message]));
  const changed = new Map(
    own.filter((message) => before.get(message.id) !== message).map((message) => [message.id, message]),
  );
  const there = new Set(stored.map(({ id }) => id));
  const added = [...changed.values()].filter(({ id }) => !there.has(id));
  const kept = stored.map((message) => changed.get(message.id) ?? message);
  return [...kept, ...added].sort((one, other) => one.createdAt - other.createdAt);
}
